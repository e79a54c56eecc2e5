// What the server says of each task and routine, kept for the time when it does not answer.
import type { DeviceHold } from '@corvelane/protocol/model/work/holds';
import type { Subject } from '../held-switches.ts';
import type { HoldChange } from './hold-server.ts';
import {
  byId,
  follows,
  type HoldBinding,
  type Holds,
  type HoldState,
  isHeldElsewhere,
  isHeldHere,
  known,
  signedIn,
  subjectOf,
} from './state.ts';

const isNewer = (one: DeviceHold, other: DeviceHold): boolean =>
  Date.parse(one.changedAt) > Date.parse(other.changedAt);

/** `tells`: whoever counts schedules hears what this device runs from now on. */
export async function read(state: HoldState, binding: HoldBinding, tells: boolean): Promise<Holds> {
  const asked = state.answers;
  const listed = byId(await signedIn(state).list(binding.workspaceId));
  if (!follows(state, binding)) return listed;
  const before = known(state, binding);
  // A list that crossed a change must not undo it.
  for (const [id, hold] of before.holds) {
    const there = listed.get(id);
    if ((state.answeredAt.get(id) ?? 0) > asked && (!there || isNewer(hold, there))) listed.set(id, hold);
  }
  keep(state, binding, listed, true);
  if (!tells) return listed;
  for (const [id, hold] of listed) {
    const isNews = isHeldHere(hold, binding) && isHeldElsewhere(before.holds.get(id), binding);
    if (isNews) await state.tookOver(subjectOf(id));
  }
  return listed;
}

function keep(state: HoldState, binding: HoldBinding, holds: Holds, isFresh: boolean): void {
  const before = known(state, binding);
  state.known = { ...before, holds, isFresh };
  const isSame =
    holds.size === before.holds.size &&
    Array.from(holds).every(([id, { changedAt }]) => before.holds.get(id)?.changedAt === changedAt);
  if (isSame) return;
  state.stored.write([...holds.values()]);
  state.isNews = true;
}

/** Changes a record over the one that was read. Fails when somebody else was quicker. */
export async function send(
  state: HoldState,
  binding: HoldBinding,
  { id }: Subject,
  change: HoldChange,
): Promise<DeviceHold> {
  const { sending, answeredAt, logged } = state;
  sending.set(id, (sending.get(id) ?? 0) + 1);
  try {
    const hold = await signedIn(state).set(binding.workspaceId, id, change);
    logged.delete(id);
    if (!follows(state, binding)) return hold;
    const { holds, isFresh } = known(state, binding);
    const there = holds.get(id);
    if (!there || !isNewer(there, hold)) keep(state, binding, new Map(holds).set(id, hold), isFresh);
    answeredAt.set(id, ++state.answers);
    return hold;
  } finally {
    const left = (sending.get(id) ?? 1) - 1;
    if (left > 0) sending.set(id, left);
    else sending.delete(id);
  }
}

/** What a change expects to find, which is what this device has read. */
export const expected = (hold: DeviceHold | undefined): HoldChange['expected'] =>
  hold ? { replicaId: hold.holder?.replicaId ?? null } : null;
