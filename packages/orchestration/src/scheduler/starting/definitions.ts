// Follows what the pages and switches say: who listens to events, and from when the times of a schedule count.
import { personaIsActive } from '@corvelane/agents/personas/assistant';
import type { Persona, Task } from '@corvelane/protocol';
import { routineSubscribes, taskSubscribes } from '../../event-matcher.ts';
import { routineKey } from '../../job-times.ts';
import { ON_TIME_MS } from '../../switches/held-switches.ts';
import { type Form, pausedProjects, type SchedulerState, taskKey } from '../state.ts';
import { firesByTheClock } from './due-work.ts';
import { fireRoutineFor, fireTaskFor } from './event-fires.ts';

export interface Definitions {
  readonly personas: readonly Persona[];
  readonly tasks: readonly Task[];
  readonly offDuty: ReadonlySet<string>;
  readonly paused: ReadonlySet<string>;
}

export async function followDefinitions(state: SchedulerState): Promise<Definitions> {
  const personas = await state.orchestrator.personas();
  const tasks = await state.tasks.all();
  const paused = await pausedProjects(state);
  const offDuty = new Set(personas.filter((persona) => !personaIsActive(persona)).map(({ id }) => id));
  const definitions = { personas, tasks, offDuty, paused };
  if (state.stopped) return definitions;
  await followNames(state, tasks);
  await countAnew(state, definitions);
  subscribe(state, definitions);
  state.known = definitions;
  return definitions;
}

/** A task's times are kept under its page's path, so they go with the page. */
async function followNames({ forms, jobs }: SchedulerState, tasks: readonly Task[]): Promise<void> {
  const before = new Map(Array.from(forms, ([id, { key }]) => [key, id]));
  for (const { id, path } of tasks) {
    const known = forms.get(id);
    if (known && known.key !== path) await jobs.move(known.key, path);
  }
  for (const { id, path } of tasks) {
    const other = before.get(path);
    // Another task had this name before, and its times say nothing of this one.
    if (!forms.has(id) && other !== undefined && other !== id) await jobs.forget(path);
  }
}

/** Whatever lets a schedule fire again, or changes it, begins its count: nothing that was not due then is missed now. */
async function countAnew(state: SchedulerState, { personas, tasks, offDuty, paused }: Definitions): Promise<void> {
  const { forms, jobs, switches } = state;
  for (const task of tasks) {
    const { id, path: key, schedule, at } = task;
    const fires = task.enabled && !task.cloud && firesByTheClock(task, offDuty) && !paused.has(task.projectId ?? '');
    const before = forms.get(id);
    if (before && before.at !== at) await jobs.forget(key);
    await follow(state, id, { key, schedule, at, fires });
  }
  for (const { id, routine, active } of personas) {
    const fires = switches.routineOn(id) && active !== false && !routine?.cloud;
    const key = routineKey(id);
    await follow(state, key, { key, schedule: routine?.schedule, at: undefined, fires });
  }
}

async function follow({ forms, jobs, clock, takenOver }: SchedulerState, subject: string, form: Form): Promise<void> {
  const before = forms.get(subject);
  forms.set(subject, form);
  const { key, schedule, fires } = form;
  if (!schedule || !fires) return;
  const now = countingFrom(clock.now(), takenOver.get(subject));
  if (jobs.cronAnchor(key) === null) await jobs.armCron(key, now);
  else if (before && (!before.fires || before.schedule !== schedule)) await jobs.countFrom(key, now);
}

/** The other device may have given the work up in the very minute in which it was due. */
export const countingFrom = (now: number, takenOver = 0): string =>
  new Date(now - takenOver <= ON_TIME_MS ? takenOver - ON_TIME_MS : now).toISOString();

function subscribe(state: SchedulerState, { personas, tasks, offDuty }: Definitions): void {
  const { matcher, switches } = state;
  const keys = new Set<string>();
  for (const persona of personas) {
    const { id, routine } = persona;
    if (!routineSubscribes(persona) || !switches.routineOn(id) || routine?.cloud) continue;
    const key = routineKey(id);
    keys.add(key);
    matcher.register(key, routine?.on ?? [], { agentId: id }, (events) => fireRoutineFor(state, id, events));
  }
  for (const task of tasks) {
    if (!taskSubscribes(task) || task.cloud || offDuty.has(task.agent ?? '')) continue;
    const key = taskKey(task.id);
    keys.add(key);
    matcher.register(key, task.on ?? [], { agentId: task.agent }, (events) => fireTaskFor(state, task.id, events));
  }
  for (const key of state.subscribed) if (!keys.has(key)) matcher.unregister(key);
  state.subscribed = keys;
}
