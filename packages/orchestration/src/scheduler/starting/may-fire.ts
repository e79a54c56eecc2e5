import { CheckRound, type Subject } from '../../switches/held-switches.ts';
import type { SchedulerState } from '../state.ts';

/** Whether work may start by itself here. When the answer takes too long, this device's own switch is the answer. */
export function mayFire(
  { switches, clock }: SchedulerState,
  subject: Subject,
  round = new CheckRound(clock),
): Promise<boolean> {
  const ownSwitch = (): boolean =>
    !switches.isAwaited(subject) &&
    (subject.kind === 'task' ? switches.taskOn(subject.id) : switches.routineOn(subject.id));
  return Promise.race([switches.mayFire(subject, round), round.timeUp().then(ownSwitch)]);
}
