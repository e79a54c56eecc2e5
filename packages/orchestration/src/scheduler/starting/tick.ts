// Every half minute: what is due, what is owed, and what waits to go on. Nothing here waits for an agent's turn, so that a
// long one costs nobody else their minute.
import type { Persona, Task } from '@corvelane/protocol';
import { inBackground } from '../../background.ts';
import { noticeTimeZone } from '../../clock.ts';
import { SETTLE_MS } from '../../event-matcher.ts';
import { routineKey } from '../../job-times.ts';
import { CheckRound, ON_TIME_MS, type Subject } from '../../switches/held-switches.ts';
import { nowOf, type SchedulerState } from '../state.ts';
import { advanceInBackground } from '../steps/advancing.ts';
import { deliverFollowUps } from '../telling/follow-up-delivery.ts';
import type { Definitions } from './definitions.ts';
import { firesByTheClock, type Judgement, judgeRoutine, judgeTask, soundAnchor, type Times } from './due-work.ts';
import { fireTask } from './firing.ts';
import { mayFire } from './may-fire.ts';
import { fireRoutine } from './routines.ts';

/** How long after a take-over the other device may still be heard of what it began before. */
const TOLD_MS = 5 * ON_TIME_MS;

export async function tick(state: SchedulerState): Promise<void> {
  noticeTimeZone();
  const now = state.clock.now();
  // The clock was wrong when the application started, and has been set right.
  if (now < state.watchingSince) state.watchingSince = now - SETTLE_MS;
  // It has told by now whether it still kept what was due, or the clock was wrong.
  for (const [subject, at] of state.takenOver) if (at > now || now - at > TOLD_MS) state.takenOver.delete(subject);
  state.tasks.markStale();
  const due = fireWhatIsDue(state).catch((error: unknown) =>
    console.error('what is due could not be looked through', error),
  );
  if (state.projects) inBackground(state.projects.sweep(), 'the projects could not be looked through');
  state.reports.sweep();
  await Promise.all([due, sweepOccurrences(state), deliverFollowUps(state)]);
}

async function fireWhatIsDue(state: SchedulerState): Promise<void> {
  const definitions = await state.definitions.ask();
  const round = new CheckRound(state.clock);
  for (const task of definitions.tasks) {
    if (!firesByTheClock(task, definitions.offDuty)) continue;
    await alone(task.name, () => tickTask(state, task, definitions, round));
  }
  for (const persona of definitions.personas) {
    await alone(persona.name, () => tickRoutine(state, persona, definitions, round));
  }
}

/** One piece of work that fails must not cost the others their time. */
async function alone(name: string, look: () => Promise<void>): Promise<void> {
  await look().catch((error: unknown) => console.error(`whether "${name}" is due could not be told`, error));
}

/** One scheduled thing that may be due. */
interface Due extends Subject {
  readonly key: string;
  /** When the clock last started it since its due time, as its records say. */
  readonly startedSince: (due: string) => Promise<string | undefined>;
  /** The same of what others did, who take longer to answer. */
  readonly startedElsewhere?: ((due: string) => Promise<string | undefined>) | undefined;
  /** Whoever ran it before this device, it is not to run again. */
  readonly once?: boolean;
  readonly fire: () => Promise<unknown>;
}

async function tickTask(state: SchedulerState, task: Task, { paused }: Definitions, round: CheckRound): Promise<void> {
  const { id, path: key, until } = task;
  const { startedElsewhere: elsewhere, switches } = state;
  const times = await timesOf(state, key, id, task.schedule !== undefined);
  const isAway = task.cloud === true || paused.has(task.projectId ?? '') || switches.isAwaited({ kind: 'task', id });
  const judgement = judgeTask(task, times, isAway);
  if (judgement.kind === 'window-over') {
    await state.switches.setTask(id, false, `past its end date (${until})`);
    state.events.emit({ type: 'switches.changed' });
    return;
  }
  const startedSince = async (due: string): Promise<string | undefined> => {
    const byTheClock = (await state.occurrences.list({ taskId: id })).filter(
      ({ trigger, startedAt }) =>
        (trigger === 'cron' || trigger === 'at') && startedAt >= due && startedAt <= nowOf(state),
    );
    return byTheClock[0]?.startedAt;
  };
  const once = task.schedule === undefined;
  const startedElsewhere = elsewhere && ((due: string) => elsewhere(id, due));
  const fire = (): Promise<unknown> => fireTask(state, task, once ? 'at' : 'cron');
  await act(state, judgement, { kind: 'task', id, key, startedSince, startedElsewhere, once, fire }, round);
}

async function tickRoutine(
  state: SchedulerState,
  persona: Persona,
  { personas, offDuty }: Definitions,
  round: CheckRound,
): Promise<void> {
  const { id, routine } = persona;
  if (!routine?.schedule || !state.switches.routineOn(id) || offDuty.has(id)) return;
  const key = routineKey(id);
  const isAway = routine.cloud === true || state.switches.isAwaited({ kind: 'routine', id });
  const judgement = judgeRoutine(routine.schedule, await timesOf(state, key, key, true), isAway);
  // It is at work already, which is as good as this time would have been.
  const busy = judgement.kind === 'due' && state.matcher.isLive(key);
  const startedSince = async (due: string): Promise<string | undefined> => {
    if (due >= new Date(state.watchingSince).toISOString() && !state.takenOver.has(key)) return undefined;
    const runs = await state.orchestrator.store.listRuns(id);
    return runs.find(({ trigger, startedAt }) => trigger === 'routine' && startedAt >= due)?.startedAt;
  };
  const fire = (): Promise<unknown> => fireRoutine(state, { persona, personas });
  await act(
    state,
    busy ? { kind: 'count-from-now' } : judgement,
    { kind: 'routine', id, key, startedSince, fire },
    round,
  );
}

async function timesOf(
  { jobs, clock, watchingSince, takenOver }: SchedulerState,
  key: string,
  subject: string,
  repeats: boolean,
): Promise<Times> {
  const now = new Date(clock.now());
  const stored = dateOf(jobs.cronAnchor(key));
  const anchor = repeats ? soundAnchor(stored, dateOf(jobs.lastFiredAt(key)), now) : stored;
  if (anchor && anchor.getTime() !== stored?.getTime()) await jobs.armCron(key, anchor.toISOString());
  return { now, watchingSince, anchor, takenOver: takenOver.get(subject) };
}

const dateOf = (time: string | null): Date | null => (time === null ? null : new Date(time));

async function act(state: SchedulerState, judgement: Judgement, work: Due, round: CheckRound): Promise<void> {
  const { jobs } = state;
  const { key } = work;
  if (judgement.kind === 'count-from-now') return jobs.armCron(key, nowOf(state));
  if (judgement.kind !== 'due' && judgement.kind !== 'missed') return;
  if (state.asking.has(key) || state.firing.has(key)) return;
  const due = judgement.due.toISOString();
  // The application may have ended between the start of the work and the note of it.
  const started = await work.startedSince(due);
  if (started !== undefined) return jobs.stampFire(key, started, { movesCron: true });
  if (judgement.kind === 'due') {
    inBackground(ask(state, work, due, round), `"${key}" could not be started at its time`);
  } else if (work.startedElsewhere) {
    inBackground(missUnlessElsewhere(state, work, due), `whether "${key}" was missed could not be told`);
  } else await miss(state, key, due);
}

async function miss({ jobs, events, clock }: SchedulerState, key: string, due: string): Promise<void> {
  await jobs.markMissed(key, due, new Date(clock.now()).toISOString());
  events.emit({ type: 'occurrences.changed' });
}

async function missUnlessElsewhere(state: SchedulerState, { key, startedElsewhere }: Due, due: string): Promise<void> {
  const { asking, jobs } = state;
  const anchor = jobs.cronAnchor(key);
  asking.add(key);
  try {
    const started = await startedElsewhere?.(due);
    if (state.stopped || jobs.cronAnchor(key) !== anchor) return;
    if (started === undefined) await miss(state, key, due);
    else await jobs.stampFire(key, started, { movesCron: true });
  } finally {
    asking.delete(key);
  }
}

/** The server may take its time to say whether the work is ours; others are not kept waiting for it. */
async function ask(state: SchedulerState, work: Due, due: string, round: CheckRound): Promise<void> {
  const { asking, firing, jobs } = state;
  const { key } = work;
  const anchor = jobs.cronAnchor(key);
  asking.add(key);
  try {
    if (!(await mayFire(state, work, round))) return;
    const started = work.once ? await work.startedElsewhere?.(due) : undefined;
    if (started !== undefined) return await jobs.stampFire(key, started, { movesCron: true });
  } finally {
    asking.delete(key);
  }
  // Somebody may have started it meanwhile.
  if (!state.stopped && !firing.has(key) && jobs.cronAnchor(key) === anchor) await work.fire();
}

async function sweepOccurrences(state: SchedulerState): Promise<void> {
  for (const { id } of await state.occurrences.live()) advanceInBackground(state, id);
}
