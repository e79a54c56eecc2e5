/*
 * Brings the switch file and the server's list into line, one task or routine after another. Work
 * that is on here is claimed or given up; work that is off is released where an unsent switch-off
 * still stands, or switched on where the server names this device. If somebody else changes a
 * record in between, that id gets one more try with newer records.
 */
import type { DeviceHold } from '@corvelane/protocol/model/work/holds';
import type { Subject } from '../held-switches.ts';
import { claim, leave, offLanded, report } from './claiming.ts';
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
  subjectOf,
  switchHere,
  write,
} from './state.ts';

/** Makes this device's switches and the server's records agree, each thing in favour of whoever spoke last. */
export async function settleAll(state: HoldState): Promise<void> {
  const binding = state.binding();
  if (!binding) return;
  const holds = await read(state, binding, true).catch((error: unknown) => {
    if (!wasUnasked(error)) console.error('the server did not say which device runs what', error);
  });
  if (!holds) return;
  const { routines, tasks } = state.file.switchedOn();
  // Either side may know an id that the other lacks; an unsent switch-off, for one, is in neither
  // list of what is on.
  for (const id of new Set([...holds.keys(), ...tasks, ...routines, ...state.file.untoldIds()])) {
    const subject = subjectOf(id);
    try {
      await settle(state, binding, subject, holds.get(id));
    } catch (error) {
      // The others would have to wait for nothing, too.
      if (wasUnasked(error)) return;
      report(state, subject, error);
    }
  }
}

async function settle(
  state: HoldState,
  binding: HoldBinding,
  subject: Subject,
  hold: DeviceHold | undefined,
  mayAgain = true,
): Promise<void> {
  const { id } = subject;
  const { file, sending } = state;
  // A newer word is known, or on its way.
  if (sending.has(id) || known(state, binding).holds.get(id)?.changedAt !== hold?.changedAt) return;
  const told = (): Promise<void> => write(state, () => file.told(id));
  const mark = file.untold(id);
  const isMine = isHeldHere(hold, binding);

  if (isOn(state, subject)) {
    if (isMine) return told();
    // A switch-on marked over a record of 10:00 may claim it while it still says 10:00; at 10:05
    // somebody else spoke later.
    if (!isClaimable(hold, mark)) return leave(state, subject);
    const { refused } = await claim(state, binding, subject, hold);
    // The refused claim has read the list again, so the newer record is known by now.
    if (refused && mayAgain) await settle(state, binding, subject, known(state, binding).holds.get(id), false);
    return;
  }
  // The server says that this device runs it, and the file has lost that.
  if (mark?.switched !== 'off') return isMine ? switchHere(state, subject, true) : told();
  if (!hold?.holder) return told();
  if (isHeldElsewhere(hold, binding) && hold.changedAt !== mark.over) {
    await told();
    return state.overtaken.emit(subject);
  }
  try {
    const off = await send(state, binding, subject, { holder: null, expected: expected(hold) });
    // The work was off above, so if it is on by now, the person switched it on during the request.
    await offLanded(state, binding, subject, { hold: off, wasOn: false });
  } catch (error) {
    // Without this the same hopeless switch-off would be sent at every settling.
    if (isForGood(error)) await told();
    if (!hasChanged(error)) throw error;
    if (mayAgain) await settle(state, binding, subject, (await read(state, binding, true)).get(id), false);
  }
}
