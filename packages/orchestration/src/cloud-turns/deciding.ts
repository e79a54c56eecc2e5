// The person decides here about a change of a page that a run on a device proposed. Another device may have decided
// already, and the cloud may be out of reach; the decision that rose higher holds everywhere in the end.
import { errorCode } from '@corvelane/protocol';
import { CHECKPOINT_SETTLED, CHECKPOINT_STATUS_STANDS } from '@corvelane/protocol/ipc/refusal-codes';
import type { CheckpointDecisionRefused, FailedPage } from '@corvelane/protocol/ipc/shared-fields';
import { type Checkpoint, type CheckpointStatus, statusRises } from '@corvelane/protocol/model/pages/checkpoints';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import type { CloudTurnsState } from './state.ts';

export interface DecisionAnswer {
  refused?: CheckpointDecisionRefused | undefined;
  failedPages?: FailedPage[] | undefined;
}

/** What the engine can do about one change. */
export interface CheckpointDecision {
  readonly apply: () => Promise<DecisionAnswer>;
  readonly reject: () => void;
  /** As the history holds it now. */
  readonly current: () => Checkpoint | null;
  /** Whether a page stands at the change's path. */
  readonly pageExists: () => Promise<boolean>;
  /** Whether the person may only read that page in the cloud workspace. */
  readonly readOnly: () => Promise<boolean>;
}

type Decided = 'applied' | 'rejected';
/** Carries out in the cloud what was proposed there. */
type InCloud = (change: Checkpoint, status: Decided) => Promise<void>;

export async function decide(
  state: CloudTurnsState,
  change: Checkpoint,
  status: Decided,
  decision: CheckpointDecision,
  inCloud: InCloud,
): Promise<DecisionAnswer> {
  const answer = await decideHere(state, change, status, decision, inCloud);
  const isGone = answer.refused === 'page_not_synced' && state.threads.isPageGone(decision.current() ?? change);
  return isGone ? { ...answer, refused: 'page_deleted' } : answer;
}

async function decideHere(
  { threads }: CloudTurnsState,
  change: Checkpoint,
  status: Decided,
  decision: CheckpointDecision,
  inCloud: InCloud,
): Promise<DecisionAnswer> {
  const withdrawn = async (): Promise<DecisionAnswer | null> => {
    if (decision.current()?.status !== 'withdrawn') return null;
    return { refused: (await decision.pageExists()) ? 'decided_elsewhere' : 'page_deleted' };
  };
  const mayNot = async (): Promise<boolean> => status === 'applied' && (await decision.readOnly());

  const before = await withdrawn();
  if (before) return before;
  const { threadId } = change;
  if (threadId === undefined || !threads.follows() || !threads.shares(change)) {
    return (await mayNot()) ? { refused: 'read_only' } : carryOut(status, decision);
  }
  // Offline the person decides all the same.
  await threads.pull(threadId).catch(() => null);
  const meanwhile = await withdrawn();
  if (meanwhile) return meanwhile;
  const held = decision.current()?.status ?? 'pending';
  if (held !== 'pending' && !statusRises(held, status)) return held === status ? {} : { refused: 'decided_elsewhere' };
  if (await mayNot()) return { refused: 'read_only' };

  const answer = await threads.withoutTelling(change.id, () => carryOut(status, decision));
  if (answer.refused) return answer;
  const decided = decision.current() ?? change;
  let stands: CheckpointStatus | null = null;
  try {
    stands = await threads.report(threadId, decided, status);
  } catch (error) {
    const code = error instanceof CommandRefused ? error.code : null;
    if (code === 'thread_deleted') return answer;
    if (code === 'proposed_in_cloud') {
      await inCloud(change, status);
      return answer;
    }
  }
  if (stands === 'applied' && status === 'rejected') {
    await threads.withoutTelling(change.id, () => carryOut('applied', decision));
  }
  // Also for the case that the cloud was out of reach.
  threads.decided(decision.current() ?? decided);
  return stands === null || stands === status ? answer : { ...answer, refused: 'decided_elsewhere' };
}

const STANDS_ALREADY: ReadonlySet<string | undefined> = new Set([CHECKPOINT_SETTLED, CHECKPOINT_STATUS_STANDS]);

async function carryOut(status: Decided, { apply, reject }: CheckpointDecision): Promise<DecisionAnswer> {
  try {
    if (status === 'applied') return await apply();
    reject();
    return {};
  } catch (error) {
    if (STANDS_ALREADY.has(errorCode(error))) return {};
    throw error;
  }
}
