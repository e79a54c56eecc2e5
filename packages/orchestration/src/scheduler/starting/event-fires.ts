// Work that listens to events. What it hears while it is at work waits until that is done.
import { personaIsActive } from '@corvelane/agents/personas/assistant';
import type { FiredEvent, Persona } from '@corvelane/protocol';
import { routineKey } from '../../job-times.ts';
import { isLive } from '../../occurrences/store.ts';
import { pausedProjects, type SchedulerState, taskKey } from '../state.ts';
import { advanceInBackground } from '../steps/advancing.ts';
import { beginTask } from './firing.ts';
import { mayFire } from './may-fire.ts';
import { fireRoutine } from './routines.ts';

type Events = readonly FiredEvent[];

/** Decides anew about work whose events came; much may have changed since. When it cannot tell, they are kept. */
async function decide<T>(state: SchedulerState, key: string, events: Events, ask: () => Promise<T | null>) {
  const { matcher } = state;
  // Held from before the first await, so events that come during the asking wait instead of
  // setting off a second decision.
  matcher.runStarted(key);
  try {
    const wanted = await ask();
    // Null means that nothing will start, so the key is let go here. For any other answer it stays
    // held, and the caller has to see to its release.
    if (wanted === null) matcher.runEnded(key);
    return wanted;
  } catch (error) {
    console.error(`events could not be taken up by ${key}, and are kept for it`, error);
    matcher.runEnded(key);
    matcher.requeue(key, events);
    return null;
  }
}

/**
 * The record is made inside `decide`, so a throw from `beginTask`, as for a task already firing,
 * puts the events back.
 */
export async function fireTaskFor(state: SchedulerState, id: string, events: Events): Promise<void> {
  const key = taskKey(id);
  const occurrence = await decide(state, key, events, async () => {
    const task = await state.tasks.find(id);
    if (!task?.enabled || task.status || task.cloud) return null;
    if ((await pausedProjects(state)).has(task.projectId ?? '')) return null;
    return (await mayFire(state, { kind: 'task', id })) ? beginTask(state, task, 'event', { events }) : null;
  });
  if (!occurrence) return;
  // An occurrence that is over once recorded, such as a skipped one, has no later end that could
  // free the key.
  if (isLive(occurrence)) advanceInBackground(state, occurrence.id);
  else state.matcher.runEnded(key);
}

/**
 * `decide` only picks the persona here. The key then stays held for `fireRoutine`, which lets it
 * go when the turn finishes or fails to start.
 */
export async function fireRoutineFor(state: SchedulerState, id: string, events: Events): Promise<void> {
  const { orchestrator } = state;
  const wanted = await decide(state, routineKey(id), events, async () => {
    const personas = await orchestrator.personas();
    const persona = personas.find((one) => one.id === id);
    if (!persona || !(await isOnDuty(state, persona))) return null;
    return (await mayFire(state, { kind: 'routine', id })) ? { persona, personas } : null;
  });
  if (wanted) await fireRoutine(state, { ...wanted, events });
}

async function isOnDuty({ switches, orchestrator: { store } }: SchedulerState, persona: Persona): Promise<boolean> {
  const { id, routine, monthlyBudgetUsd } = persona;
  if (!switches.routineOn(id) || !personaIsActive(persona) || routine?.cloud) return false;
  if (monthlyBudgetUsd === undefined) return true;
  // Spend must be below the budget: with a budget of 20, 19.99 may still start and 20 may not.
  // Spend that cannot be read counts as 0.
  return (await store.monthSpendUsd(id).catch(() => 0)) < monthlyBudgetUsd;
}
