import { AsyncLocalStorage } from 'node:async_hooks';
import {
  type Actor,
  type AgentRun,
  type EngineEvent,
  type FiredEvent,
  isAgentPath,
  isTeamPath,
  isUserPath,
  type Occurrence,
  type Persona,
  type RoutineStatus,
  type Task,
  type TaskStatus,
} from '@corvelane/protocol';
import { inBackground, Repeated } from '../background.ts';
import { SETTLE_MS, type EventMatcher } from '../event-matcher.ts';
import { routineKey } from '../job-times.ts';
import type { Trigger } from '../occurrences/steps.ts';
import { type ProjectRunRequest, startProjectRun } from '../project-run.ts';
import type { Subject } from '../switches/held-switches.ts';
import type { Origin } from '../tasks/lineage.ts';
import type { MadeTask } from '../tasks/new-task-pages.ts';
import { type BrokenTask, touchesTasks } from '../tasks/task-list.ts';
import type { SchedulerForProjects } from './attachments.ts';
import { newState } from './new-state.ts';
import type { ScheduledProjects } from './projects.ts';
import { countingFrom } from './starting/definitions.ts';
import { type Firing, fireTask } from './starting/firing.ts';
import { runRoutineNow } from './starting/routines.ts';
import { soonestDue } from './starting/soonest-due.ts';
import { tick } from './starting/tick.ts';
import type { FollowUpDelivery, SchedulerServices, SchedulerState } from './state.ts';
import { routineStatuses, taskStatuses } from './statuses.ts';
import { raise } from './steps/endings.ts';
import * as verdicts from './steps/verdicts.ts';
import { tidy } from './tidying.ts';

/** Drives the work that nobody watches: by the clock, by events, and step by step. */
export class LocalScheduler implements SchedulerForProjects {
  readonly #state: SchedulerState;
  readonly #ticks = new Repeated(() => tick(this.#state));
  #stops: (() => void)[] = [];
  #stopBeat: (() => void) | null = null;
  #stopAlarm: (() => void) | null = null;

  constructor(services: SchedulerServices) {
    this.#state = newState(services);
  }

  /** Begins to watch, and answers when it has looked around for the first time. */
  async start(): Promise<void> {
    const state = this.#state;
    if (!state.stopped) return;
    state.stopped = false;
    this.#stops = [
      // What it begins then is work of its own, also when the event came from taking in a change of the cloud.
      state.events.on(AsyncLocalStorage.bind((event: EngineEvent) => this.#hear(event))),
      state.switches.onChange(() => {
        state.tasks.switchesChanged();
        this.#definitionsChanged();
      }),
      state.orchestrator.onEnded(({ threadId, id }) => {
        state.reports.sweep();
        // It may have taken an answer to a task that waits for it.
        inBackground(verdicts.answered(state, threadId, id), 'a task was not told of its answer');
      }),
    ];
    await tidy(state).catch((error: unknown) => console.error('old records of tasks could not be cleared away', error));
    if (!state.stopped) await this.#beat();
  }

  /** What is under way runs to its end. */
  stop(): void {
    const state = this.#state;
    state.stopped = true;
    for (const stop of this.#stops) stop();
    this.#stops = [];
    this.#stopBeat?.();
    this.#stopAlarm?.();
    state.matcher.unregisterAll();
    state.subscribed = new Set();
    state.held.clear();
  }

  tick = (): Promise<void> => this.#ticks.ask();

  async #beat(): Promise<void> {
    this.#stopBeat = this.#state.clock.later(SETTLE_MS, () => inBackground(this.#beat(), 'a look at the clock failed'));
    await this.tick();
    this.#setAlarm();
  }

  /** Work begins at its minute, and not at the next beat after it. */
  #setAlarm(): void {
    const state = this.#state;
    this.#stopAlarm?.();
    const wait = state.stopped ? Infinity : soonestDue(state) - state.clock.now();
    const alarm = (): void => inBackground(this.tick(), 'a look at the clock failed');
    this.#stopAlarm = wait < SETTLE_MS ? state.clock.later(wait, alarm) : null;
  }

  #definitionsChanged(): void {
    const followed = this.#state.definitions.ask().then(() => this.#setAlarm());
    inBackground(followed, 'what tasks and agents say by now could not be read');
  }

  #hear(event: EngineEvent): void {
    const { matcher, tagsOf, tasks, reports } = this.#state;
    if (event.type === 'workspace.event') matcher.offer(event.event, tagsOf);
    else if (event.type === 'run.updated') this.#followRun(event.run);
    // Its tasks rest from now on, or no longer.
    else if (event.type === 'project.updated') this.#definitionsChanged();
    else if (event.type === 'thread.changed') reports.touched(event.threadId);
    else if (event.type === 'page.changed' || event.type === 'tree.changed') {
      const ofTasks = touchesTasks(event);
      if (ofTasks) tasks.markStale(event.type === 'page.changed' ? event.path : undefined);
      if (ofTasks || touchesAgents(event)) this.#definitionsChanged();
    }
  }

  #followRun(run: AgentRun): void {
    const { runs, causes, reports, brought } = this.#state;
    reports.touched(run.threadId);
    if (run.status !== 'running') return causes.runEnded(run);
    runs.started(run);
    causes.runStarted(run);
    inBackground(brought.takenUp(run.threadId), 'that a conversation goes on here could not be stored');
  }

  // Tasks
  tasks = (): Promise<readonly Task[]> => this.#state.tasks.all();
  /** Pages among the tasks that are none, each with a sentence that says why. */
  brokenTasks = (): Promise<readonly BrokenTask[]> => this.#state.tasks.broken();
  taskStatuses = (): Promise<TaskStatus[]> => taskStatuses(this.#state);
  isReadOnly = async (taskId: string): Promise<boolean> => (await this.#state.tasks.find(taskId))?.readOnly === true;
  fireTask = (task: Task, trigger?: Trigger, firing?: Firing): Promise<string> =>
    fireTask(this.#state, task, trigger, firing);
  /** Begins work that an agent has just handed on. Answers the conversation in which it did. */
  async fireHandedOn({ id, path }: MadeTask, origin: Origin): Promise<string | undefined> {
    this.pagesChanged();
    const task = await this.#state.tasks.find(id);
    if (!task) throw new Error(`the new task page will not parse: ${path}`);
    return this.startedConversation(await this.fireTask(task, 'agent', { origin }));
  }
  /** Whoever wrote task pages need not wait for the news of it. */
  pagesChanged = (): void => this.#state.tasks.markStale();
  /** For a page that gets another time, or that takes the name of one that is gone. */
  forgetTimes = (path: string): Promise<void> => this.#state.jobs.forget(path);

  /** The conversation of the first step that had a run. */
  async startedConversation(occurrenceId: string): Promise<string | undefined> {
    const { occurrences, runs } = this.#state;
    for (const { runIds } of (await occurrences.read(occurrenceId))?.steps ?? []) {
      const run = await runs.read(runIds.at(-1) ?? '');
      if (run) return run.threadId;
    }
    return undefined;
  }

  /** The conversations in which an occurrence is worked on. */
  threadsOf = (occurrence: Occurrence): Promise<string[]> => this.#state.runs.threadsOf(occurrence);

  // What the person decides
  approve = (id: string, notHere: verdicts.NotHere) => verdicts.approve(this.#state, id, notHere);
  requestChanges = (id: string, note: string, notHere: verdicts.NotHere) =>
    verdicts.requestChanges(this.#state, id, note, notHere);
  stopOccurrence = (id: string, notHere: verdicts.NotHere, by: Actor) => verdicts.stop(this.#state, id, notHere, by);
  tickOff = (id: string, notHere: verdicts.NotHere, by: Actor) => verdicts.tick(this.#state, id, notHere, by);
  retry = (id: string, notHere: verdicts.NotHere) => verdicts.retry(this.#state, id, notHere);
  cancel = (id: string, notHere: verdicts.NotHere, by: Actor) => verdicts.cancel(this.#state, id, notHere, by);

  // Routines
  /** Those with a routine whose page stood at the path or below it, and may just have gone. */
  lastKnownAgents = (path: string): Persona[] =>
    (this.#state.known?.personas ?? []).filter(
      (persona) => persona.routine && (persona.path === path || persona.path.startsWith(`${path}/`)),
    );
  routineStatuses = (): Promise<RoutineStatus[]> => routineStatuses(this.#state);
  runRoutineNow = (agentId: string): Promise<string> => runRoutineNow(this.#state, agentId);

  /** This device runs from now on what another has run: what was due before was the other's to keep. */
  async tookOver({ kind, id }: Subject): Promise<void> {
    const { jobs, tasks, takenOver, clock } = this.#state;
    const now = clock.now();
    const task = kind === 'task' ? await tasks.find(id) : undefined;
    const key = kind === 'task' ? task?.path : routineKey(id);
    takenOver.set(kind === 'task' ? id : routineKey(id), now);
    if (key !== undefined && (kind === 'routine' || task?.schedule)) await jobs.countFrom(key, countingFrom(now, now));
  }

  // Projects and follow-ups
  get eventMatcher(): EventMatcher {
    return this.#state.matcher;
  }
  attachProjects = (projects: ScheduledProjects): void => void (this.#state.projects = projects);
  attachFollowUps = (followUps: FollowUpDelivery): void => void (this.#state.followUps = followUps);
  startProjectRun = (request: ProjectRunRequest) =>
    startProjectRun(this.#state.orchestrator, this.#state.causes, request);
  wake = (threadId: string): Promise<void> => this.#state.reports.wake(threadId);
  raise = (event: FiredEvent, threadId: string): void =>
    raise(this.#state, event, this.#state.causes.ofThread(threadId));
}

const touchesAgents = (event: Extract<EngineEvent, { type: 'page.changed' | 'tree.changed' }>): boolean =>
  event.type === 'page.changed'
    ? isAgentPath(event.path)
    : (event.paths?.some((path) => isTeamPath(path) || isUserPath(path)) ?? true);
