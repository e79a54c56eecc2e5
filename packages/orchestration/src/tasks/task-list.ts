import { nodesIn } from '@corvelane/agents/workspace-tree';
import {
  type EngineClient,
  type EngineEvent,
  errorCode,
  FILE_NOT_FOUND,
  isTeamPath,
  pageBasename,
  type Task,
} from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import { holdsTask, readTask, type TaskSwitches } from './task-pages.ts';

/** A page among the tasks that is none, and the sentence that says why. */
export interface BrokenTask {
  readonly path: string;
  readonly name: string;
  readonly problem: string;
}

type PageTask = Omit<Task, 'enabled' | 'disabledReason'>;

interface Page {
  readonly mtimeMs: number;
  /** The id that it names, also when it is broken. */
  readonly id: string | undefined;
  readonly task: PageTask | null;
  readonly broken: BrokenTask | null;
}

const PAGE_SWITCHES: TaskSwitches = { taskOn: () => false, offReason: () => undefined };

/** Whether an event may have made, changed or removed a task page. */
export const touchesTasks = (event: EngineEvent): boolean =>
  event.type === 'page.changed'
    ? holdsTask(event.path)
    : event.type === 'tree.changed' && (event.paths?.some(isTeamPath) ?? true);

interface Known {
  readonly tasks: readonly Task[];
  readonly broken: readonly BrokenTask[];
}

/** The tasks as their pages have them. A page is read again only when it changed. */
export class TaskList {
  readonly #engine: EngineClient;
  readonly #switches: TaskSwitches;
  #pages = new Map<string, Page>();
  /** Pages that changed since the last listing began, perhaps within the same tick of the file system's clock. */
  #changed = new Set<string>();
  #known: Known | null = null;
  /** The page of each id. */
  #originals = new Map<string, string>();
  #listing: Promise<void> | null = null;
  #stale = true;

  constructor(engine: EngineClient, switches: TaskSwitches) {
    this.#engine = engine;
    this.#switches = switches;
  }

  /** Something may have changed: one page, or anything. */
  markStale(path?: string): void {
    this.#stale = true;
    if (path !== undefined) this.#changed.add(path);
  }

  switchesChanged = (): void => void (this.#known = null);

  /** Templates and subtasks included, in the order of the tree. */
  all = async (): Promise<readonly Task[]> => (await this.#upToDate()).tasks;
  find = async (id: string): Promise<Task | undefined> => (await this.all()).find((task) => task.id === id);
  broken = async (): Promise<readonly BrokenTask[]> => (await this.#upToDate()).broken;

  /** Whether a task's page still stands, and only cannot be read for now. */
  isBroken = (id: string): boolean => Array.from(this.#pages.values()).some((page) => page.broken && page.id === id);

  async #upToDate(): Promise<Known> {
    while (this.#stale || this.#listing) {
      this.#listing ??= this.#list().finally(() => (this.#listing = null));
      await this.#listing;
    }
    this.#known ??= this.#withoutCopies();
    return this.#known;
  }

  /** A page that was copied by hand names the task that it was copied from, which must not run twice. */
  #withoutCopies(): Known {
    const before = this.#originals;
    this.#originals = new Map();
    // The page that had the id before is the original, or else the oldest.
    const byAge = Array.from(this.#pages).toSorted(([, a], [, b]) => a.mtimeMs - b.mtimeMs);
    for (const [path, { task }] of byAge) {
      if (task && (!this.#originals.has(task.id) || before.get(task.id) === path)) this.#originals.set(task.id, path);
    }
    const tasks: Task[] = [];
    const broken: BrokenTask[] = [];
    for (const [path, page] of this.#pages) {
      if (page.broken) broken.push(page.broken);
      if (!page.task) continue;
      const original = this.#originals.get(page.task.id)!;
      if (original === path) {
        tasks.push(this.#switched(page.task));
        continue;
      }
      const name = pageBasename(path);
      const problem = `"${name}" has the id of "${pageBasename(original)}", so it does not run: give it an id of its own.`;
      broken.push({ path, name, problem });
    }
    return { tasks, broken };
  }

  #switched(task: PageTask): Task {
    const disabledReason = this.#switches.offReason(task.id);
    const enabled = this.#switches.taskOn(task.id);
    return { ...task, enabled, ...(disabledReason !== undefined && { disabledReason }) } as Task;
  }

  async #list(): Promise<void> {
    this.#stale = false;
    const changed = this.#changed;
    this.#changed = new Set();
    try {
      const { tree } = await this.#engine['workspace.tree']({ namespace: 'team' });
      const pages = nodesIn(tree).filter(({ kind, path }) => kind === 'page' && holdsTask(path));
      const before = this.#pages;
      const read = await Promise.all(
        pages.map(async ({ path, mtimeMs = 0 }): Promise<[string, Page] | null> => {
          const known = before.get(path);
          if (known && known.mtimeMs === mtimeMs && !changed.has(path)) return [path, known];
          const page = await this.#read(path, mtimeMs);
          return page && [path, page];
        }),
      );
      this.#pages = new Map(read.filter((page) => page !== null));
      this.#known = null;
    } catch (error) {
      this.#stale = true;
      for (const path of changed) this.#changed.add(path);
      throw error;
    }
  }

  async #read(path: string, mtimeMs: number): Promise<Page | null> {
    const broken = (problem: string): BrokenTask => ({ path, name: pageBasename(path), problem });
    let markdown: string;
    try {
      ({ markdown } = await this.#engine['page.read']({ path }));
    } catch (error) {
      if (errorCode(error) === FILE_NOT_FOUND) return null;
      const problem = `"${pageBasename(path)}" could not be read: ${reasonOf(error)}`;
      // Looked at again each time, whatever its date says.
      return { mtimeMs: NaN, id: this.#pages.get(path)?.id, task: null, broken: broken(problem) };
    }
    const read = readTask(path, markdown, PAGE_SWITCHES);
    if (!('problem' in read)) return { mtimeMs, id: read.id, task: read, broken: null };
    const id = /^id:[ \t]*["']?(tsk_[a-z0-9]+)/m.exec(markdown)?.[1];
    return { mtimeMs, id, task: null, broken: broken(read.problem) };
  }
}
