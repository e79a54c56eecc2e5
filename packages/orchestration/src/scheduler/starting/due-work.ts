// What the clock says of a piece of work.
import type { Task } from '@corvelane/protocol';
import { nextCronRun, previousCronRun } from '@corvelane/protocol/util/cron';
import { SETTLE_MS } from '../../event-matcher.ts';
import { ON_TIME_MS } from '../../switches/held-switches.ts';
import { newestDue, taskSkipReason } from '../../tasks/task-due.ts';
import { isTemplate } from '../../tasks/task-pages.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

export interface Times {
  readonly now: Date;
  /** From when the times of a schedule count; for a task set for one moment, that it was used. */
  readonly anchor: Date | null;
  /** Before this, the application was closed. */
  readonly watchingSince: number;
  /** When this device took the work over from another. */
  readonly takenOver: number | undefined;
}

export type Judgement =
  | { kind: 'nothing' }
  | { kind: 'count-from-now' }
  | { kind: 'window-over' }
  | { kind: 'due' | 'missed'; due: Date };

const NOTHING: Judgement = { kind: 'nothing' };
const COUNT_FROM_NOW: Judgement = { kind: 'count-from-now' };

/** Without an agent, a task with a time waits for the person at that time. */
export const firesByTheClock = (task: Task, offDuty: ReadonlySet<string>): boolean =>
  !isTemplate(task) &&
  !task.parent &&
  !task.status &&
  Boolean(task.agent || task.schedule || task.at) &&
  !(task.agent && offDuty.has(task.agent));

/**
 * A clock that was ahead and has been set right left a count that begins in the future, and would silence the schedule
 * until then. Only times that were kept already are not kept once more, up to a day.
 */
export function soundAnchor(anchor: Date | null, lastFired: Date | null, now: Date): Date | null {
  if (!anchor || anchor <= now) return anchor;
  const lead = lastFired ? lastFired.getTime() - now.getTime() : 0;
  return lead > 0 && lead < DAY_MS ? lastFired : new Date(now.getTime() - SETTLE_MS);
}

/** `away`: others run it, or nobody may. Its times then pass by, and count anew after that. */
export function judgeTask(task: Task, times: Times, away: boolean): Judgement {
  if (!task.enabled) return NOTHING;
  if (task.schedule && !times.anchor) return COUNT_FROM_NOW;
  const reason = taskSkipReason(task, times.anchor, times.now);
  if (away) return task.schedule && (reason === null || reason === 'excepted') ? COUNT_FROM_NOW : NOTHING;
  if (reason === 'after-window') return { kind: 'window-over' };
  if (reason === 'excepted') return COUNT_FROM_NOW;
  const due = reason === null && newestDue(task, times.anchor, times.now);
  return due ? judgeDue(due, times) : NOTHING;
}

export function judgeRoutine(schedule: string, times: Times, away: boolean): Judgement {
  const { anchor, now } = times;
  if (!anchor) return COUNT_FROM_NOW;
  const first = nextCronRun(schedule, anchor);
  if (!first || first > now) return NOTHING;
  if (away) return COUNT_FROM_NOW;
  const newest = previousCronRun(schedule, new Date(now.getTime() + 1));
  return judgeDue(newest && newest > first ? newest : first, times);
}

/** A time that nobody could keep is shown for the person to decide, and never made up for at a moment nobody chose. */
function judgeDue(due: Date, { now, watchingSince, takenOver = 0 }: Times): Judgement {
  const wasOthers = due.getTime() <= takenOver;
  // It takes a moment to hear whether the other device has still kept it.
  if (wasOthers && now.getTime() - takenOver <= ON_TIME_MS) return NOTHING;
  const unseen = wasOthers || due.getTime() < watchingSince || now.getTime() - due.getTime() > ON_TIME_MS;
  return { kind: unseen ? 'missed' : 'due', due };
}
