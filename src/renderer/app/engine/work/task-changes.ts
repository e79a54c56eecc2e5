import type { EngineClient, HoldOutcome, RegistrationSubject } from '@corvelane/protocol';
import type { Params } from '../contract.ts';
import { holdRefusalSentence } from '../refusal-sentences.ts';
import type { Toasts } from '../toasts.ts';
import { uploadsOf } from '../uploads.ts';
import type { PathNotices } from '../workspace/path-notices.ts';
import type { Registrations } from './registrations.ts';
import type { TaskLists } from './tasks.ts';

type WithFiles<Input> = Omit<Input, 'uploads'> & { uploads?: readonly File[] };
/** The same input, with files as the person picked them. */
type Picked<Input extends { subtasks?: unknown[] | undefined }> = WithFiles<Omit<Input, 'subtasks'>> & {
  subtasks?: readonly WithFiles<NonNullable<Input['subtasks']>[number]>[];
};

/** The bytes of all files, in place of the files. */
async function readFiles<Subtask extends { uploads?: readonly File[] }>(task: {
  uploads?: readonly File[];
  subtasks?: readonly Subtask[];
}) {
  const [uploads, subtasks] = await Promise.all([
    uploadsOf(task.uploads),
    Promise.all((task.subtasks ?? []).map(async (one) => ({ ...one, uploads: await uploadsOf(one.uploads) }))),
  ]);
  return { uploads, subtasks };
}

interface Lists extends TaskLists, Pick<Registrations, 'refreshRegistrations' | 'forgetRegistrations'> {
  refreshTree: () => Promise<void>;
  refreshTrash: () => Promise<void>;
  refreshPersonas: () => Promise<void>;
  refreshProjects: () => Promise<void>;
}

export function taskChanges(client: EngineClient, lists: Lists, { reportLinksLeftBehind }: PathNotices, toast: Toasts) {
  const { refreshTasks, refreshRoutines, refreshTemplates, refreshTree } = lists;
  const then = async (change: Promise<unknown>): Promise<void> => {
    await change;
    await refreshTasks();
  };
  /** Another device may have had the last word. */
  const toldOf = ({ refused }: HoldOutcome): void => {
    if (refused) toast.error(holdRefusalSentence(refused));
  };
  const refreshOf = { task: refreshTasks, routine: lists.refreshPersonas, project: lists.refreshProjects };
  const refreshMarked = async ({ kind }: RegistrationSubject): Promise<void> => {
    await Promise.all([lists.refreshRegistrations(), refreshOf[kind]()]);
  };

  return {
    createTask: async (input: Picked<Params<'task.create'>>): Promise<string> => {
      const { id } = await client['task.create']({ ...input, ...(await readFiles(input)) });
      await refreshTasks();
      if (input.template) await refreshTemplates();
      await refreshTree();
      return id;
    },
    updateTask: async (input: Picked<Params<'task.update'>>): Promise<void> => {
      const { failedPages } = await client['task.update']({ ...input, ...(await readFiles(input)) });
      reportLinksLeftBehind(failedPages);
      await refreshTasks();
      await refreshTemplates();
      await refreshTree();
    },
    deleteTask: async (id: string): Promise<void> => {
      await client['task.delete']({ id });
      await refreshTasks();
      await refreshTemplates();
      await refreshTree();
      await lists.refreshTrash();
    },
    setTaskEnabled: async (id: string, enabled: boolean): Promise<void> => {
      toldOf(await client['task.setEnabled']({ id, enabled }));
      await refreshTasks();
    },
    markDone: (id: string) => then(client['task.markDone']({ id })),
    runTaskNow: async (id: string): Promise<'device' | 'cloud'> => {
      const { ranOn } = await client['task.runNow']({ id });
      await refreshTasks();
      return ranOn;
    },
    taskVerdict: (occurrenceId: string, verdict: Params<'task.verdict'>['verdict'], note?: string) =>
      then(client['task.verdict']({ occurrenceId, verdict, note: note || undefined })),
    tickManual: (occurrenceId: string) => then(client['task.tickManual']({ occurrenceId })),
    retryOccurrence: (occurrenceId: string) => then(client['task.retry']({ occurrenceId })),
    cancelOccurrence: (occurrenceId: string) => then(client['task.cancel']({ occurrenceId })),
    saveAsTemplate: async (id: string): Promise<string> => {
      const { path } = await client['task.saveAsTemplate']({ id });
      await refreshTemplates();
      await refreshTree();
      return path;
    },

    setRoutineEnabled: async (agentId: string, enabled: boolean): Promise<void> => {
      toldOf(await client['routine.setEnabled']({ agentId, enabled }));
      await refreshRoutines();
    },
    runRoutineNow: async (agentId: string): Promise<'device' | 'cloud'> => {
      const { ranOn } = await client['routine.run']({ agentId });
      await refreshRoutines();
      return ranOn;
    },
    takeOver: async (kind: 'task' | 'routine', subjectId: string): Promise<void> => {
      toldOf(await client['hold.takeOver']({ kind, subjectId }));
      await (kind === 'task' ? refreshTasks() : refreshRoutines());
    },

    approveRegistration: async (subject: RegistrationSubject, timezone: string, fireNow = false) => {
      const { registration } = await client['registration.approve']({ ...subject, timezone, fireNow });
      await refreshMarked(subject);
      return registration;
    },
    endRegistration: async (subject: RegistrationSubject, takeBack = false): Promise<void> => {
      await client['registration.end']({ ...subject, takeBack });
      lists.forgetRegistrations(subject.subjectId);
      await refreshMarked(subject);
    },
  };
}
