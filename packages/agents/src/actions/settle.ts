// Carries out what the person decided about proposed hand-offs, and tells the agent that proposed them.
import type { Actor, AgentAction, DispatchOutcome, PendingAction, ThreadMessage } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import { withThreadLock } from '../threads/lock.ts';
import type { ThreadStore } from '../threads/store.ts';
import { actionsIn } from './derive.ts';
import { HandedOnElsewhere } from './hand-off.ts';
import { presentTime } from './times.ts';

/** Where the work went. */
type Dispatched = { taskPath?: string | undefined; threadId?: string | undefined };

interface Decided {
  by: Actor;
  at: string;
  rejected?: boolean;
  reason?: string;
  result?: Dispatched;
}

export function dispatchOutcome({ by, at, rejected, reason, result = {} }: Decided): DispatchOutcome {
  if (rejected) return { status: 'rejected', ...(reason && { reason }), at, by };
  const { taskPath, threadId } = result;
  return { status: 'dispatched', ...(taskPath && { taskPath }), ...(threadId && { threadId }), at, by };
}

/** Maps the agent that an action names to what it is called. */
type NameOf = (agent: string) => string;

function outcomeSentence(action: AgentAction, outcome: DispatchOutcome, nameOf: NameOf = (agent) => agent): string {
  const { by, reason, status } = outcome;
  const who = by.displayName ?? by.id;
  const what = `handing "${action.title}" to ${nameOf(action.agent)}`;
  if (status === 'rejected') return `${who} turned down ${what}${reason ? `: ${reason}` : '.'}`;
  const later = presentTime(action.at) ?? presentTime(action.schedule);
  return `${who} approved ${what}, and it ${later ? 'is scheduled' : 'has started'}.`;
}

const resolutionMessage = (
  proposalId: string,
  action: AgentAction,
  outcome: DispatchOutcome,
  nameOf?: NameOf,
): ThreadMessage => ({
  id: `resolved-${proposalId}`,
  role: 'user',
  parts: [{ type: 'text', text: outcomeSentence(action, outcome, nameOf) }],
  metadata: { at: outcome.at, resolvedProposal: proposalId, resolution: outcome },
});

interface Decisions {
  /** Ids of proposals. One that stands in both lists is turned down. */
  readonly approve: readonly string[];
  readonly reject: readonly string[];
  readonly by: Actor;
  readonly nameOf?: NameOf;
  readonly dispatch: (action: AgentAction, proposalId: string) => Promise<Dispatched>;
  readonly now?: () => Date;
}

interface Settled {
  settled: DispatchOutcome[];
  /** Whether any work was handed on. */
  started: boolean;
}

/** Call it with the thread's lock held. What was decided meanwhile, here or on another device, is left as it is. */
async function settleProposals(store: ThreadStore, threadId: string, decisions: Decisions): Promise<Settled> {
  const { approve, reject, nameOf, now = () => new Date() } = decisions;
  const at = now().toISOString();
  const settled: DispatchOutcome[] = [];
  for (const id of [...approve, ...reject]) {
    const { pending } = actionsIn(await store.readMessages(threadId));
    const proposal = pending.find((waiting) => waiting.id === id);
    if (!proposal) continue;
    const outcome = reject.includes(id)
      ? dispatchOutcome({ by: decisions.by, at, rejected: true })
      : await carryOut(proposal, decisions, at);
    if (!outcome) continue;
    await store.appendMessage(threadId, resolutionMessage(id, proposal.action, outcome, nameOf));
    settled.push(outcome);
  }
  return { settled, started: settled.some(({ status }) => status === 'dispatched') };
}

/** Null when it is not this device's to say. */
async function carryOut(
  { id, action }: PendingAction,
  { by, dispatch }: Decisions,
  at: string,
): Promise<DispatchOutcome | null> {
  try {
    return dispatchOutcome({ by, at, result: await dispatch(action, id) });
  } catch (error) {
    if (error instanceof HandedOnElsewhere) return null;
    const reason = reasonOf(error);
    return dispatchOutcome({ by, at, rejected: true, reason });
  }
}

export const resolveProposals = (store: ThreadStore, threadId: string, decisions: Decisions): Promise<Settled> =>
  withThreadLock(threadId, () => settleProposals(store, threadId, decisions));
