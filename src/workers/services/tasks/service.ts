/*
 * Builds and starts what runs work by the clock and hands it from agent to agent. The desk is
 * found first, since the stores of switches, job times, follow-ups, conversations and runs are
 * opened on it; then the scheduler is tied to them and to the work elsewhere. The resulting
 * `Tasks` is what other services and the handlers share. The scheduler begins in the background,
 * and only after runs that were cut off have been settled.
 */
import type { DispatchHandOff } from '@corvelane/agents/actions/hand-off';
import { emitRunEnded } from '@corvelane/agents/orchestrator/forward-run-event';
import { BroughtConversations } from '@corvelane/orchestration/brought/conversations';
import { type Desk, openDesk } from '@corvelane/orchestration/brought/desk';
import { wallClock } from '@corvelane/orchestration/clock';
import { FileFollowUps } from '@corvelane/orchestration/follow-ups';
import { FileJobsState } from '@corvelane/orchestration/job-times';
import { FileOccurrenceStore } from '@corvelane/orchestration/occurrences/store';
import { LocalScheduler } from '@corvelane/orchestration/scheduler/scheduler';
import type { HeldSwitches } from '@corvelane/orchestration/switches/held-switches';
import { FileSwitchedOn } from '@corvelane/orchestration/switches/switched-on';
import { handOffsTo } from '@corvelane/orchestration/tasks/hand-offs';
import { createTaskPage, type NewTask } from '@corvelane/orchestration/tasks/new-task-pages';
import { type Actor, TASKS_DIR } from '@corvelane/protocol';
import type { Ending } from '@corvelane/shared/ending';
import type { WorkspaceKnownMessage } from '@corvelane/shared/engine-messages';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Service, Workspace } from '../../workspace/workspace.ts';
import { endDeletedRoutines } from './deleted-agents.ts';
import { occurrenceHandlers } from './occurrence-handlers.ts';
import { routineHandlers } from './routine-handlers.ts';
import { shareOccurrences, type WorkElsewhere, workElsewhere } from './shared-occurrences.ts';
import { sharedSwitches } from './shared-switches.ts';
import { taskHandlers } from './task-handlers.ts';

/** Work by the clock, by events, and handed from agent to agent. */
export interface Tasks {
  readonly scheduler: LocalScheduler;
  /**
   * The stored record on the desk; tasks and routines are switched through `switches`, which is
   * built on it.
   */
  readonly switchedOn: FileSwitchedOn;
  readonly switches: HeldSwitches;
  /**
   * The runs stored on this device's desk; those of other devices and of the cloud are found
   * through `elsewhere`.
   */
  readonly occurrences: FileOccurrenceStore;
  readonly elsewhere: WorkElsewhere;
  readonly followUps: FileFollowUps;
  readonly brought: BroughtConversations;
  readonly dispatch: DispatchHandOff;
  /** A task that is written runs from then on; a template of one does not. */
  createTaskPage(draft: NewTask, by: Actor, folder?: string): Promise<{ path: string; id: string }>;
}

export const tasks: Service<Tasks> = {
  async start(workspace, ending) {
    const created = await open(workspace, ending);
    const { scheduler } = created;
    endDeletedRoutines(workspace, ending, created);
    // Registered before the beginning, so that the scheduler can be stopped even while `begin` is
    // still at work.
    ending.add('the scheduler', () => scheduler.stop());
    // Not awaited, so opening the workspace does not wait for old runs to be settled. A failure is
    // logged, and the rest of `Tasks` stays in use without scheduled work.
    begin(workspace, scheduler).catch((error: unknown) => console.error('no scheduled work runs here', error));
    return created;
  },
  // The three sets must not share a request name, as a later one would silently replace an earlier
  // one.
  handlers: (workspace) => ({
    ...taskHandlers(workspace),
    ...occurrenceHandlers(workspace),
    ...routineHandlers(workspace),
  }),
};

async function open(workspace: Workspace, ending: Ending): Promise<Tasks> {
  const { engine, orchestrator, cloudTurns, person } = workspace;
  const { events, index } = engine;
  const { path: desk, others } = await ownDesk(workspace);
  const [switchedOn, jobs, followUps, brought] = await Promise.all([
    FileSwitchedOn.open(desk),
    FileJobsState.open(desk),
    FileFollowUps.open(desk),
    // Conversations of a cloud workspace go on wherever the person is; other ones only where they are led.
    BroughtConversations.open(desk, workspace.cloud.binding() ? [] : others),
  ]);
  // The callback names `scheduler`, which is declared further down. It may be called only after
  // that declaration has run, as an earlier call would throw.
  const switches = sharedSwitches(workspace, ending, switchedOn, (subject) => scheduler.tookOver(subject));
  const occurrences = new FileOccurrenceStore(desk);
  const tagsOf = (path: string): string[] => index.tagsOfPage(path);
  const clock = wallClock;
  const elsewhere = workElsewhere(workspace, ending);
  const scheduler = new LocalScheduler({
    clock,
    events,
    tagsOf,
    orchestrator,
    occurrences,
    jobs,
    switches,
    brought,
    startedElsewhere: elsewhere.startedSince,
  });
  shareOccurrences(workspace, ending, occurrences, scheduler);
  scheduler.attachFollowUps({
    timers: followUps,
    continueElsewhere: (threadId) => cloudTurns.goOn(threadId),
  });

  const createPage: Tasks['createTaskPage'] = async (draft, by, folder = TASKS_DIR) => {
    const made = await createTaskPage(engine, by, draft, folder);
    // The id comes from the written page, so the switch can only follow it. With any other folder
    // the page is written and no switch is touched.
    if (folder === TASKS_DIR) await switches.setTask(made.id, true);
    return made;
  };
  const dispatch = handOffsTo({
    store: orchestrator.store,
    personas: () => orchestrator.personas(),
    now: () => clock.now(),
    async writeTask(draft) {
      // The application may have ended before anybody noted that it was made.
      const there = draft.id && (await scheduler.tasks()).find(({ id }) => id === draft.id);
      // A task that already has the draft's id is answered as it stands, so handing on the same
      // draft twice makes one page. A draft without an id gets a new page each time.
      return there || createPage(draft, person);
    },
    async mayMake(id) {
      // Switching on is not taken as proof that the task may run here; the state is read back, and
      // that is the answer.
      await switches.switchOn({ kind: 'task', id });
      return switches.taskOn(id);
    },
    begin: (made, origin) => scheduler.fireHandedOn(made, origin),
    async beginInCloud({ id: subjectId }, fireNow) {
      // The page may have been written a moment ago, so the scheduler is told before the approval
      // goes out.
      scheduler.pagesChanged();
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      await inCloud(() => workspace.registrations.approve({ kind: 'task', subjectId }, timeZone, fireNow));
    },
  });
  return {
    scheduler,
    switchedOn,
    switches,
    occurrences,
    elsewhere,
    followUps,
    brought,
    dispatch,
    createTaskPage: createPage,
  };
}

/** The shell hears of a new one only once nothing that came with the folder can start by itself. */
async function ownDesk({ engine, start, shell }: Workspace): Promise<Desk> {
  const desk = await openDesk(engine.root, start.remembered);
  // A desk without `made` is not a new one, and the shell is told nothing.
  if (desk.made) shell.tell({ type: 'workspace.known', desk: desk.made } satisfies WorkspaceKnownMessage);
  return desk;
}

/** Runs that the last end of the application cut off must be known as such before anybody judges their tasks. */
async function begin({ engine, threads, orchestrator }: Workspace, scheduler: LocalScheduler): Promise<void> {
  // A window may have read them before, as if they still went on.
  await threads.reconcileInterruptedRuns(orchestrator.activeIds(), (run) => emitRunEnded(engine.events, run));
  // Reached only if settling the old runs went well; if that throws, no scheduled work starts, and
  // the caller logs the error.
  await scheduler.start();
}
