import type { Engine } from '@corvelane/core/engine/engine';
import { freePagePath, reserveTaskPage } from '@corvelane/orchestration/tasks/new-task-pages';
import { parseTask, renderTaskPage, type TaskSwitches } from '@corvelane/orchestration/tasks/task-pages';
import { type Actor, type FailedPage, safeFileName, type Task } from '@corvelane/protocol';
import { orderedSubtasks } from '@corvelane/protocol/model/work/tasks';
import { typedOver } from '@corvelane/protocol/util/typed-over';
import type { Attachments, TaskFiles } from './attachments.ts';

/** What a form says of a task or a subtask. */
interface Work extends Pick<Task, 'name' | 'agent' | 'prompt' | 'requireReview' | 'attachments'> {
  readonly id?: string | undefined;
}

/** A task as a form knew it before the person changed anything. */
interface Began extends Work, Pick<Task, 'schedule' | 'at' | 'on'> {
  readonly subtasks: readonly Work[];
}

/** A task as the person left it in the form. */
interface TaskForm extends Began, Attachments {
  readonly attachments: string[];
  readonly subtasks: readonly (Work & Attachments)[];
  readonly began?: Began | undefined;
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
  readonly began?: Work | undefined;
  readonly form: Work;
  readonly attachments: string[];
}

/**
 * Call it while nobody else names task pages. Everything that can fail without harm comes first: until the first name
 * changes, the update can be taken back.
 */
export async function updateTask(update: TaskUpdate): Promise<{ failedPages?: FailedPage[] }> {
  const { files, task, form, all } = update;
  const folder = task.path.slice(0, task.path.lastIndexOf('/'));
  const steps = orderedSubtasks(task, all);
  const began = form.began ?? { ...task, subtasks: steps };
  const names = new Names(update, folder);
  const copied: string[] = [];
  const parts: Part[] = [];
  try {
    for (const row of form.subtasks) {
      const before = steps.find(({ id }) => id === row.id);
      const { id, path } = before ?? (await names.reserve(row.name));
      const attachments = await files.take(id, path, row, copied);
      const rowBegan = began.subtasks.find((one) => one.id === id) ?? before;
      parts.push({ id, path, before, began: rowBegan, form: row, attachments });
    }
    const attachments = await files.take(task.id, task.path, form, copied);
    parts.push({ id: task.id, path: task.path, before: task, began, form, attachments });
    await write(update, began, names, parts);
  } catch (error) {
    if (!names.changedAnything) await files.trash(copied);
    throw error;
  }
  await clearAway(update, began, steps, parts);
  return names.failedPages.length > 0 ? { failedPages: names.failedPages } : {};
}

/** Whether the person gave the task another time. */
export const changesTimes = (began: Pick<Task, 'at' | 'schedule'>, form: Pick<Task, 'at' | 'schedule'>): boolean =>
  began.at !== form.at || began.schedule !== form.schedule;

async function write({ engine, person, task, form }: TaskUpdate, began: Began, names: Names, parts: readonly Part[]) {
  const own = parts.at(-1)!;
  const rows = parts.slice(0, -1);
  const path = await names.follow(own);
  for (const row of rows) {
    const place = row.before ? await names.follow(row) : row.path;
    names.changedAnything = true;
    const { agent, prompt, requireReview } = row.form;
    const page = { id: row.id, agent, prompt, requireReview, parent: task.id, attachments: row.attachments };
    if (!row.before) await engine.pageWrite(place, renderTaskPage(page), person);
    else await changePage(engine, place, row.before, person, (now) => ({ ...workOver(row, now), parent: task.id }));
  }
  names.changedAnything = true;
  await changePage(engine, path, task, person, (now) => ({
    ...workOver(own, now),
    parent: undefined,
    on: typedOver(began.on, form.on, now.on),
    subtasks: typedOver(
      began.subtasks.flatMap(({ id }) => id ?? []),
      rows.map(({ id }) => id),
      now.subtasks,
    ),
    // Whoever gives a finished task another time wants it to run again.
    ...(changesTimes(began, form) && { schedule: form.schedule, at: form.at, status: undefined, statusAt: undefined }),
  }));
}

/** This device's switches stand on no page. */
const NO_SWITCHES: TaskSwitches = { taskOn: () => false, offReason: () => undefined };

/** Changes a task as its page has it at that moment: a run, an agent or another program may have written there as well. */
const changePage = (
  engine: Engine,
  path: string,
  known: Task,
  person: Actor,
  change: (now: Task) => Partial<Task>,
): Promise<void> =>
  engine.pageChange(
    path,
    (markdown) => {
      const now = parseTask(path, markdown, NO_SWITCHES) ?? known;
      return renderTaskPage({ ...now, ...change(now) });
    },
    person,
  );

const workOver = ({ began, form, attachments }: Part, now: Task) => ({
  agent: typedOver(began?.agent, form.agent, now.agent),
  prompt: typedOver(began?.prompt ?? '', form.prompt, now.prompt),
  requireReview: typedOver(began?.requireReview ?? false, form.requireReview, now.requireReview),
  attachments: typedOver(began?.attachments ?? [], attachments, now.attachments),
});

/** What the form had and has no more. */
async function clearAway(
  { engine, files, person }: TaskUpdate,
  began: Began,
  steps: readonly Task[],
  parts: readonly Part[],
): Promise<void> {
  const dropped = steps.filter(
    ({ id }) => began.subtasks.some((row) => row.id === id) && !parts.some((part) => part.id === id),
  );
  for (const { id, path, attachments } of dropped) {
    await engine.pageDelete(path, person);
    await files.trashOwned(id, attachments);
  }
  for (const { id, began: known, attachments } of parts) {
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
  async follow({ path, began, form }: Part): Promise<string> {
    if (began?.name === form.name) return path;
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
