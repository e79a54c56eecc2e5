// What the person decides about an occurrence, and what goes on after it.
import { withThreadLock } from '@corvelane/agents/threads/lock';
import {
  type Actor,
  type Occurrence,
  OCCURRENCE_NOT_IN_REVIEW,
  OCCURRENCE_RUN_NOT_FOUND,
  RpcError,
} from '@corvelane/protocol';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import {
  applyAnswerRun,
  applyCancel,
  applyChangesRun,
  applyManualTick,
  applyRetry,
  applyVerdictAt,
  mustBeInReview,
  noRunToContinue,
  verdictNoteMessage,
} from '../../occurrences/decisions.ts';
import { askingRunOf, currentRunOf } from '../../occurrences/steps.ts';
import { nowOf, type SchedulerState } from '../state.ts';
import { advance, advanceInBackground } from './advancing.ts';
import { occurrenceEnded, stampTask } from './endings.ts';

/** Fails with the sentence for an occurrence that this device does not have. */
export type NotHere = (id: string) => never;

async function decide(
  state: SchedulerState,
  id: string,
  notHere: NotHere,
  change: (occurrence: Occurrence) => Occurrence,
): Promise<Occurrence> {
  const decided = await state.occurrences.update(id, (occurrence) => {
    if (state.changing.has(id)) throw beingChanged();
    return change(occurrence);
  });
  if (!decided) return notHere(id);
  state.events.emit({ type: 'occurrence.updated', occurrenceId: id });
  return decided;
}

/** What was judged is being done over, so that there is nothing to judge. */
const beingChanged = (): RpcError =>
  new RpcError('this occurrence is not waiting for a review', OCCURRENCE_NOT_IN_REVIEW);

export async function approve(state: SchedulerState, id: string, notHere: NotHere): Promise<void> {
  await decide(state, id, notHere, (occurrence) => applyVerdictAt(occurrence, 'approve', nowOf(state)));
  await advance(state, id);
}

export async function stop(state: SchedulerState, id: string, notHere: NotHere, by: Actor): Promise<void> {
  await over(state, await decide(state, id, notHere, (one) => applyVerdictAt(one, 'stop', nowOf(state))), by);
}

export async function cancel(state: SchedulerState, id: string, notHere: NotHere, by: Actor): Promise<void> {
  await over(state, await decide(state, id, notHere, (one) => applyCancel(one, nowOf(state))), by);
}

async function over(state: SchedulerState, occurrence: Occurrence, by: Actor): Promise<void> {
  occurrenceEnded(state, occurrence);
  const task = await state.tasks.find(occurrence.taskId);
  if (task && !isRecurringTask(task)) await stampTask(state, task, 'cancelled', by);
}

export async function tick(state: SchedulerState, id: string, notHere: NotHere, by: Actor): Promise<void> {
  await decide(state, id, notHere, (occurrence) => applyManualTick(occurrence, by));
  await advance(state, id);
}

export async function retry(state: SchedulerState, id: string, notHere: NotHere): Promise<void> {
  await decide(state, id, notHere, (occurrence) => {
    const again = applyRetry(occurrence);
    state.startingAfresh.add(id);
    return again;
  });
  await advance(state, id);
}

/** Has the step's agent do it over. Until its new run is noted nobody else judges or moves the occurrence. */
export async function requestChanges(state: SchedulerState, id: string, note: string, notHere: NotHere): Promise<void> {
  const { changing, occurrences, orchestrator, runs } = state;
  const occurrence = await occurrences.read(id);
  if (!occurrence) return notHere(id);
  mustBeInReview(occurrence);
  if (changing.has(id)) throw beingChanged();
  changing.add(id);
  try {
    const runId = currentRunOf(occurrence);
    if (runId === undefined) throw noRunToContinue();
    const run = await runs.read(runId);
    if (!run) throw new RpcError(`run not found: ${runId}`, OCCURRENCE_RUN_NOT_FOUND);
    const { threadId } = run;
    // A run of it that is going would write its transcript over the note.
    await orchestrator.whenThreadFree(threadId);
    const message = verdictNoteMessage(id, note, nowOf(state));
    await withThreadLock(threadId, () => orchestrator.store.appendMessage(threadId, message));
    const { runId: next, finished } = await orchestrator.continueThread(threadId);
    const goOn = (): void => advanceInBackground(state, id);
    finished.then(goOn, goOn);
    await occurrences.update(id, (now) => applyChangesRun(now, next));
    state.events.emit({ type: 'occurrence.updated', occurrenceId: id });
  } finally {
    changing.delete(id);
  }
  // The run may have been over before it was noted.
  advanceInBackground(state, id);
}

/** The run that took an answer along belongs to the step that asked. */
export async function answered(state: SchedulerState, threadId: string, runId: string): Promise<void> {
  for (const occurrence of await state.occurrences.live()) {
    const asking = askingRunOf(occurrence);
    if (asking === undefined || (await state.runs.read(asking))?.threadId !== threadId) continue;
    const joined = await state.occurrences.update(occurrence.id, (now) =>
      askingRunOf(now) === undefined || now.steps.some(({ runIds }) => runIds.includes(runId))
        ? null
        : applyAnswerRun(now, runId),
    );
    if (joined) state.events.emit({ type: 'occurrence.updated', occurrenceId: occurrence.id });
    return advance(state, occurrence.id);
  }
}
