// Proposed changes that the cloud knows come to stand here as they stand there. Of two decisions the one that rose
// higher holds, everywhere.
import { isDeepStrictEqual } from 'node:util';
import { errorCode } from '@corvelane/protocol';
import {
  CHECKPOINT_NOT_PENDING,
  CHECKPOINT_SETTLED,
  CHECKPOINT_STATUS_STANDS,
} from '@corvelane/protocol/ipc/refusal-codes';
import {
  type Checkpoint,
  laterShape,
  type ProposalShape,
  shapeOf,
  statusRises,
} from '@corvelane/protocol/model/pages/checkpoints';
import { isPageGone, oweChange, placedAt, type Proposals, withoutTelling } from './proposals.ts';
import { isHeld, now, type ThreadSyncState } from './state.ts';

/** Somebody else decided it before it came here. */
const DECIDED: ReadonlySet<string> = new Set([CHECKPOINT_SETTLED, CHECKPOINT_STATUS_STANDS, CHECKPOINT_NOT_PENDING]);

/** Answers whether nothing is left to do about the change. */
export async function landChange(
  state: ThreadSyncState,
  threadId: string,
  there: Checkpoint,
  overruled: (change: Checkpoint) => void,
): Promise<boolean> {
  const { proposals, note } = state;
  // A change that is landing already is left to the call that is at it, and counts here as nothing
  // left to do.
  if (!proposals || isHeld(state, threadId) || proposals.landing.has(there.id)) return true;
  const change = { ...there, pagePath: pathHere(state, there) };
  const reason = await withoutTelling(proposals, change.id, () => land(state, proposals, change, overruled)).catch(
    (error: unknown) => {
      // A refusal because the change is decided counts as done. Any other code becomes the reason,
      // and an error without a code becomes change_not_taken.
      const code = errorCode(error);
      return code !== undefined && DECIDED.has(code) ? null : (code ?? 'change_not_taken');
    },
  );
  const { noted } = proposals;
  // Forgetting the reason lets the same refusal be noted again if it comes back later. While it
  // lasts it is noted once, though the answer stays false.
  if (reason === null) {
    noted.delete(change.id);
    return true;
  }
  if (noted.get(change.id) !== reason) {
    noted.set(change.id, reason);
    note({ at: now(), path: change.pagePath, event: 'refused', detail: reason });
  }
  return false;
}

function pathHere({ registry }: ThreadSyncState, { resourceId, pagePath }: Checkpoint): string {
  return (resourceId !== undefined && placedAt(registry, resourceId)?.path) || pagePath;
}

/** Answers what kept the change from being taken, or null. */
async function land(
  state: ThreadSyncState,
  { checkpoints, apply, reapply }: Proposals,
  there: Checkpoint,
  overruled: (change: Checkpoint) => void,
): Promise<string | null> {
  const { id, status } = there;
  // A page that arrives later brings the decided text with it.
  const isGone = there.resourceId !== undefined && isPageGone(state, there);
  const appliesHere = ({ edit, status: held }: Checkpoint): boolean =>
    status === 'applied' && !isGone && edit !== undefined && held !== 'withdrawn';

  const here = checkpoints.get(id);
  if (!here) {
    // An applied change comes in as pending, because its edit has yet to go into the page here. If
    // the page is gone or there is no edit, it is imported with the cloud's status and nothing is
    // applied.
    const applies = appliesHere(there);
    checkpoints.import({ ...there, status: applies ? 'pending' : status });
    return applies ? refusalOf(await apply(id)) : null;
  }
  if (here.refused !== there.refused) checkpoints.setRefused(id, there.refused ?? null);
  if (statusRises(here.status, status)) {
    // The cloud's shape has to be taken before the change is applied, or the edit held here would
    // go into the page instead.
    const takesShape = status === 'applied' && here.status !== 'withdrawn' && differ(here, there);
    const held = takesShape ? checkpoints.takeShape(id, shapeOf(there)) : here;
    if (appliesHere(held)) {
      const refusal = refusalOf(await apply(id));
      if (refusal !== null) return refusal;
    } else {
      checkpoints.setStatus(id, status, held.edit === undefined ? undefined : held.endedAt);
    }
    // This needs the status from before the change: rejected here but applied there means that the
    // decision made here lost. A refused apply has returned above, so it overrules nothing.
    if (here.status === 'rejected' && status === 'applied') overruled(checkpoints.get(id) ?? here);
    return null;
  }
  // The decision here is the higher one, so it is owed to the cloud, unless the run took place in
  // the cloud. A change without a run is owed too.
  if (statusRises(status, here.status)) {
    const run = here.runId === undefined ? null : await state.cache.readRunFile(here.threadId ?? '', here.runId);
    if (run?.ranOn !== 'cloud') oweChange(state, here);
    return null;
  }
  // Neither status rises, so the later shape wins. The page is written again only if the change is
  // applied, the page is still here and the cloud's version ended later.
  const isLater = there.edit !== undefined && differ(here, there) && laterShape(there, here);
  if (here.status === 'withdrawn' || !isLater) return null;
  checkpoints.takeShape(id, shapeOf(there));
  if (status !== 'applied' || isGone || there.endedAt <= here.endedAt) return null;
  return refusalOf(await reapply(id));
}

const differ = (a: ProposalShape, b: ProposalShape): boolean => !isDeepStrictEqual(shapeOf(a), shapeOf(b));
const refusalOf = ({ refused }: { refused?: string | undefined }): string | null => refused ?? null;
