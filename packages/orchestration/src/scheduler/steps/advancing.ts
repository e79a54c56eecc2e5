// Walks occurrences through their steps. What to do next is read from the records each time, so that a crash between two
// steps costs a moment at most.
import { actionsIn } from '@corvelane/agents/actions/derive';
import type { AgentRun, Occurrence, RunErrorKind, Step, Task } from '@corvelane/protocol';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import { inBackground } from '../../background.ts';
import { type LastRun, type Move, nextMove } from '../../occurrences/next-move.ts';
import { currentIndex, currentStep, withRun, withStep } from '../../occurrences/steps.ts';
import { isLive } from '../../occurrences/store.ts';
import { pausedProjects, type SchedulerState } from '../state.ts';
import { change, end, holdFor, stampTask } from './endings.ts';
import { startStepRun } from './step-run.ts';

const RETRY_MS = 60_000;
const TRANSIENT: ReadonlySet<string> = new Set<RunErrorKind>(['transport', 'rate_limited', 'timeout']);

/** Moves an occurrence on until it waits for a run or for somebody. One caller at a time does. */
export async function advance(state: SchedulerState, id: string): Promise<void> {
  const { advancing, stopped } = state;
  // At the end of the application all runs are cancelled, which is nobody's word on their tasks.
  if (stopped) return;
  const other = advancing.get(id);
  if (other) {
    other.again = true;
    return;
  }
  const pass = { again: false };
  advancing.set(id, pass);
  try {
    do {
      pass.again = false;
      while (!state.stopped && (await step(state, id)));
    } while (pass.again);
  } finally {
    advancing.delete(id);
  }
}

export const advanceInBackground = (state: SchedulerState, id: string): void =>
  inBackground(advance(state, id), `a task could not go on (${id})`);

/** Answers whether there may be more to do at once. */
async function step(state: SchedulerState, id: string): Promise<boolean> {
  const occurrence = await state.occurrences.read(id);
  if (!occurrence || !isLive(occurrence) || state.changing.has(id)) return false;
  holdFor(state, occurrence);
  const all = await state.tasks.all();
  const task = all.find((one) => one.id === occurrence.taskId);
  if (!task) {
    // Somebody is in the middle of editing its page.
    if (state.tasks.isBroken(occurrence.taskId)) return false;
    await end(state, occurrence, 'failed', `its task ${occurrence.taskId} no longer exists`);
    return false;
  }
  const current = currentStep(occurrence);
  const found = current && (await laterRun(state, occurrence, current));
  if (found) return noted(state, occurrence, withRun(occurrence, found));

  const runId = current?.runIds.at(-1);
  const run = runId === undefined ? null : await state.runs.read(runId);
  const lastRun = runId === undefined ? null : await lastRunOf(state, run);
  const key = stepKey(occurrence);
  const move = nextMove(task, all, occurrence, lastRun, state.retried.has(key));
  return make(state, move, { occurrence, task, all, run, key });
}

const stepKey = (occurrence: Occurrence): string => `${occurrence.id}:${currentIndex(occurrence)}`;

/** A run that belongs to the step and was started just before the application ended. */
async function laterRun({ runs, orchestrator }: SchedulerState, occurrence: Occurrence, current: Step) {
  if (current.state === 'pending') return current.gate ? undefined : runs.unlisted(occurrence, current);
  if (current.state !== 'question') return undefined;
  // Only an answer gets a turn in a conversation that asks. Whoever gave it may not have come to say so.
  const asking = await runs.read(current.runIds.at(-1) ?? '');
  const newest = asking && (await orchestrator.store.readRuns(asking.threadId)).at(-1);
  return newest && newest.id !== asking.id && newest.status !== 'running' ? newest.id : undefined;
}

async function lastRunOf({ orchestrator: { store } }: SchedulerState, run: AgentRun | null): Promise<LastRun> {
  // Its conversation was deleted while it went, which is the person's way to be rid of it.
  if (!run) return { status: 'cancelled', transient: false, asksPerson: false };
  const over = run.status !== 'running';
  return {
    status: run.status,
    transient: TRANSIENT.has(run.errorKind ?? ''),
    asksPerson: over && (await store.fromTranscript(run.threadId, actionsIn)).questions.length > 0,
  };
}

interface Situation {
  readonly occurrence: Occurrence;
  readonly task: Task;
  readonly all: readonly Task[];
  /** The step's last. */
  readonly run: AgentRun | null;
  readonly key: string;
}

async function make(state: SchedulerState, move: Move, situation: Situation): Promise<boolean> {
  const { occurrence, task, run, key } = situation;
  switch (move.kind) {
    case 'wait':
      return false;
    case 'complete':
      // The page goes first: an occurrence that is over is looked at no more.
      if (!isRecurringTask(task)) await stampTask(state, task, 'done');
      await end(state, occurrence, 'done');
      return false;
    case 'step-done':
      state.retried.delete(key);
      return noted(state, occurrence, withStep(occurrence, { state: 'done' }));
    case 'park':
      return noted(state, occurrence, withStep(occurrence, { state: move.state }, 'waiting'));
    case 'retry':
      state.retried.add(key);
      rest(state, occurrence.id, key);
      return noted(state, occurrence, withStep(occurrence, { state: 'pending' }));
    case 'fail': {
      const { subtaskId } = currentStep(occurrence)!;
      const gone = subtaskId !== undefined && !situation.all.some(({ id }) => id === subtaskId);
      const note = run?.errorMessage ?? (gone ? `its subtask ${subtaskId} no longer exists` : undefined);
      await end(state, occurrence, move.cancelled ? 'cancelled' : 'failed', note);
      return false;
    }
    case 'start-run':
      return startRun(state, move.subtask, situation);
  }
}

/** Counted by time that passes, since the clock may be set back meanwhile. */
function rest(state: SchedulerState, id: string, key: string): void {
  state.resting.add(key);
  state.clock.later(RETRY_MS, () => {
    state.resting.delete(key);
    advanceInBackground(state, id);
  });
}

async function startRun(state: SchedulerState, subtask: Task | null, situation: Situation): Promise<boolean> {
  const { occurrence, task, run, key } = situation;
  const { id } = occurrence;
  if (state.resting.has(key) || (await pausedProjects(state)).has(task.projectId ?? '')) return false;
  const afresh = state.startingAfresh.delete(id);
  const before = { threadId: run?.threadId, afresh };
  const started = await startStepRun(state, { occurrence, task, subtask, all: situation.all, before }).catch(
    (error: unknown) => ({
      failure: error instanceof Error && error.message ? error.message : 'the step could not start',
    }),
  );
  if ('failure' in started) {
    await end(state, occurrence, 'failed', started.failure);
    return false;
  }
  started.finished.then(
    () => advanceInBackground(state, id),
    () => advanceInBackground(state, id),
  );
  return noted(state, occurrence, withRun(occurrence, started.runId));
}

/** Whether or not somebody else changed it first, the next look tells how it goes on. */
async function noted(state: SchedulerState, before: Occurrence, after: Occurrence): Promise<true> {
  await change(state, before, after);
  return true;
}
