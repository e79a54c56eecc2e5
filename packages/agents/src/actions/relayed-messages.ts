// The messages that the application writes into a conversation. Their fixed ids make a second delivery harmless.
import type { AgentRunStatus } from '@corvelane/protocol';
import { isPersonsWord, type MessageMetadata, type ThreadMessage } from '@corvelane/protocol/model/threads/threads';

/**
 * The role is user although no person wrote the text, so the metadata has to tell such a message
 * from the person's own.
 */
const relayed = (id: string, lines: readonly string[], metadata: MessageMetadata): ThreadMessage => ({
  id,
  role: 'user',
  parts: [{ type: 'text', text: lines.join('\n') }],
  metadata,
});

/** How a run of handed-off work ended. */
interface ReportOutcome {
  readonly threadId: string;
  readonly runId: string;
  readonly agentName: string;
  readonly title: string;
  readonly status: AgentRunStatus;
  readonly errorMessage?: string | undefined;
  readonly finalText: string;
  readonly touchedPages: readonly string[];
  readonly review?: string | undefined;
}

/**
 * Whatever is neither a success nor a stop falls to the last sentence, so a status added later
 * would read as a failure until it gets a branch here.
 */
export function verdict({ status, title }: Pick<ReportOutcome, 'status' | 'title'>): string {
  if (status === 'succeeded') return `finished "${title}"`;
  if (status === 'cancelled' || status === 'stopped') return `was stopped part-way through "${title}"`;
  return `could not finish "${title}"`;
}

export function reportMessage(outcome: ReportOutcome, at: string): ThreadMessage {
  const { threadId, runId, agentName, status, errorMessage, finalText, touchedPages, review } = outcome;
  // Parts that do not apply come out as undefined, false or an empty string. The filter drops all
  // three, so the report has no blank paragraphs.
  const paragraphs = [
    finalText,
    errorMessage && `It ended with: ${errorMessage}`,
    touchedPages.length > 0 && `Pages it touched: ${touchedPages.join(', ')}`,
    review && `Review: ${review}`,
  ].filter((paragraph) => typeof paragraph === 'string' && paragraph !== '');
  // Each paragraph brings an empty line before it. A run titled "A" by Scout that ended with
  // "Done." gives the lines 'Scout finished "A".', '' and 'Done.'.
  const lines = [`${agentName} ${verdict(outcome)}.`, ...paragraphs.flatMap((paragraph) => ['', paragraph as string])];
  const metadata = { at, reportOf: threadId, reportStatus: status, reportRunId: runId };
  // The run is part of the id, because a conversation that runs again owes another report.
  // alreadyReported compares reportOf and reportRunId from the metadata, so these must name the
  // same pair.
  return relayed(`report-${threadId}-${runId}`, lines, metadata);
}

/** Something that waits for the person in the conversation named here. */
interface Waiting {
  readonly threadId: string;
  readonly agentId: string;
  readonly agentName: string;
}

/**
 * noticeOf holds the id of the question or proposal. The sweep looks for it in the parent to
 * decide whether the notice was sent, so it must be the same id that actionsIn gives.
 */
const relayNotice = (
  {
    id,
    kind,
    threadId,
    agentId,
    lines,
  }: Omit<Waiting, 'agentName'> & { id: string; kind: 'question' | 'proposal'; lines: readonly string[] },
  at: string,
): ThreadMessage =>
  relayed(`notice-${id}`, lines, {
    at,
    noticeOf: id,
    noticeKind: kind,
    noticeThreadId: threadId,
    noticeAgentId: agentId,
  });

/**
 * agentName is used up in the opening line; the rest, from, holds the thread and agent ids that
 * relayNotice writes into the metadata.
 */
export function noticeMessage(
  {
    questionId,
    agentName,
    title,
    question,
    ...from
  }: Waiting & { questionId: string; title: string; question: string },
  at: string,
): ThreadMessage {
  const opening = `${agentName} has stopped to ask a question about "${title}":`;
  const lines = [opening, '', question, '', 'Only the person can answer it, in that conversation.'];
  return relayNotice({ ...from, id: questionId, kind: 'question', lines }, at);
}

export function proposalNoticeMessage(
  {
    actionId,
    agentName,
    targetName,
    actionTitle,
    ...from
  }: Waiting & { actionId: string; targetName: string; actionTitle: string },
  at: string,
): ThreadMessage {
  const opening = `${agentName} has stopped to propose starting ${targetName} on "${actionTitle}":`;
  const lines = [opening, '', 'Only the person can approve it, in that conversation.'];
  return relayNotice({ ...from, id: actionId, kind: 'proposal', lines }, at);
}

/**
 * Addressed to the agent, which is told to try again. The checkpoint id in the metadata is what
 * canvasRenderFailureSent and the repair count go by.
 */
export function canvasRenderFailureMessage(
  { checkpointId, path, error }: { checkpointId: string; path: string; error: string },
  at: string,
): ThreadMessage {
  const opening = `Your proposed edit to "${path}" could not be shown as a preview, so it cannot be approved:`;
  const remedy = 'Fix the proposal and call edit_canvas again with a well-formed element.';
  const metadata = { at, canvasRenderFailureOf: checkpointId };
  return relayed(`canvas-render-failure-${checkpointId}`, [opening, '', error, '', remedy], metadata);
}

/** What the application wrote since the person last did, the newest first. */
function relayedSincePerson(messages: readonly ThreadMessage[]): ThreadMessage[] {
  // Only the user role matters here: the agent's own messages in between neither count nor end the
  // count.
  const inPersonsRole = messages.filter(({ role }) => role === 'user').toReversed();
  const last = inPersonsRole.findIndex(isPersonsWord);
  // For a person's word followed by a report and a notice, the reversed list finds the person at
  // index 2, and the slice keeps the two newer messages. If the person never wrote, the index is
  // -1 and everything counts.
  return last < 0 ? inPersonsRole : inPersonsRole.slice(0, last);
}

/** An agent that others wake goes on without the person for only so many turns. */
export const MAX_REPORT_TURNS = 10;

/**
 * Reports, notices and canvas failures all count alike, and a new word from the person brings the
 * number back to 0.
 */
export const reportTurnsSincePerson = (messages: readonly ThreadMessage[]): number =>
  relayedSincePerson(messages).length;

/** After so many canvas edits in a row that could not be drawn, the proposal is left to the person. */
export const MAX_CANVAS_REPAIR_ATTEMPTS = 2;

const isCanvasRenderFailureNotice = ({ metadata }: Pick<ThreadMessage, 'metadata'>): boolean =>
  metadata?.canvasRenderFailureOf !== undefined;

/**
 * Searches the whole conversation, not just the part since the person wrote, so a checkpoint stays
 * marked as sent.
 */
export const canvasRenderFailureSent = (messages: readonly ThreadMessage[], checkpointId: string): boolean =>
  messages.some(({ metadata }) => metadata?.canvasRenderFailureOf === checkpointId);

/**
 * Reports that arrive between two failures are left out but do not restart the count.
 */
export const canvasRepairAttempts = (messages: readonly ThreadMessage[]): number =>
  relayedSincePerson(messages).filter(isCanvasRenderFailureNotice).length;
