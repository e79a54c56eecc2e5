import type { RegistrationSubject } from '@corvelane/protocol';
import type { Params } from '../../app/engine/contract.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';
import { uploadsOf } from '../../app/engine/uploads.ts';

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

/** What a person does to tasks, to what they left to decide, and to work in the cloud. */
export function taskChanges(engine: EngineService) {
  const { client, refreshTasks, refreshRoutines, refreshTemplates, refreshTree, tellHold } = engine;
  const then = async (change: Promise<unknown>): Promise<void> => {
    await change;
    await refreshTasks();
  };
  const refreshOf = { task: refreshTasks, routine: engine.refreshPersonas, project: engine.refreshProjects };
  const refreshMarked = async ({ kind }: RegistrationSubject): Promise<void> => {
    await Promise.all([engine.refreshRegistrations(), refreshOf[kind]()]);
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
      engine.reportLinksLeftBehind(failedPages);
      await refreshTasks();
      await refreshTemplates();
      await refreshTree();
    },
    deleteTask: async (id: string): Promise<void> => {
      await client['task.delete']({ id });
      await refreshTasks();
      await refreshTemplates();
      await refreshTree();
      await engine.refreshTrash();
    },
    setTaskEnabled: async (id: string, enabled: boolean): Promise<void> => {
      tellHold(await client['task.setEnabled']({ id, enabled }));
      await refreshTasks();
    },
    markDone: (id: string) => then(client['task.markDone']({ id })),
    /** Skipped when an earlier run of it is not over. */
    runTaskNow: async (id: string): Promise<'device' | 'cloud' | 'skipped'> => {
      const answer = await client['task.runNow']({ id });
      await refreshTasks();
      if (answer.ranOn === 'cloud') return answer.ranOn;
      const begun = engine.occurrences().find((occurrence) => occurrence.id === answer.occurrenceId);
      return begun?.status === 'skipped' ? 'skipped' : answer.ranOn;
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

    runRoutineNow: async (agentId: string): Promise<'device' | 'cloud'> => {
      const { ranOn } = await client['routine.run']({ agentId });
      await refreshRoutines();
      return ranOn;
    },
    takeOver: async (kind: 'task' | 'routine', subjectId: string): Promise<void> => {
      tellHold(await client['hold.takeOver']({ kind, subjectId }));
      await (kind === 'task' ? refreshTasks() : refreshRoutines());
    },

    approveRegistration: async (subject: RegistrationSubject, timezone: string, fireNow = false) => {
      const { registration } = await client['registration.approve']({ ...subject, timezone, fireNow });
      await refreshMarked(subject);
      return registration;
    },
    endRegistration: async (subject: RegistrationSubject, takeBack = false): Promise<void> => {
      await client['registration.end']({ ...subject, takeBack });
      engine.forgetRegistrations(subject.subjectId);
      await refreshMarked(subject);
    },
  };
}
