// What the person answered is written down before anything comes of it, and told to their other devices. Neither a second
// device nor a start after a crash can then carry the same call out once more.
import { reasonOf } from '@corvelane/storage';
import type { Tool, ToolSet } from 'ai';
import { callIdOf, claimed, mapParts, type Outcome, ownClaims, released } from '../../threads/messages/claims.ts';
import type { ThreadStore } from '../../threads/store.ts';
import type { ApprovalDecision } from '../turn/turn-params.ts';

export const NO_LONGER_WAITING = 'That question is no longer waiting.';

type Place = Readonly<{ threadId: string; runId: string }>;

/** Fails when another device was first. */
export async function claimAnswers(
  store: ThreadStore,
  { threadId, runId }: Place,
  decisions: readonly ApprovalDecision[],
): Promise<void> {
  if (decisions.length === 0) return;
  const claim = (part: unknown): unknown => {
    const decision = decisions.find(({ toolCallId }) => toolCallId === callIdOf(part));
    if (!decision) return part;
    const { approved, answer } = decision;
    return claimed(part, { runId, approved, ...(answer !== undefined && { answer }) });
  };
  await store.changeMessages(threadId, (held) => mapParts(held, claim));
  await store.tellOthers(threadId);
  const ours = ownClaims(await store.readMessages(threadId), runId);
  if (decisions.every(({ toolCallId = '' }) => ours.has(toolCallId))) return;
  await releaseClaims(store, { threadId, runId }, new Map());
  throw new Error(NO_LONGER_WAITING);
}

/** What came of the calls that a run began, by their id; null while nothing has. */
export type BegunCalls = Map<string, Outcome | null>;

/** For a run that failed. */
export const releaseClaims = (
  store: ThreadStore,
  { threadId, runId }: Place,
  begun: Readonly<Pick<BegunCalls, 'get'>>,
): Promise<void> => store.changeMessages(threadId, (held) => released(held, runId, (callId) => begun.get(callId)));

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
