/*
 * Builds a working scheduler, orchestrator and their stores over a real folder, for tests that
 * steer the time themselves. `open` makes the workplace, writes the agents and calls `begin`,
 * which wires up one shift from what the desk folder holds. Workplace, clock and desk outlive a
 * shift, so calling `stop` and then `begin` plays a restart over the same files. `pass` moves the
 * clock and lets the work settle after each timer that fires, which relies on the count of turns
 * kept around each agent run.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Orchestrator } from '@corvelane/agents/orchestrator/orchestrator';
import { standardParts } from '@corvelane/agents/runtime/standard-parts';
import { openWorkplace, type Workplace } from '@corvelane/agents/runtime/test/workplace';
import type { FollowUp, Occurrence, Task, TaskStatus } from '@corvelane/protocol';
import { BroughtConversations } from '../brought/conversations.ts';
import type { Desk } from '../brought/desk.ts';
import { FileFollowUps } from '../follow-ups.ts';
import { FileJobsState } from '../job-times.ts';
import { FileOccurrenceStore } from '../occurrences/store.ts';
import { Projects } from '../projects/projects.ts';
import { LocalScheduler } from '../scheduler/scheduler.ts';
import type { SchedulerServices } from '../scheduler/state.ts';
import { ownSwitches } from '../switches/held-switches.ts';
import { FileSwitchedOn } from '../switches/switched-on.ts';
import { handOffsTo } from '../tasks/hand-offs.ts';
import { createTaskPage } from '../tasks/new-task-pages.ts';
import { renderTaskPage } from '../tasks/task-pages.ts';
import { quiet } from './quiet.ts';
import { SetClock } from './set-clock.ts';

export const MINUTE = 60_000;

/** One life of the process that runs scheduled work. */
export interface Shift {
  readonly projects: Projects;
  readonly scheduler: LocalScheduler;
  readonly orchestrator: Orchestrator;
  readonly occurrences: FileOccurrenceStore;
  readonly jobs: FileJobsState;
  readonly switchedOn: FileSwitchedOn;
  readonly followUps: FileFollowUps;
}

/** What the scheduler knows of other places. Alone it knows of none. */
type Sharing = (
  file: FileSwitchedOn,
  tookOver: LocalScheduler['tookOver'],
) => Pick<SchedulerServices, 'switches' | 'startedElsewhere'>;

/** A real folder with agents and a scripted model, in which time passes when a test says so. */
export class Office {
  readonly place: Workplace;
  readonly clock: SetClock;
  /**
   * Set by `begin` and replaced at each new one. Read it afresh after a restart, because an older
   * shift still points to stopped parts.
   */
  shift!: Shift;
  /** Where this device keeps its own state of the work. */
  desk: Desk;
  /**
   * Turns now running, the hanging ones included; `idle` subtracts those.
   */
  #turns = 0;
  /** The tasks whose next turn fails for a moment. */
  readonly hiccups = new Set<string>();
  /** Turns that are meant to have no end. Nobody waits for them. */
  hanging = 0;

  readonly #sharing: Sharing;

  private constructor(place: Workplace, clock: SetClock, sharing: Sharing) {
    this.place = place;
    this.desk = { path: join(place.root, '.corvelane'), others: [] };
    this.clock = clock;
    this.#sharing = sharing;
  }

  static async open({
    at = '2026-03-02T08:00:00Z',
    agents = ['scout', 'boss'],
    clock = new SetClock(at),
    sharing = (file: FileSwitchedOn): ReturnType<Sharing> => ({ switches: ownSwitches(file) }),
  }: { at?: string; agents?: string[]; clock?: SetClock; sharing?: Sharing } = {}): Promise<Office> {
    const place = await openWorkplace({ parts: { workspaceTools: standardParts.workspaceTools } });
    const office = new Office(place, clock, sharing);
    // The agents' pages are written before the first shift begins, so that they are there when it
    // starts.
    for (const name of agents) office.agent(name);
    await office.begin();
    return office;
  }

  write(path: string, text: string): void {
    const file = join(this.place.root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }

  agent(name: string, frontmatter = ''): void {
    const collaborators = 'collaborators: [agt_scout, agt_boss]';
    const settings = `id: agt_${name}\nmodel: openai:scripted\ntrusted: true\n${collaborators}\n${frontmatter}`;
    this.write(`Team/Agents/${name}.md`, `---\n${settings}---\n\nYou are ${name}.\n`);
    this.place?.engine.events.emit({ type: 'page.changed', path: `team:Agents/${name}.md`, origin: 'external' });
  }

  /** A task page as somebody writes it, switched on. */
  async task(name: string, task: Partial<Task> = {}): Promise<string> {
    // Without an id of its own the task gets one from its name: "Water the trees" becomes
    // `tsk_waterthetrees`. Names that differ only in capitals, spaces or signs share an id.
    const id = task.id ?? `tsk_${name.toLowerCase().replaceAll(/[^a-z0-9]/g, '')}`;
    // The id comes last, so that it wins over an undefined one in `task`; agent and prompt are
    // only defaults, which `task` may replace, even with undefined.
    const page = renderTaskPage({ agent: 'agt_scout', prompt: `Do ${name}.`, ...task, id });
    await this.place.engine.pageWrite(`team:Tasks/${name}.md`, page, this.place.engine.userActor);
    // A subtask runs as a step of its parent and needs no switch.
    if (!task.parent) await this.shift.switchedOn.setTask(id, true);
    await this.idle();
    return id;
  }

  async begin(): Promise<void> {
    const { place, clock } = this;
    const { path: desk, others } = this.desk;
    const { engine, client, store } = place;
    const switchedOn = await FileSwitchedOn.open(desk);
    const occurrences = new FileOccurrenceStore(desk);
    const jobs = await FileJobsState.open(desk);
    const followUps = await FileFollowUps.open(desk);
    const brought = await BroughtConversations.open(desk, others);
    // The callback names a scheduler that is declared further down. That works only because it is
    // called later: calling it while `#sharing` runs would throw.
    const shared = this.#sharing(switchedOn, (subject) => scheduler.tookOver(subject));
    const { switches } = shared;
    const orchestrator: Orchestrator = new Orchestrator({
      runAgent: async (turn) => {
        // Counted before anything is awaited and taken back in `finally`, so a turn that throws
        // does not keep `idle` waiting for ever.
        this.#turns += 1;
        const endless = turn.prompt.startsWith('hang');
        this.hanging += Number(endless);
        try {
          const result = await place.runAgent(turn);
          // The runtime itself tries for seconds before it gives up, which here nobody waits for.
          if (!this.hiccups.delete(turn.taskId ?? '')) return result;
          // The turn has really run, and only its outcome is rewritten, in the store as well as in
          // the result. `delete` answers true once for each entry, so the next turn of that task
          // goes through.
          const run = { ...result.run, status: 'failed', errorKind: 'transport' } as const;
          await store.writeRun(run);
          return { ...result, run };
        } finally {
          this.#turns -= 1;
          this.hanging -= Number(endless);
        }
      },
      events: engine.events,
      client,
      store,
      registry: () => place.registry,
      approveDomain: async () => [],
      skills: async () => [],
      skillsForRun: () => [],
      invokedSkillKeys: () => [],
      connectorsFor: async () => null,
      externalAgents: () => null,
      pluginSandbox: null,
      readUrlFetch: null,
      dispatch: handOffsTo({
        store,
        personas: () => orchestrator.personas(),
        now: clock.now,
        writeTask: async (draft) => {
          const made = await createTaskPage(engine, engine.userActor, draft);
          // Switched on right after its page is made, because the page itself does not say whether
          // a task runs here.
          await switches.setTask(made.id, true);
          return made;
        },
        mayMake: async () => true,
        begin: (made, origin) => scheduler.fireHandedOn(made, origin),
        beginInCloud: async () => undefined,
      }),
      followUps,
      isReadOnlyTask: (taskId) => scheduler.isReadOnly(taskId),
      approvalSecret: () => undefined,
      cloudWorkspaceId: () => null,
    });
    const tagsOf = (path: string): string[] => engine.index.tagsOfPage(path);
    // `shared` is spread last and brings the switches, and `startedElsewhere` where the test gives
    // one.
    const services = { clock, events: engine.events, tagsOf, orchestrator, occurrences, jobs, brought, ...shared };
    const scheduler: LocalScheduler = new LocalScheduler(services);
    scheduler.attachFollowUps({ timers: followUps });
    const tasks = scheduler.tasks;
    const projects = new Projects({ engine, orchestrator, scheduler, person: engine.userActor, tasks, clock });
    projects.start();
    this.shift = { projects, scheduler, orchestrator, occurrences, jobs, switchedOn, followUps };
    // Runs that the last shift left unfinished are settled before the scheduler starts, and so
    // before new work begins.
    await store.reconcileInterruptedRuns();
    await scheduler.start();
    await this.idle();
  }

  /** Until nothing moves any more, but for turns that hang. */
  idle = (): Promise<void> => quiet(() => this.#turns - this.hanging);

  /** Lets time pass; whatever falls due on the way gets done at its moment. */
  pass = (ms: number): Promise<void> => this.clock.pass(ms, this.idle);

  occurrences = (taskId?: string): Promise<Occurrence[]> => this.shift.occurrences.list({ taskId });
  status = async (id: string): Promise<TaskStatus> =>
    (await this.shift.scheduler.taskStatuses()).find((task) => task.id === id)!;
  followUp = (followUp: Partial<FollowUp>): Promise<void> =>
    this.shift.followUps.set({ id: 'fu_1', threadId: '', note: 'Look again', dueAt: '', createdAt: '', ...followUp });

  /** The process ends, or dies. */
  stop(): void {
    // Stops both without waiting for turns that are under way; whoever needs them ended cancels
    // them and awaits `idle`.
    this.shift.projects.stop();
    this.shift.scheduler.stop();
  }

  async close(): Promise<void> {
    this.stop();
    await this.place.close();
    // The real `Date` comes back last, after everything that may still ask for the time has
    // closed.
    this.clock.end();
  }
}
