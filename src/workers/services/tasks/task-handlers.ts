/*
 * Answers the calls by which windows list, write, switch, start and delete tasks. Task pages are
 * the source: handlers look a task up by id through the scheduler, write pages through the engine,
 * and then call pagesChanged so that the scheduler reads them anew. Only after that do they touch
 * the remembered times and the switches, which are kept apart from the pages. A task with a cloud
 * registration is switched and fired through the registrations, any other through this device's
 * switches and scheduler.
 */
import { whileNamingTasks } from '@corvelane/orchestration/tasks/new-task-pages';
import { fireRefusal, isTemplate, parseTask } from '@corvelane/orchestration/tasks/task-pages';
import { type EngineHandlers, RpcError, type Task, TASKS_DIR, TEMPLATES_DIR } from '@corvelane/protocol';
import { TASK_NOT_FOUND } from '@corvelane/protocol/ipc/refusal-codes';
import { ONE_WHEN, orderedSubtasks, orphanSubtasks } from '@corvelane/protocol/model/work/tasks';
import { inCloud } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';
import { taskFiles } from './attachments.ts';
import { changesTimes, updateTask } from './update-task.ts';
import { type NewNode, writeTaskTree } from './write-task-tree.ts';

/**
 * Neither is fine, for a task that is started by hand or by something else; only both together are
 * refused.
 */
const mustHaveOneWhen = ({ schedule, at }: Pick<Task, 'schedule' | 'at'>): void => {
  if (schedule !== undefined && at !== undefined) throw new Error(ONE_WHEN);
};

/** Tasks as windows write, switch and start them. */
export function taskHandlers({ engine, person, tasks, registrations }: Workspace) {
  const { scheduler, switches } = tasks;
  const files = taskFiles(engine, person);
  // Reads the list at each call, so the task is as its page has it now and not as the window last
  // saw it.
  const taskById = async (id: string): Promise<Task> => {
    const task = (await scheduler.tasks()).find((one) => one.id === id);
    if (!task) throw new RpcError(`task not found: ${id}`, TASK_NOT_FOUND);
    return task;
  };
  const chainOf = async (task: Task): Promise<Task[]> => orderedSubtasks(task, await scheduler.tasks());

  return {
    'task.list': async () => ({
      tasks: await scheduler.taskStatuses(),
      orphans: orphanSubtasks(await scheduler.tasks()),
      broken: [...(await scheduler.brokenTasks())],
    }),
    'task.listTemplates': async () => ({
      templates: (await scheduler.tasks()).filter((task) => isTemplate(task) && !task.parent),
    }),
    'task.get': async ({ id }) => {
      const task = await taskById(id);
      return { task, subtasks: await chainOf(task) };
    },
    'task.create': async ({ template, fireNow, actor: writer = person, subtasks, ...form }) => {
      // Comes before anything is written, so that a refused form leaves no page behind.
      mustHaveOneWhen(form);
      const folder = template ? TEMPLATES_DIR : TASKS_DIR;
      const { schedule, at, on } = form;
      // nodeOf drops the times, so they are added for the task alone below and the subtasks are
      // written without any.
      const parent = nodeOf(form);
      const made = await writeTaskTree(
        { engine, files, writer },
        folder,
        { ...parent, draft: { ...parent.draft, schedule, at, on } },
        subtasks.map(nodeOf),
      );
      scheduler.pagesChanged();
      // A template ends here: it is neither switched on nor fired.
      if (template) return made;
      // The times of a page that had this name before are not this one's.
      await scheduler.forgetTimes(made.path);
      // Before the page is parsed below, since parseTask reads the switches too.
      await switches.setTask(made.id, true);
      if (!fireNow) return made;
      // Fires what the page says after writing, not what the form said.
      const task = parseTask(made.path, (await engine.pageRead(made.path)).markdown, switches);
      if (!task) throw new Error(`the new task page will not parse: ${made.path}`);
      return { ...made, runId: await scheduler.fireTask(task) };
    },
    'task.update': async ({ id, ...form }) => {
      mustHaveOneWhen(form);
      // Covers the whole update, because updateTask needs the names of task pages to hold still
      // while it picks its own.
      const { updated, beginsAnew } = await whileNamingTasks(async () => {
        const task = await taskById(id);
        // A form without its starting point is compared with the page as it stands now.
        const began = form.began ?? task;
        // Before the page says so: an old time must not stand in the way of the new one, whatever happens in between.
        if (began.at !== form.at) await scheduler.forgetTimes(task.path);
        // The list is read here and not earlier, so that it belongs to the time in which names are
        // held.
        const updated = await updateTask({ engine, files, person, all: await scheduler.tasks(), task, form });
        scheduler.pagesChanged();
        // A step that no task listed is a task from now on, as if it had just been written.
        return { updated, beginsAnew: task.parent || (task.status && changesTimes(began, form)) };
      });
      // A finished task moved from Monday to Tuesday is switched on again. A task without a status
      // that the person had switched off stays off, even with a new time.
      if (beginsAnew && !switches.taskOn(id)) await switches.setTask(id, true);
      return updated;
    },
    'task.delete': async ({ id }) => {
      const task = await taskById(id);
      // The chain is read before anything is deleted, and the task comes last: if a step fails to
      // go, the task page is still there and the deletion can be asked again.
      const parts = [...(await chainOf(task)), task];
      for (const { id: partId, path, attachments } of parts) {
        await engine.pageDelete(path, person);
        await files.trashOwned(partId, attachments);
      }
      scheduler.pagesChanged();
      await scheduler.forgetTimes(task.path);
      // Subtasks are switched off as well, so that no id of a deleted page stays among the
      // switches.
      for (const part of parts) await switches.setTask(part.id, false);
      if (task.cloud) await registrations.letGo({ kind: 'task', subjectId: id });
      return {};
    },
    'task.setEnabled': async ({ id, enabled }) => {
      // The cloud decides when such a task runs, so this device's switches are left alone.
      if ((await taskById(id)).cloud) {
        await inCloud(() => registrations.switch({ kind: 'task', subjectId: id }, enabled));
        return {};
      }
      const subject = { kind: 'task', id } as const;
      return enabled ? switches.switchOn(subject) : switches.switchOff(subject);
    },
    'task.markDone': async ({ id }) => {
      const task = await taskById(id);
      // Checked before the page is touched, so a refusal changes nothing.
      const refusal = await markDoneRefusal(task, tasks.occurrences);
      if (refusal) throw new Error(refusal);
      const patch = { status: 'done', statusAt: new Date().toISOString() };
      await engine.pagePatchFrontmatter(task.path, patch, person);
      scheduler.pagesChanged();
      engine.events.emit({ type: 'tree.changed', paths: [task.path] });
      return {};
    },
    'task.runNow': async ({ id }) => {
      const task = await taskById(id);
      // Covers the cloud as well, so a step of another task is refused wherever it would run.
      const refusal = fireRefusal(task);
      if (refusal) throw new Error(refusal);
      if (task.cloud) {
        await inCloud(() => registrations.fire({ kind: 'task', subjectId: id }));
        // No occurrence id here, unlike on the device: the run is the cloud's.
        return { ranOn: 'cloud' as const };
      }
      return { ranOn: 'device' as const, occurrenceId: await scheduler.fireTask(task) };
    },
    'task.saveAsTemplate': async ({ id }) => {
      const task = await taskById(id);
      // The single moment in "at" is left behind, since it belongs to this task; a repeating
      // schedule carries over.
      const { schedule, on } = task;
      const own = copyOf(task);
      const { path } = await writeTaskTree(
        { engine, files, writer: person },
        TEMPLATES_DIR,
        { ...own, draft: { ...own.draft, schedule, on } },
        (await chainOf(task)).map(copyOf),
      );
      scheduler.pagesChanged();
      return { path };
    },
  } satisfies Partial<EngineHandlers>;
}

/**
 * A node laid flat, with the draft's fields beside the files, which is how forms and pages have
 * them.
 */
type Work = NewNode['draft'] & Omit<NewNode, 'draft'>;

const nodeOf = ({ name, agent, prompt, requireReview, attachments, attachmentSources, uploads }: Work): NewNode => ({
  draft: { name, agent, prompt, requireReview },
  attachments,
  attachmentSources,
  uploads,
});

/** A template has copies of the files, since the task's own go with the task. */
const copyOf = ({ name, agent, prompt, requireReview, attachments }: Task): NewNode =>
  nodeOf({ name, agent, prompt, requireReview, attachments: [], attachmentSources: attachments, uploads: [] });

/**
 * Answers with the sentence to refuse with, or null if the task may be marked done. What the page
 * can tell is checked first, and the occurrences are read only when that gives no reason.
 */
async function markDoneRefusal(task: Task, occurrences: Workspace['tasks']['occurrences']): Promise<string | null> {
  if (task.agent) return 'a task with an agent runs; it is not marked done directly';
  if (task.subtasks.length > 0) return 'a task with subtasks runs its chain; it is not marked done directly';
  if (task.schedule || task.at) return 'a scheduled task fires into an occurrence; it is not marked done directly';
  // A failed occurrence counts as open too, so a task with one failed and three done occurrences
  // is refused, while one with three done is not.
  const open = new Set(['running', 'waiting', 'failed']);
  const isOpen = (await occurrences.list({ taskId: task.id })).some(({ status }) => open.has(status));
  return isOpen ? 'this task has a live occurrence; resolve it there instead' : null;
}
