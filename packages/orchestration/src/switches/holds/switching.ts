// What the person asks for. Without the server it holds on this device, and the server hears of it later.
import type { DeviceHold, HoldOutcome } from '@corvelane/protocol/model/work/holds';
import type { CheckRound, Subject } from '../held-switches.ts';
import { claim, leave, offLanded, report, settleSoon } from './claiming.ts';
import { hasChanged, isForGood, wasUnasked } from './hold-server.ts';
import { expected, read, send } from './records.ts';
import {
  type HoldBinding,
  type HoldState,
  isClaimable,
  isHeldElsewhere,
  isHeldHere,
  isOn,
  known,
  switchHere,
  write,
} from './state.ts';

/**
 * Records from the disk may be long out of date, so the first use asks the server; after that the
 * ones in memory will do.
 */
const recordOf = async (state: HoldState, binding: HoldBinding, id: string): Promise<DeviceHold | undefined> => {
  const { isFresh, holds } = known(state, binding);
  return (isFresh ? holds : await read(state, binding, true)).get(id);
};

export async function switchOn(state: HoldState, binding: HoldBinding, subject: Subject): Promise<HoldOutcome> {
  const { id } = subject;
  try {
    let hold = await recordOf(state, binding, id);
    // The other device may have let go since the last read, so its record is checked again before
    // the work is left to it.
    if (isHeldElsewhere(hold, binding)) hold = (await read(state, binding, true)).get(id);
    // It runs there, which is as good.
    if (isHeldElsewhere(hold, binding)) return {};
    return await take(state, binding, subject, hold);
  } catch (error) {
    if (!wasUnasked(error)) throw error;
    // Without an answer the last known holder counts: if that is another device, nothing is
    // written here, and only `takeOver` would go further.
    if (!isHeldElsewhere(known(state, binding).holds.get(id), binding)) await takeUntold(state, binding, subject);
    return {};
  }
}

/** From whichever device runs it. */
export async function takeOver(state: HoldState, binding: HoldBinding, subject: Subject): Promise<HoldOutcome> {
  try {
    return await take(state, binding, subject, await recordOf(state, binding, subject.id));
  } catch (error) {
    if (!wasUnasked(error)) throw error;
    await takeUntold(state, binding, subject);
    return {};
  }
}

async function take(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  hold: DeviceHold | undefined,
): Promise<HoldOutcome> {
  // A record that already names this device needs no request, only the switch in the file.
  if (!isHeldHere(hold, binding)) return claim(state, binding, subject, hold);
  await switchHere(state, subject, true);
  return {};
}

async function takeUntold(state: HoldState, binding: HoldBinding, subject: Subject): Promise<void> {
  const { kind, id } = subject;
  // Looked up anew, since a read before the failure may have brought a newer record.
  const hold = known(state, binding).holds.get(id);
  if (isHeldHere(hold, binding) && isOn(state, subject)) return;
  const { replicaId, deviceName } = hold?.holder ?? {};
  // Only another device is kept as the source. Taken from Desk, the work is awaited and may not
  // fire yet; over an empty record or its own, `from` stays undefined and it may.
  const from = replicaId && deviceName && replicaId !== binding.replicaId ? { replicaId, deviceName } : undefined;
  await write(state, (file) => file.switchOnUntold(kind, id, hold?.changedAt ?? null, from));
}

/** For every device, not just this one. */
export async function switchOff(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  reason?: string,
): Promise<HoldOutcome> {
  const { kind, id } = subject;
  const { file, sending } = state;
  const hold = known(state, binding).holds.get(id);
  const isElsewhere = isHeldElsewhere(hold, binding);
  // Keeps the time of the record as it was when the person spoke, so that settling can tell a
  // later change by others from this one.
  const untold = (): Promise<void> =>
    write(state, () => file.switchOffUntold(kind, id, hold?.changedAt ?? null, reason));
  // The file goes first unless the work plainly runs elsewhere. A change on its way or an unsent
  // switch-on could still put this device in, so those count as work of its own.
  if (!isElsewhere || sending.has(id) || file.untold(id)?.switched === 'on') {
    await untold();
    // Only a record that names this device is released right here; the rest is left to settling.
    if (!isHeldHere(hold, binding)) {
      settleSoon(state);
      return {};
    }
  }
  // Read after the mark is written, so work switched off above counts as off. If it is on when the
  // answer comes, it was switched on again meanwhile.
  const wasOn = isOn(state, subject);
  const told = async (): Promise<void> => {
    if (!isElsewhere) await write(state, () => file.told(id));
  };
  try {
    const off = await send(state, binding, subject, { holder: null, expected: expected(hold) });
    await offLanded(state, binding, subject, { hold: off, wasOn, reason });
    return {};
  } catch (error) {
    if (!hasChanged(error)) {
      // A final no ends the matter, so no mark may stay behind to be sent again; the error still
      // reaches whoever asked.
      if (isForGood(error)) await told();
      if (!wasUnasked(error)) throw error;
      // The device that runs it goes on until the server has been told.
      if (isElsewhere) await untold();
      return {};
    }
  }
  // If this read fails too, the outcome stays unknown and is reported as changed.
  const now = await read(state, binding, true).catch(() => null);
  await told();
  // Somebody else having switched it off is as good: a record without a holder gives success, one
  // that now names Lap gives a refusal.
  return now?.has(id) && !now.get(id)?.holder ? {} : { refused: 'changed' };
}

/** For work that is over. Nobody waits for the server. */
export async function switchOffSoon(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  reason?: string,
): Promise<void> {
  const { kind, id } = subject;
  const hold = known(state, binding).holds.get(id);
  // With no holder and no change under way there is nothing to release. A claim still on its way
  // could make this device the holder, so then the switch-off needs a mark.
  if (!hold?.holder && !state.sending.has(id)) return switchHere(state, subject, false, reason);
  await write(state, (file) => file.switchOffUntold(kind, id, hold?.changedAt ?? null, reason));
  settleSoon(state);
}

/** Taken from another device without the server, which would go on running it: only one of them may, until all know. */
export const isAwaited = ({ file }: Pick<HoldState, 'file'>, id: string): boolean =>
  file.untold(id)?.from !== undefined;

/**
 * Asks the server first and falls back on the device's own switch only where the server could not
 * answer; any other failure means no. Work that is on here but not held here has to be claimed
 * before it may start.
 */
export async function mayFire(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  reads: WeakMap<CheckRound, Promise<unknown>>,
  round: CheckRound,
): Promise<boolean> {
  const { id } = subject;
  const alone = (): boolean => isOn(state, subject) && !isAwaited(state, id);
  try {
    const asked = reads.get(round) ?? read(state, binding, false);
    // The promise is stored before it is awaited, so everything due in one round shares a single
    // list, or a single failure.
    reads.set(round, asked);
    await asked;
  } catch (error) {
    return wasUnasked(error) && alone();
  }
  if (!isOn(state, subject)) return false;
  // Newer than what was read, if the person has just changed it.
  const hold = known(state, binding).holds.get(id);
  if (isHeldHere(hold, binding)) return true;
  try {
    const isOurs =
      isClaimable(hold, state.file.untold(id)) && !(await claim(state, binding, subject, hold, false)).refused;
    // Refused or no longer claimable: the switch here goes off, so the work is not tried again in
    // the next round.
    if (!isOurs) await leave(state, subject);
  } catch (error) {
    if (wasUnasked(error)) return alone();
    report(state, subject, error);
    return false;
  }
  // Asked once more, as a claim also succeeds when the person switched the work off while it was
  // on its way.
  return isOn(state, subject);
}
