/*
 * Starts the agent's run for the current step of an occurrence. `startStepRun` finds the persona,
 * gathers what earlier steps concluded, settles whether the step's last conversation goes on or
 * another begins, and hands it all to the orchestrator. Whatever throws on the way there, such as
 * an unknown agent, rejects before a run has started. The two callbacks tie the run to the
 * scheduler's state: `onStarted` marks runs that go back to an event, and `runEnded` in endings.ts
 * takes the mark away again.
 */
import { finalTextOf, packReport } from '@corvelane/agents/actions/reports';
import { textOf } from '@corvelane/agents/threads/messages/messages';
import type { StartedTurn } from '@corvelane/agents/orchestrator/orchestrator';
import { personaIsActive } from '@corvelane/agents/personas/assistant';
import { eventFraming } from '@corvelane/agents/prompt/events';
import type { Occurrence, Persona, Task } from '@corvelane/protocol';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import { finalStepPrompt, judgedBefore, stepPrompt, type StepResult } from '../../occurrences/prompts.ts';
import { isVerdictNote } from '../../occurrences/decisions.ts';
import { currentIndex, currentStep } from '../../occurrences/steps.ts';
import { carriedLineage, lineageOf, type Lineage } from '../../tasks/lineage.ts';
import type { SchedulerState } from '../state.ts';
import { runEnded } from './endings.ts';
import { previousRuns } from './previous-runs.ts';
import { automaticTitle } from './titles.ts';

interface StepToRun {
  readonly occurrence: Occurrence;
  readonly task: Task;
  /** Null: the task's own step. */
  readonly subtask: Task | null;
  /**
   * Serves to look up the names of earlier steps' subtasks for the titles of their results.
   */
  readonly all: readonly Task[];
  /** The conversation of the step's last run, if it had one, and whether the next is to begin afresh. */
  readonly before: { readonly threadId: string | undefined; readonly afresh: boolean };
}

/**
 * The id is needed only while results are packed; `packResults` leaves it out of what goes into
 * the prompt.
 */
interface PriorResult extends StepResult {
  readonly runId: string;
}

/** Answers as soon as the run has started, so that its id can be noted before it ends. */
export async function startStepRun(state: SchedulerState, work: StepToRun): Promise<StartedTurn> {
  const { orchestrator, clock, eventRuns, projects } = state;
  const { occurrence, task, subtask, before } = work;
  const personas = await orchestrator.personas();
  // A subtask is done by the agent that it names itself; the task's agent does not stand in for
  // it.
  const persona = agentOf(subtask ?? task, personas);
  const results = await priorResults(state, work);
  // Undefined means a new conversation, either because the step has had no run to go on from or
  // because a fresh start was asked for.
  const goingOn = before.afresh ? undefined : before.threadId;
  const repeats = isRecurringTask(task);
  const lineage = goingOn === undefined ? await lineageFor(state, work) : null;
  const project = (await projects?.paramsForTask(task, persona, personas)) ?? undefined;
  // The `threadId` returned here may be set although `goingOn` is not, when a long result needed a
  // place. Whether the conversation is new must therefore be told from `goingOn`.
  const { threadId, packed } = await packResults(state, results, persona, goingOn);
  // A path that both list is passed once: 'a' and 'b' with 'b' and 'c' give 'a', 'b', 'c'.
  const contextPaths = [...new Set([...task.attachments, ...(subtask?.attachments ?? [])])];
  // The person's notes are added only for a new conversation, as one that goes on has them
  // already. The run of a subtask gets the limits of the parent conversation but not the lineage
  // itself.
  return orchestrator.start({
    persona,
    personas,
    prompt: promptOf(work, packed) + (goingOn === undefined ? judgedBefore(await notesOn(state, occurrence)) : ''),
    trigger: 'task',
    title: automaticTitle(subtask ? `${task.name} · ${subtask.name}` : task.name, new Date(clock.now()), repeats),
    taskId: task.id,
    occurrenceId: occurrence.id,
    ...(subtask && { subtaskId: subtask.id }),
    ...(project && { project }),
    ...(task.sources && { sources: task.sources }),
    ...(task.readOnly && { readOnly: true }),
    ...(threadId !== undefined && { threadId }),
    ...(contextPaths.length > 0 && { contextPaths }),
    ...(repeats && !subtask && { previousRuns: previousRuns(state, { task, occurrence }) }),
    ...(!subtask && lineage),
    ...(lineage && (await orchestrator.store.limitsOf(lineage.parentThreadId))),
    // The trigger above is 'task' in any case, so this set is what lets `runEnded` know that an
    // event was behind the run.
    onStarted: (run) => {
      if (occurrence.trigger === 'event') eventRuns.add(run.id);
    },
    onEnded: (run) => runEnded(state, run),
  });
}

function agentOf({ name, agent = '' }: Task, personas: readonly Persona[]): Persona {
  const persona = personas.find(({ id }) => id === agent);
  // The caller in advancing.ts ends the occurrence as failed with this message as its note, so it
  // should make sense to a person.
  if (!persona) throw new Error(`task "${name}" names an unknown agent: ${agent}`);
  if (!personaIsActive(persona)) {
    throw new Error(`task "${name}" is assigned to ${persona.name}, which is inactive`);
  }
  return persona;
}

/** A second try in a fresh conversation has the place of the first. */
async function lineageFor(
  { orchestrator: { store } }: SchedulerState,
  { occurrence, before }: StepToRun,
): Promise<Lineage | null> {
  return (
    lineageOf(occurrence) ??
    (before.threadId === undefined ? null : carriedLineage(await store.readMeta(before.threadId)))
  );
}

/** What the person wanted changed in the results that the step has had, in whichever conversation. */
async function notesOn({ runs, orchestrator: { store } }: SchedulerState, occurrence: Occurrence): Promise<string[]> {
  // Runs whose conversation was deleted read as null and drop out. Several runs may share a
  // conversation, so threads are made unique first: runs in A, A and B mean two transcripts, and
  // no note appears twice.
  const tried = await Promise.all((currentStep(occurrence)?.runIds ?? []).map((id) => runs.read(id)));
  const threads = new Set(tried.flatMap((run) => run?.threadId ?? []));
  const messages = await Promise.all(Array.from(threads, (id) => store.readMessages(id)));
  return messages.flat().flatMap((message) => (isVerdictNote(message, occurrence.id) ? textOf(message) : []));
}

/** What the agents of earlier steps had to say in the end. */
async function priorResults(
  { runs, orchestrator: { store } }: SchedulerState,
  { occurrence, all }: StepToRun,
): Promise<PriorResult[]> {
  const results: PriorResult[] = [];
  // Only steps before the current one count: at index 2 these are steps 0 and 1. One that is not
  // done, whose run is gone or that left no text is skipped without stopping the new run.
  for (const { state, subtaskId, runIds } of occurrence.steps.slice(0, currentIndex(occurrence))) {
    const run = state === 'done' ? await runs.read(runIds.at(-1) ?? '') : null;
    const text = run ? finalTextOf(await store.readMessages(run.threadId)) : '';
    const title = all.find(({ id }) => id === subtaskId)?.name ?? 'Previous step';
    if (run && text) results.push({ title, text, runId: run.id });
  }
  return results;
}

/** Long results are set aside in the conversation that gets their beginnings, which may have to be named for it. */
async function packResults(
  { orchestrator: { store } }: SchedulerState,
  results: readonly PriorResult[],
  persona: Persona,
  goingOn: string | undefined,
): Promise<{ threadId: string | undefined; packed: StepResult[] }> {
  let threadId = goingOn;
  const packed: StepResult[] = [];
  for (const { title, text, runId } of results) {
    const kept = await packReport(text, runId, async (key, whole) => {
      // An id is made up only when the first long result has to be stored, and later ones reuse
      // it. If none is long, it stays undefined and the conversation is not named here.
      threadId ??= crypto.randomUUID();
      await store.writeResultAhead(threadId, persona.id, key, whole);
    });
    packed.push({ title, text: kept });
  }
  return { threadId, packed };
}

/**
 * With subtasks, the task's own step gets the prompt that sums up their results; a task that is
 * its only step gets its plain prompt.
 */
function promptOf({ occurrence, task, subtask }: StepToRun, results: readonly StepResult[]): string {
  const { trigger, events = [], steps } = occurrence;
  const prompt = subtask
    ? stepPrompt(task, subtask, results)
    : steps.length > 1
      ? finalStepPrompt(task, results)
      : task.prompt;
  // Only the first step is shown the events; later ones build on the results of those before them.
  const first = trigger === 'event' && events.length > 0 && currentIndex(occurrence) === 0;
  return first ? `${prompt}\n\n${eventFraming(events, 'task')}` : prompt;
}
