// Tasks and routines as the screens show them: with when they ran, when they will, and what was missed.
import { personaIsActive } from '@corvelane/agents/personas/assistant';
import type { RoutineStatus, RunsWhere, Task, TaskStatus } from '@corvelane/protocol';
import { nextCronRun } from '@corvelane/protocol/util/cron';
import { routineKey } from '../job-times.ts';
import type { SubjectKind } from '../switches/switched-on.ts';
import { taskNextDue } from '../tasks/task-due.ts';
import { isTemplate } from '../tasks/task-pages.ts';
import type { SchedulerState } from './state.ts';

/** Where work runs that this device may share with others; the cloud's own work has no such place. */
function placeOf({ switches }: SchedulerState, kind: SubjectKind, id: string, cloud: boolean | undefined) {
  // Cloud work has no `runsWhere`, so the field is left out of the result and `elsewhere` is
  // false.
  const runsWhere: RunsWhere | undefined = cloud ? undefined : switches.runsWhere(id, kind);
  return { ...(runsWhere && { runsWhere }), elsewhere: runsWhere?.kind === 'other_device' };
}

export async function taskStatuses(state: SchedulerState): Promise<TaskStatus[]> {
  const tasks = await state.tasks.all();
  return tasks.filter((task) => !isTemplate(task) && !task.parent).map((task) => statusOf(state, task));
}

function statusOf(state: SchedulerState, task: Task): TaskStatus {
  const { jobs, clock } = state;
  const { path: key } = task;
  const { elsewhere, ...place } = placeOf(state, 'task', task.id, task.cloud);
  // What this device has stored does not count for work on another one, hence null here and for
  // the last and missed times below.
  const anchor = elsewhere ? null : jobs.cronAnchor(key);
  // A schedule without an anchor counts from now; a task set for one moment keeps null, which says
  // that it was not used yet.
  const countsFrom = anchor === null ? (task.schedule ? new Date(clock.now()) : null) : new Date(anchor);
  // This device's switch says nothing of work that runs in another place.
  const enabled = task.enabled || elsewhere || task.cloud === true;
  // The changed `enabled` goes only into this reckoning; the status returned still carries the
  // task's own. A task that has a status gets no next time.
  const next = task.status ? null : taskNextDue({ ...task, enabled }, countsFrom);
  return {
    ...task,
    lastFiredAt: elsewhere ? null : jobs.lastFiredAt(key),
    nextDueAt: next && next.toISOString(),
    missedAt: elsewhere ? null : jobs.missedAt(key),
    ...place,
  };
}

export async function routineStatuses(state: SchedulerState): Promise<RoutineStatus[]> {
  const { orchestrator, switches, jobs, clock } = state;
  return (await orchestrator.personas()).flatMap((persona) => {
    const { id, name, routine } = persona;
    const key = routineKey(id);
    const on = switches.routineOn(id);
    const { elsewhere, ...place } = placeOf(state, 'routine', id, routine?.cloud);
    // An agent without a routine is still listed while its switch is on or the work runs on
    // another device.
    if (!routine && !on && !elsewhere) return [];
    const active = personaIsActive(persona);
    const counts = active && (on || elsewhere || routine?.cloud === true);
    // Counted from now and not from the anchor: with a daily time of 09:00 missed today, at 10:00
    // this gives tomorrow 09:00.
    const next = counts && routine?.schedule ? nextCronRun(routine.schedule, new Date(clock.now())) : null;
    // `on` is the switch alone, while `enabled` also needs an active persona: an inactive one that
    // is switched on gives true, false and no next time.
    return {
      agentId: id,
      name,
      ...(routine?.schedule && { schedule: routine.schedule }),
      on,
      enabled: active && on,
      lastFiredAt: elsewhere ? null : jobs.lastFiredAt(key),
      nextDueAt: next && next.toISOString(),
      missedAt: elsewhere ? null : jobs.missedAt(key),
      ...place,
    };
  });
}
