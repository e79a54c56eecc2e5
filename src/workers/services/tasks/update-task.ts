import type { Engine } from '@corvelane/core/engine/engine';
import { freePagePath, reserveTaskPage, whileNamingTasks } from '@corvelane/orchestration/tasks/new-task-pages';
import { renderTaskPage } from '@corvelane/orchestration/tasks/task-pages';
import { type Actor, type FailedPage, safeFileName, type Task } from '@corvelane/protocol';
import { orderedSubtasks } from '@corvelane/protocol/model/work/tasks';
import type { Attachments, TaskFiles } from './attachments.ts';

interface Work extends Attachments {
  readonly name: string;
  readonly agent?: string | undefined;
  readonly prompt: string;
  readonly requireReview: boolean;
}

/** A task as the person left it in the form. */
interface TaskForm extends Work, Pick<Task, 'schedule' | 'at' | 'on'> {
  readonly subtasks: readonly (Work & { readonly id?: string | undefined })[];
}

interface TaskUpdate {
  readonly engine: Engine;
  readonly files: TaskFiles;
  readonly person: Actor;
  readonly all: readonly Task[];
  readonly task: Task;
  readonly form: TaskForm;
}

/** A page that the update writes, at the place where it stands now or will stand. */
interface Part {
  readonly id: string;
  readonly path: string;
  /** Absent for a new subtask. */
  readonly before?: Task | undefined;
  readonly form: Work;
  readonly attachments: readonly string[];
}

/** Everything that can fail without harm comes first: until the first name changes, the update can be taken back. */
export const updateTask = (update: TaskUpdate): Promise<{ failedPages?: FailedPage[] }> =>
  whileNamingTasks(async () => {
    const { files, task, form, all } = update;
    const folder = task.path.slice(0, task.path.lastIndexOf('/'));
    const before = orderedSubtasks(task, all);
    const names = new Names(update, folder);
    const copied: string[] = [];
    const parts: Part[] = [];
    try {
      for (const row of form.subtasks) {
        const known = before.find(({ id }) => id === row.id);
        const place = known ?? (await names.reserve(row.name));
        const attachments = await files.take(place.id, place.path, row, copied);
        parts.push({ id: place.id, path: place.path, before: known, form: row, attachments });
      }
      const attachments = await files.take(task.id, task.path, form, copied);
      parts.push({ id: task.id, path: task.path, before: task, form, attachments });
      await write(update, names, parts);
    } catch (error) {
      if (!names.changedAnything) await files.trash(copied);
      throw error;
    }
    await clearAway(update, before, parts);
    return names.failedPages.length > 0 ? { failedPages: names.failedPages } : {};
  });

async function write({ engine, person, task, form }: TaskUpdate, names: Names, parts: readonly Part[]): Promise<void> {
  const own = parts.at(-1)!;
  const rows = parts.slice(0, -1);
  const path = await names.follow(own);
  for (const row of rows) {
    const { agent, prompt, requireReview } = row.form;
    const page = { id: row.id, agent, prompt, requireReview, parent: task.id, attachments: [...row.attachments] };
    const place = row.before ? await names.follow(row) : row.path;
    names.changedAnything = true;
    if (row.before) await engine.pageChange(place, () => renderTaskPage(page), person);
    else await engine.pageWrite(place, renderTaskPage(page), person);
  }
  const { agent, prompt, schedule, at, on, requireReview } = form;
  const timesChanged = task.at !== at || task.schedule !== schedule;
  names.changedAnything = true;
  const page = renderTaskPage({
    ...task,
    agent,
    prompt,
    schedule,
    at,
    on,
    requireReview,
    parent: undefined,
    // Whoever gives a finished task another time wants it to run again.
    ...(timesChanged && { status: undefined, statusAt: undefined }),
    attachments: [...own.attachments],
    subtasks: rows.map(({ id }) => id),
  });
  await engine.pageChange(path, () => page, person);
}

/** What the form no longer has. */
async function clearAway(
  { engine, files, person }: TaskUpdate,
  before: readonly Task[],
  parts: readonly Part[],
): Promise<void> {
  for (const subtask of before.filter(({ id }) => !parts.some((part) => part.id === id))) {
    await engine.pageDelete(subtask.path, person);
    await files.trashOwned(subtask.id, subtask.attachments);
  }
  for (const { id, before: known, attachments } of parts) {
    await files.trashOwned(
      id,
      (known?.attachments ?? []).filter((path) => !attachments.includes(path)),
    );
  }
}

/** Gives pages the names that their tasks have now, apart from those of all other tasks in the folder. */
class Names {
  readonly failedPages: FailedPage[] = [];
  changedAnything = false;
  readonly #update: TaskUpdate;
  readonly #folder: string;
  readonly #reserved: Set<string>;

  constructor(update: TaskUpdate, folder: string) {
    this.#update = update;
    this.#folder = folder;
    this.#reserved = new Set(update.all.map(({ path }) => path).filter((path) => path.startsWith(`${folder}/`)));
  }

  reserve = (name: string) => reserveTaskPage(this.#update.engine, { name }, this.#folder, this.#reserved);

  /** Answers where the page stands afterwards. */
  async follow({ path, before, form }: Part): Promise<string> {
    if (before?.name === form.name) return path;
    const { engine, person } = this.#update;
    this.#reserved.delete(path);
    const base = safeFileName(form.name);
    const to = await freePagePath(engine.files, this.#folder, base, this.#reserved, (free) => free === path);
    this.#reserved.add(to);
    if (to === path) return path;
    this.changedAnything = true;
    const { failedPages } = await engine.pageRename(path, to, person);
    this.failedPages.push(...failedPages);
    return to;
  }
}
