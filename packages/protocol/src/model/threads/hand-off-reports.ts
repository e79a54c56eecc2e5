// What a conversation's transcript tells of work that it handed to another conversation.
import { AgentRunStatus, type AgentRun } from './runs.ts';

/** The run status that the messages report for a handed-off thread, if they report one. */
export function reportedStatusOf(messages: readonly unknown[], childThreadId: string): AgentRunStatus | undefined {
  return AgentRunStatus.safeParse(reportOf(messages, childThreadId)?.['reportStatus']).data;
}

/** Why the turn failed that the conversation took on a child's report; nothing while it is going or went well. */
export function followUpTurnFailure(
  runs: readonly Pick<AgentRun, 'status' | 'startedAt' | 'errorMessage' | 'errorKind'>[],
  messages: readonly unknown[],
  childThreadId: string,
): string | undefined {
  const report = reportOf(messages, childThreadId);
  if (!report) return undefined;
  const reportedAt = typeof report['at'] === 'string' ? report['at'] : '';
  const turns = runs.filter((run) => run.startedAt >= reportedAt);
  if (turns.some(({ status }) => status !== 'failed' && status !== 'cancelled')) return undefined;
  const failed = turns
    .filter(({ status }) => status === 'failed')
    .toSorted((a, b) => (a.startedAt < b.startedAt ? -1 : 1))
    .at(-1);
  return failed && (failed.errorMessage || failed.errorKind || 'The follow-up turn failed.');
}

/** The metadata of the first message that delivers the child's report. Transcripts may hold entries of any form. */
function reportOf(messages: readonly unknown[], childThreadId: string): Record<string, unknown> | undefined {
  for (const message of messages) {
    const metadata = isObject(message) ? message['metadata'] : undefined;
    if (isObject(metadata) && metadata['reportOf'] === childThreadId) return metadata;
  }
  return undefined;
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
