import type { DeviceHold, HoldOutcome } from '@corvelane/protocol/model/work/holds';
import { inBackground } from '../../background.ts';
import type { Subject } from '../held-switches.ts';
import { hasChanged, isForGood, wasUnasked } from './hold-server.ts';
import { expected, read, send } from './records.ts';
import { follows, type HoldBinding, type HoldState, isHeldElsewhere, isHeldHere, isOn, switchHere } from './state.ts';

/** Puts this device in as the one that runs the work, over the record as it was read. */
export async function claim(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  hold: DeviceHold | undefined,
  tells = true,
): Promise<HoldOutcome> {
  const { id } = subject;
  const holder = { replicaId: binding.replicaId, deviceName: state.deviceName() };
  let isNews = tells && isHeldElsewhere(hold, binding);
  try {
    await send(state, binding, subject, { holder, expected: expected(hold) });
  } catch (error) {
    if (isForGood(error)) await switchHere(state, subject, false);
    if (!hasChanged(error)) throw error;
    // The answer to an earlier try may have been lost, and it was this device that changed the record.
    if (!isHeldHere((await read(state, binding, tells)).get(id), binding)) return { refused: 'changed' };
    isNews = false;
  }
  if (!follows(state, binding)) {
    giveUp(state, binding, id);
    return {};
  }
  if (state.file.untold(id)?.switched === 'off') {
    settleSoon(state);
    return {};
  }
  if (isNews) await state.tookOver(subject);
  await switchHere(state, subject, true);
  return {};
}

/** Nobody waits for it; while the server is out of reach, other devices can take the work over. */
export function giveUp({ server }: HoldState, { workspaceId, replicaId }: HoldBinding, id: string): void {
  const given = server()?.release(workspaceId, id, replicaId);
  if (given) inBackground(given, `the hold on ${id} could not be given up`);
}

export const settleSoon = ({ settling }: HoldState): void =>
  inBackground(settling.ask(), 'which device runs what could not be settled');

/** A switch-off has reached the server. `wasOn`: whether the work was on here when it was sent. */
export async function offLanded(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  { hold, wasOn, reason }: { hold: DeviceHold; wasOn: boolean; reason?: string | undefined },
): Promise<void> {
  if (!follows(state, binding)) return;
  if (!wasOn && isOn(state, subject)) {
    // Switched on here again meanwhile.
    await claim(state, binding, subject, hold).catch((error: unknown) => report(state, subject, error));
    return;
  }
  await switchHere(state, subject, false, reason ?? state.file.offReason(subject.id));
}

/** For changes that nobody waits for. */
export function report({ refused, logged }: HoldState, subject: Subject, error: unknown): void {
  if (isForGood(error)) return refused.emit({ subject, code: error.code ?? `http_${error.status}` });
  if (wasUnasked(error) || logged.has(subject.id)) return;
  logged.add(subject.id);
  console.error(`the hold on ${subject.id} could not be settled`, error);
}

/** Another device has the last word: the work is off here. */
export async function leave(state: HoldState, subject: Subject): Promise<void> {
  const wasMeant = state.file.untold(subject.id)?.switched === 'on';
  await switchHere(state, subject, false);
  if (wasMeant) state.overtaken.emit(subject);
}
