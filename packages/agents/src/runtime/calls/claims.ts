// What the person answered is written down before anything comes of it, and told to their other devices. Neither a second
// device nor a start after a crash can then carry the same call out once more.
import { isObject, textField, type ThreadMessage } from '@corvelane/protocol';
import { record, z } from '@corvelane/protocol/util/schema';
import { reasonOf } from '@corvelane/storage';
import type { Tool, ToolSet } from 'ai';
import type { ThreadStore } from '../../threads/store.ts';
import type { ApprovalDecision } from '../turn/turn-params.ts';

export const NO_LONGER_WAITING = 'That question is no longer waiting.';
const OUTCOME_UNKNOWN = 'The person allowed this, but whether it took effect is not known. Look before you try again.';

/** Stands in an answered call until its result does. */
const Claim = record({ runId: z.string(), approved: z.boolean(), answer: z.string().optional() });
type Claim = z.infer<typeof Claim>;
type Call = Record<string, unknown>;

const claimOf = (part: unknown): Claim | undefined =>
  textField(part, 'state') === 'approval-responded' && isObject(part) ? Claim.safeParse(part['claim']).data : undefined;

type Place = Readonly<{ threadId: string; runId: string }>;

/** Fails when another device was first. */
export async function claimAnswers(
  store: ThreadStore,
  { threadId, runId }: Place,
  decisions: readonly ApprovalDecision[],
): Promise<void> {
  if (decisions.length === 0) return;
  const claimed = (part: unknown): unknown => {
    const decision = decisions.find(({ toolCallId }) => toolCallId === textField(part, 'toolCallId'));
    if (!decision || !isObject(part) || part['state'] !== 'approval-requested') return part;
    const { approved, answer } = decision;
    const claim: Claim = { runId, approved, ...(answer !== undefined && { answer }) };
    const approval = { ...(part['approval'] as object | undefined), approved };
    return { ...part, state: 'approval-responded', approval, claim };
  };
  await changeParts(store, threadId, claimed);
  await store.tellOthers(threadId);
  const ours = ownClaims(await store.readMessages(threadId), runId);
  if (decisions.every(({ toolCallId = '' }) => ours.has(toolCallId))) return;
  await releaseClaims(store, { threadId, runId }, new Map());
  throw new Error(NO_LONGER_WAITING);
}

/** For a run that failed: what it did not come to waits for the person again, and what it did stays done. */
export const releaseClaims = (
  store: ThreadStore,
  { threadId, runId }: Place,
  begun: ReadonlyMap<string, Outcome | null>,
): Promise<void> =>
  changeParts(store, threadId, (part) => {
    if (claimOf(part)?.runId !== runId) return part;
    const { claim: _, ...call } = part as Call;
    const outcome = begun.get(textField(part, 'toolCallId') ?? '');
    if (outcome === undefined) return reopened(part as Call);
    return outcome ? { ...call, ...outcome } : part;
  });

const changeParts = (store: ThreadStore, threadId: string, change: (part: unknown) => unknown): Promise<void> =>
  store.changeMessages(threadId, (held) => {
    const changed = mapParts(held, change);
    return changed.every((message, at) => message === held[at]) ? held : changed;
  });

/** The answered calls of a run as they are stored, by their id. */
export const ownClaims = (messages: readonly ThreadMessage[], runId: string): ReadonlyMap<string, unknown> =>
  new Map(
    messages
      .flatMap(({ parts }) => parts)
      .flatMap((part) => (claimOf(part)?.runId === runId ? [[textField(part, 'toolCallId') ?? '', part]] : [])),
  );

/** The conversation as the run needs it that carries its answers out: its own calls wait, and no others do. */
export const forRun = (messages: readonly ThreadMessage[], runId: string): ThreadMessage[] =>
  withOutcomes(mapParts(messages, (part) => (claimOf(part)?.runId === runId ? reopened(part as Call) : part)));

/** Puts the stored form back in place of calls that wait. */
export const withClaims = (messages: readonly ThreadMessage[], claims: ReadonlyMap<string, unknown>): ThreadMessage[] =>
  mapParts(messages, (part) =>
    textField(part, 'state') === 'approval-requested'
      ? (claims.get(textField(part, 'toolCallId') ?? '') ?? part)
      : part,
  );

function reopened({ claim: _, approval, ...call }: Call): Call {
  const { approved: __, ...asked } = approval as Call;
  return { ...call, approval: asked, state: 'approval-requested' };
}

/** An answered call that has no result is never carried out later. */
export const withOutcomes = (messages: readonly ThreadMessage[]): ThreadMessage[] =>
  mapParts(messages, (part) => {
    if (textField(part, 'state') !== 'approval-responded') return part;
    const { claim: _, ...call } = part as Call;
    const { approved = true, answer } = claimOf(part) ?? {};
    if (!approved) return { ...call, state: 'output-denied' };
    const isQuestion = textField(part, 'type') === 'tool-ask_user';
    return isQuestion && answer
      ? { ...call, state: 'output-available', output: answer }
      : { ...call, state: 'output-error', errorText: OUTCOME_UNKNOWN };
  });

function mapParts(messages: readonly ThreadMessage[], change: (part: unknown) => unknown): ThreadMessage[] {
  return messages.map((message) => {
    const parts = message.parts.map(change);
    return parts.every((part, at) => part === message.parts[at]) ? message : { ...message, parts };
  });
}

type Outcome = { state: 'output-available'; output: unknown } | { state: 'output-error'; errorText: string };

/** What came of the calls that were begun, by their id; null while nothing has. */
export type BegunCalls = Map<string, Outcome | null>;

export const notingCalls = (tools: ToolSet, begun: BegunCalls): ToolSet =>
  Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, noting(tool, begun)]));

function noting({ execute, ...tool }: Tool, begun: BegunCalls): Tool {
  if (!execute) return tool as Tool;
  return {
    ...tool,
    async execute(input, options) {
      const { toolCallId } = options;
      begun.set(toolCallId, null);
      try {
        const output: unknown = await execute(input, options);
        begun.set(toolCallId, { state: 'output-available', output });
        return output;
      } catch (error) {
        begun.set(toolCallId, { state: 'output-error', errorText: reasonOf(error) });
        throw error;
      }
    },
  } as Tool;
}
