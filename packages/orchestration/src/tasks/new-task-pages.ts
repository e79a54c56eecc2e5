import { type Actor, pageBasename, safeFileName, TASKS_DIR, uniqueFileName } from '@corvelane/protocol';
import { newTaskId } from '@corvelane/protocol/model/work/tasks';
import { Mutex } from '@corvelane/storage';
import { renderTaskPage, type TaskDraft } from './task-pages.ts';

/** The part of a workspace's engine in which task pages come to be. */
interface PageMaker {
  readonly files: { exists(path: string): Promise<boolean> };
  folderCreate(path: string, actor: Actor): Promise<unknown>;
  pageWrite(path: string, markdown: string, actor: Actor): Promise<unknown>;
}

export interface NewTask extends TaskDraft {
  readonly name: string;
}

export interface MadeTask {
  readonly path: string;
  readonly id: string;
}

const naming = new Mutex();

/** Lets one piece of work at a time give names to task pages: a free name stays free until its page is written. */
export const whileNamingTasks = <T>(work: () => Promise<T>): Promise<T> => naming.run(work);

/** A free page for a name, and an id. Reserved paths count as taken, and this one becomes one of them. */
export async function reserveTaskPage(
  { files }: Pick<PageMaker, 'files'>,
  { name, id = newTaskId() }: Pick<NewTask, 'name' | 'id'>,
  folder = TASKS_DIR,
  reserved = new Set<string>(),
): Promise<MadeTask> {
  const path = await freePagePath(files, folder, safeFileName(name), reserved);
  reserved.add(path);
  return { path, id };
}

export async function freePagePath(
  files: PageMaker['files'],
  folder: string,
  base: string,
  reserved: ReadonlySet<string>,
  isOwn = (_path: string): boolean => false,
): Promise<string> {
  const taken = Array.from(reserved, pageBasename);
  for (;;) {
    const name = uniqueFileName(base, taken);
    const path = `${folder}/${name}.md`;
    if (isOwn(path) || !(await files.exists(path))) return path;
    taken.push(name);
  }
}

export const createTaskPage = (
  engine: PageMaker,
  actor: Actor,
  draft: NewTask,
  folder = TASKS_DIR,
): Promise<MadeTask> =>
  whileNamingTasks(async () => {
    const made = await reserveTaskPage(engine, draft, folder);
    await ensureFolder(engine, folder, actor);
    await engine.pageWrite(made.path, renderTaskPage({ ...draft, id: made.id }), actor);
    return made;
  });

export async function ensureFolder(engine: PageMaker, folder: string, actor: Actor): Promise<void> {
  if (!(await engine.files.exists(folder))) await engine.folderCreate(folder, actor);
}
