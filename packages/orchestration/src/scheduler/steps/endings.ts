/*
 * Brings occurrences to their end and lets others know. `end` builds the final record and hands it
 * to `change`, which writes only if nobody else has changed the occurrence since it was read; if
 * that succeeds, `occurrenceEnded` gives back the hold that `holdFor` took and has 'task.finished'
 * raised in the background. `runEnded` reports failed runs through the same `raise`. `stampTask`
 * stands apart: it writes a status to the task's page and leaves the occurrence alone.
 */
import {
  type Actor,
  type AgentRun,
  type FiredEvent,
  type Occurrence,
  type OccurrenceStatus,
  SCHEDULER_ACTOR,
  type Task,
} from '@corvelane/protocol';
import { inBackground } from '../../background.ts';
import type { Chain } from '../../causes.ts';
import { withStep } from '../../occurrences/steps.ts';
import { nowOf, type SchedulerState, taskKey } from '../state.ts';

/** A live occurrence keeps further events from its task until it ends. */
export function holdFor({ subscribed, matcher, held }: SchedulerState, { id, taskId }: Occurrence): void {
  const key = taskKey(taskId);
  // This is called at each look at a live occurrence, so the matcher must hear of it only the
  // first time. A task without a subscription takes no hold, and `occurrenceEnded` then finds no
  // key to give back.
  if (held.has(id) || !subscribed.has(key)) return;
  matcher.runStarted(key);
  held.set(id, key);
}

/** Writes what became of an occurrence, unless somebody changed it since it was read; then it is to be read again. */
export async function change(state: SchedulerState, before: Occurrence, after: Occurrence): Promise<boolean> {
  // The comparison is by identity, so `before` has to be the very object that the store gave out;
  // a copy with equal fields would be turned down.
  const written = await state.occurrences.update(before.id, (now) => (now === before ? after : null));
  if (written) state.events.emit({ type: 'occurrence.updated', occurrenceId: before.id });
  return written !== null;
}

/** Whatever step was still to be done has failed with it. */
export async function end(
  state: SchedulerState,
  occurrence: Occurrence,
  status: OccurrenceStatus,
  note?: string,
): Promise<void> {
  const stopped = withStep(occurrence, { state: 'failed' }, status);
  const ended = { ...stopped, endedAt: nowOf(state), ...(note !== undefined && { note }) };
  // If somebody else's change came first, nothing is released or raised here, since the occurrence
  // may well be going on.
  if (await change(state, occurrence, ended)) occurrenceEnded(state, ended);
}

/** Lets those go on who waited for it. */
export function occurrenceEnded(state: SchedulerState, occurrence: Occurrence): void {
  const { held, matcher, causes, runs, reports } = state;
  const { id } = occurrence;
  // The key comes from `held` and is removed at once, so that a second call for the same
  // occurrence cannot tell the matcher twice.
  const key = held.get(id);
  held.delete(id);
  if (key !== undefined) matcher.runEnded(key);
  // The chain is fetched before the causes hear that the occurrence is over, because the event
  // raised below still has to carry it.
  const chain = causes.ofOccurrence(id);
  causes.occurrenceEnded(id);
  state.startingAfresh.delete(id);
  inBackground(raiseTaskFinished(state, occurrence, chain), 'nobody was told of a finished task');
  // The runs that name the occurrence are forgotten only once the report has settled, whether or
  // not it succeeded.
  inBackground(
    reports.occurrenceEnded(occurrence).finally(() => runs.occurrenceEnded(id)),
    'what came of a task could not be reported',
  );
}

async function raiseTaskFinished(state: SchedulerState, occurrence: Occurrence, chain: Chain): Promise<void> {
  const task = await state.tasks.find(occurrence.taskId);
  if (!task) return;
  raise(
    state,
    {
      event: 'task.finished',
      at: occurrence.endedAt ?? nowOf(state),
      path: task.path,
      ...(task.agent && { actor: { kind: 'agent', id: task.agent } }),
      ...(occurrence.trigger === 'event' && { fromEventRun: true }),
      detail: `The task '${task.name}' finished with status ${occurrence.status}.`,
    },
    chain,
  );
}

export function raise({ events, causes }: SchedulerState, event: FiredEvent, chain: Chain): void {
  events.emit({ type: 'workspace.event', event: causes.noteEvent(event, chain) });
}

/** For runs of tasks and routines, whose failure others may listen to. */
export function runEnded(state: SchedulerState, run: AgentRun): void {
  const { eventRuns, causes } = state;
  // `delete` answers whether the run was marked and clears the mark in one go. It has to come
  // before the check of the status, or the ids of runs that went well would pile up. The mark is
  // needed because the run of a step has the trigger 'task' even when an event began its
  // occurrence.
  const fromEvent = eventRuns.delete(run.id) || run.trigger === 'event';
  if (run.status !== 'failed') return;
  const reason = run.errorMessage ?? run.errorKind ?? 'no reason was recorded';
  raise(
    state,
    {
      event: 'run.failed',
      at: run.endedAt ?? nowOf(state),
      actor: { kind: 'agent', id: run.agentId },
      ...(fromEvent && { fromEventRun: true }),
      detail: `The run '${run.title}' failed: ${reason}.`,
    },
    causes.ofRun(run.id),
  );
}

/** Notes the outcome of a task that does not repeat in its page. */
export async function stampTask(
  state: SchedulerState,
  { path }: Pick<Task, 'path'>,
  status: 'done' | 'cancelled',
  actor: Actor = SCHEDULER_ACTOR,
): Promise<void> {
  const { client } = state.orchestrator;
  const patch = { status, statusAt: nowOf(state) };
  try {
    await client['page.patchFrontmatter']({ path, patch, actor });
  } catch (error) {
    // The error goes no further, so a page that cannot be written does not keep the caller from
    // ending the occurrence.
    console.error(`the outcome of a task could not be noted in ${path}`, error);
    return;
  }
  state.tasks.markStale(path);
  state.events.emit({ type: 'tree.changed', paths: [path] });
}
