// A task is a page: its frontmatter says who does it and when, its body what to do. There is no other store of tasks.
import {
  isMachineryPath,
  isTaskPath,
  pageBasename,
  TEMPLATES_DIR,
  type Task,
  type TaskFields as Fields,
} from '@corvelane/protocol';
import { TaskFields, TaskFrontmatter } from '@corvelane/protocol/model/work/tasks';
import { readFrontmatter, writePage } from '@corvelane/storage';

/** This device's answer to whether a task runs here; it never stands on the page. */
export interface TaskSwitches {
  taskOn(id: string): boolean;
  offReason(id: string): string | undefined;
}

export type TaskDraft = Partial<Omit<Fields, 'id'>> & { prompt: string; id?: string };

export const isTemplate = ({ path }: Pick<Task, 'path'>): boolean => path.startsWith(`${TEMPLATES_DIR}/`);

/** Where a task or a template of one may stand. */
export const holdsTask = (path: string): boolean =>
  isTaskPath(path) || (isMachineryPath(path) && isTemplate({ path }) && path.endsWith('.md'));

/** A page as a task, or the sentence that says why it is none. */
export function readTask(path: string, markdown: string, switches: TaskSwitches): Task | { problem: string } {
  const name = pageBasename(path);
  try {
    const { data, content } = readFrontmatter(markdown);
    const checked = TaskFrontmatter.safeParse(data);
    if (!checked.success) return { problem: `"${name}" is no task: ${mistakeIn(data, checked.error.issues[0])}.` };
    const { id } = checked.data;
    const disabledReason = switches.offReason(id);
    return {
      ...checked.data,
      name,
      prompt: content.trim(),
      path,
      enabled: switches.taskOn(id),
      ...(disabledReason !== undefined && { disabledReason }),
    };
  } catch {
    return { problem: `"${name}" is no task, because its frontmatter is not valid YAML.` };
  }
}

function mistakeIn(data: object, issue: { path: PropertyKey[]; message: string } | undefined): string {
  if (!issue) return 'its frontmatter cannot be read';
  const [field] = issue.path;
  if (field === undefined) return issue.message;
  const isDate = Object.entries(data).some(([key, value]) => key === field && value instanceof Date);
  return `${issue.path.map(String).join('.')}: ${isDate ? 'put the date in quotes' : issue.message}`;
}

export function parseTask(path: string, markdown: string, switches: TaskSwitches): Task | null {
  const read = readTask(path, markdown, switches);
  return 'problem' in read ? null : read;
}

const isWritten = (value: unknown): boolean =>
  value !== undefined && value !== '' && value !== false && !(Array.isArray(value) && value.length === 0);

export function renderTaskPage(task: TaskDraft & { id: string }): string {
  const { id, ...fields } = task;
  const written = Object.entries(fields).filter(
    ([key, value]) => Object.hasOwn(TaskFields.shape, key) && isWritten(value),
  );
  return pageOf({ id, ...Object.fromEntries(written) }, task.prompt);
}

const pageOf = (data: Record<string, unknown>, body: string): string => {
  const text = body.trim();
  return writePage(data, text ? `\n${text}\n` : '\n');
};

/** Why a task cannot run by itself, if so. */
export function fireRefusal(task: Pick<Task, 'path' | 'parent'>): string | null {
  if (isTemplate(task)) return 'a template exists to be copied, never to run';
  return task.parent === undefined ? null : 'a subtask runs as a step of its parent task, never on its own';
}
