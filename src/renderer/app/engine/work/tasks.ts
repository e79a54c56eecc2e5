import { computed, signal } from '@angular/core';
import { isAgentPath, isTeamPath, RpcError, type RefusalCode } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import type { EngineClient, HoldOutcome, Occurrence, RoutineStatus, Task, TaskStatus } from '@corvelane/protocol';
import { afterQuiet, inBackground, shownInOrder } from '../connection/reads.ts';
import type { Answer } from '../contract.ts';
import { errorSentence } from '../../failure-sentences.ts';
import { HOLD_OVERTAKEN_SENTENCE, holdRefusalSentence } from '../refusal-sentences.ts';
import type { Toasts } from '../toasts.ts';
import type { Personas } from '../agents/agents.ts';
import type { Registrations } from './registrations.ts';
import { asTheCloudHasIt, asTheWorkspaceHasIt, routineAsShown } from './shown-as-on.ts';

const devicesOf = ({ elsewhere }: Answer<'occurrence.list'>): ReadonlyMap<string, string> =>
  new Map(elsewhere.map(({ occurrenceId, deviceName }) => [occurrenceId, deviceName]));

/** Tasks and routines: as this device has them, and as the person is shown them. */
export function taskLists(
  client: EngineClient,
  { personas }: Personas,
  { knownRegistrations, refreshRegistrations }: Registrations,
  toast: Toasts,
  tellReadFailed: (error: unknown) => void,
) {
  const deviceTasks = signal<TaskStatus[]>([]);
  const orphanTasks = signal<Task[]>([]);
  const brokenTasks = signal<Answer<'task.list'>['broken']>([]);
  const occurrences = signal<Occurrence[]>([]);
  const occurrencesElsewhere = signal<ReadonlyMap<string, string>>(new Map());
  const templates = signal<Task[]>([]);
  const deviceRoutines = signal<RoutineStatus[]>([]);

  const asShown = <T extends Task>(task: T, runsWhere: TaskStatus['runsWhere']): T =>
    asTheCloudHasIt(asTheWorkspaceHasIt(task, runsWhere), knownRegistrations());
  const routines = computed(() =>
    deviceRoutines().map((routine) => {
      const agent = personas().find(({ id }) => id === routine.agentId);
      return routineAsShown(routine, agent, knownRegistrations());
    }),
  );

  const readTasks = shownInOrder(
    () => Promise.all([client['task.list']({}), client['occurrence.list']({})]),
    ([{ tasks, orphans, broken }, answer]) => {
      // All at once: a card would stop in a lane where its work never was.
      deviceTasks.set(tasks);
      orphanTasks.set(orphans);
      brokenTasks.set(broken);
      occurrences.set(answer.occurrences);
      occurrencesElsewhere.set(devicesOf(answer));
    },
  );
  const readRoutines = shownInOrder(
    () => client['routine.list']({}),
    (answer) => deviceRoutines.set(answer.routines),
  );
  const readTemplates = shownInOrder(
    () => client['task.listTemplates']({}),
    (answer) => templates.set(answer.templates),
  );
  const refreshTasks = (): Promise<void> => {
    void refreshRegistrations();
    return readTasks().catch(tellReadFailed);
  };
  const refreshRoutines = (): Promise<void> => readRoutines().catch(tellReadFailed);
  /** Another device may have had the last word. */
  const tellHold = ({ refused }: HoldOutcome): void => {
    if (refused) toast.error(holdRefusalSentence(refused));
  };
  const reread = afterQuiet('Reading the tasks', () => Promise.all([refreshTasks(), refreshRoutines()]));
  const tasksChanged = (): void => inBackground('Reading the tasks', refreshTasks());

  return {
    offers: {
      deviceTasks: deviceTasks.asReadonly(),
      tasks: computed(() => deviceTasks().map((task) => asShown(task, task.runsWhere))),
      /** Subtasks that their task no longer lists. */
      orphanTasks: orphanTasks.asReadonly(),
      /** Pages among the tasks that are none, each with a sentence that says why. */
      brokenTasks: brokenTasks.asReadonly(),
      occurrences: occurrences.asReadonly(),
      /** The device of each occurrence that another one runs. */
      occurrencesElsewhere: occurrencesElsewhere.asReadonly(),
      templates: templates.asReadonly(),
      deviceRoutines: deviceRoutines.asReadonly(),
      routines,
      routineOn: (agentId: string): boolean => routines().some((routine) => routine.agentId === agentId && routine.on),

      refreshTasks,
      refreshRoutines,
      setRoutineEnabled: async (agentId: string, enabled: boolean): Promise<void> => {
        tellHold(await client['routine.setEnabled']({ agentId, enabled }));
        await refreshRoutines();
      },
      tellHold,
      refreshTemplates: (): Promise<void> => readTemplates().catch(tellReadFailed),

      getTask: async (id: string) => {
        const { task, subtasks } = await client['task.get']({ id });
        const registrations = knownRegistrations();
        const runsWhere = deviceTasks().find((known) => known.id === id)?.runsWhere;
        return {
          task: asShown(task, runsWhere),
          subtasks: subtasks.map((subtask) => asTheCloudHasIt(subtask, registrations)),
        };
      },
      taskOccurrences: async (taskId: string) => {
        const answer = await client['occurrence.list']({ taskId });
        return { occurrences: answer.occurrences, elsewhere: devicesOf(answer) };
      },
    },
    hears: {
      'tree.changed': reread,
      // Another device or program may write on the page of a task, or of an agent with its routine.
      'page.changed': ({ path }) => {
        if (isTeamPath(path) || isAgentPath(path)) reread();
      },
      'occurrence.updated': tasksChanged,
      'occurrences.changed': tasksChanged,
      'switches.changed': () => {
        tasksChanged();
        inBackground('Reading the routines', refreshRoutines());
      },
      'hold.overtaken': () => toast.error(HOLD_OVERTAKEN_SENTENCE),
      'hold.refused': ({ message, code }) => toast.error(errorSentence(new RpcError(message, code as RefusalCode))),
    },
    later: [refreshRoutines, refreshTasks],
  } satisfies Concern<object>;
}
