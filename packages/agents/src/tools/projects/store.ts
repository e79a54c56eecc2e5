import {
  definitionOfDonePath,
  errorCode,
  FILE_NOT_FOUND,
  folderName,
  folderOfPage,
  folderPagePath,
  isProjectMachineryPath,
  isUnderFolder,
  projectAttachmentsDir,
  projectNotesDir,
  type Actor,
  type BrokenProject,
  type DoneItem,
  type EngineClient,
  type TreeNode,
} from '@corvelane/protocol';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { ProjectRecord, type Project } from '@corvelane/protocol/model/work/projects';
import { keyedMutex, readFrontmatter, reasonOf } from '@corvelane/storage';
import { nodesIn } from '../../workspace-tree.ts';
import { parseChecklist, renderChecklist, toDoneItems, type Checklist } from './checklist.ts';
import { patchProjectRecord, readProjectPage, writeProjectPage, type ProjectPage } from './page.ts';

const PROJECT_ACTOR: Actor = { kind: 'system', id: 'project', displayName: 'Project' };

export const alreadyProject = (folder: string): string => `${folder} is already a project.`;

/** Agents that change one project at the same time take turns, instead of overtaking each other again and again. */
const folderLocks = keyedMutex();

export type ProjectListEntry = { readonly kind: 'ok'; readonly project: Project } | BrokenProject;

export interface ProjectFileEntry {
  readonly path: string;
  readonly modifiedAt?: string;
}

type PageClient = Pick<EngineClient, 'page.read' | 'page.write' | 'project.pages' | 'workspace.tree'>;

/** Reads and writes the project folders of a workspace. It holds nothing itself. */
export class ProjectStore {
  readonly #engine: PageClient;

  constructor(engine: PageClient) {
    this.#engine = engine;
  }

  /** Every project, and every page that claims to be one and cannot be read. */
  async readAll(): Promise<ProjectListEntry[]> {
    const { pages } = await this.#engine['project.pages']({});
    const entries: ProjectListEntry[] = [];
    const known = new Set<string>();
    for (const { path, projectId: id } of pages) {
      const folder = folderOfPage(path);
      if (folder === undefined) continue;
      const page = await this.#readPage(folder).catch((error: unknown) => ({
        kind: 'broken' as const,
        error: reasonOf(error),
      }));
      if (page.kind === 'none') continue;
      if (page.kind === 'ok' && !known.has(page.project.id)) {
        known.add(page.project.id);
        entries.push(page);
        continue;
      }
      const error = page.kind === 'ok' ? `${folder} carries the same project id as another folder.` : page.error;
      entries.push({ kind: 'broken', folder, name: folderName(folder), id, error });
    }
    return entries;
  }

  async list(): Promise<Project[]> {
    return (await this.readAll()).flatMap((entry) => (entry.kind === 'ok' ? [entry.project] : []));
  }

  async find(id: string): Promise<Project | null> {
    return (await this.list()).find((project) => project.id === id) ?? null;
  }

  /** Sees a project also before the index does. */
  async readByFolder(folder: string): Promise<Project | null> {
    const page = await this.#readPage(folder);
    return page.kind === 'ok' ? page.project : null;
  }

  async read(id: string): Promise<{ project: Project; items: DoneItem[] } | null> {
    const project = await this.find(id);
    return project && { project, items: toDoneItems(await this.readChecklist(project.folder)) };
  }

  async readChecklist(folder: string): Promise<Checklist> {
    return parseChecklist((await this.#read(definitionOfDonePath(folder))) ?? '');
  }

  /** Makes a folder a project. What its page says already stays, below the goal. */
  createProject(project: Project, actor = PROJECT_ACTOR): Promise<Project> {
    const { folder } = project;
    return folderLocks.run(folder, async () => {
      let goal = '';
      await this.#change(folderPagePath(folder), actor, (text) => {
        const page = readProjectPage(folder, text);
        if (page.kind === 'ok') throw new Error(alreadyProject(folder));
        if (page.kind === 'broken') throw new Error(page.error);
        goal = [project.goal, readFrontmatter(text).content]
          .map((part) => part.trim())
          .filter(Boolean)
          .join('\n\n');
        return writeProjectPage(text, { ...project, goal });
      });
      return { ...project, goal };
    });
  }

  /** Changes anything of a project, and answers it as it then is. */
  updateProject(folder: string, change: (project: Project) => Project, actor = PROJECT_ACTOR): Promise<Project> {
    return this.#changeProject(folder, actor, change, writeProjectPage);
  }

  /** Changes the record alone, and answers the new one. */
  updateRecord(
    folder: string,
    change: (record: ProjectRecord) => ProjectRecord,
    actor = PROJECT_ACTOR,
  ): Promise<ProjectRecord> {
    return this.#changeProject(folder, actor, (project) => change(ProjectRecord.parse(project)), patchProjectRecord);
  }

  /** The change may be asked again, when somebody else wrote on the page meanwhile. */
  #changeProject<Part>(
    folder: string,
    actor: Actor,
    change: (project: Project) => Part,
    write: (text: string, changed: Part) => string,
  ): Promise<Part> {
    return folderLocks.run(folder, async () => {
      let changed!: Part;
      await this.#change(folderPagePath(folder), actor, (text) => {
        const page = readProjectPage(folder, text);
        if (page.kind !== 'ok') throw new Error(`project not found: ${folder}`);
        changed = change(page.project);
        return write(text, changed);
      });
      return changed;
    });
  }

  /** Lets the change edit the checklist in place, and answers what it answers. */
  updateChecklist<T>(folder: string, change: (checklist: Checklist) => T, actor = PROJECT_ACTOR): Promise<T> {
    return folderLocks.run(folder, async () => {
      let answer!: T;
      await this.#change(definitionOfDonePath(folder), actor, (text) => {
        const checklist = parseChecklist(text);
        answer = change(checklist);
        return renderChecklist(checklist);
      });
      return answer;
    });
  }

  async #content(): Promise<TreeNode[]> {
    return nodesIn((await this.#engine['workspace.tree']({ namespace: 'content' })).tree);
  }

  /** The project's files without its own two pages. */
  async inventory(folder: string): Promise<ProjectFileEntry[]> {
    return (await this.#content())
      .filter(({ kind, path }) => kind !== 'directory' && isUnderFolder(folder, path))
      .filter(({ path }) => !isProjectMachineryPath(path, folder))
      .map(({ path, mtimeMs }) => ({
        path,
        ...(mtimeMs !== undefined && { modifiedAt: new Date(mtimeMs).toISOString() }),
      }));
  }

  async notes(folder: string): Promise<ProjectFileEntry[]> {
    return (await this.inventory(folder)).filter(({ path }) => isUnderFolder(projectNotesDir(folder), path));
  }

  async attachments(folder: string): Promise<ProjectFileEntry[]> {
    return (await this.inventory(folder)).filter(({ path }) => isUnderFolder(projectAttachmentsDir(folder), path));
  }

  /** Those of the paths at which nothing stands. */
  async missingFiles(paths: readonly string[]): Promise<string[]> {
    if (paths.length === 0) return [];
    const standing = new Set((await this.#content()).map(({ path }) => path));
    return paths.filter((path) => !standing.has(path));
  }

  /** A path as agents write it, from the workspace's root or from the project's folder. */
  resolveInFolder(folder: string, path: string): string {
    return isUnderFolder(folder, path) ? path : `${folder}/${path.replace(/^\.\//, '')}`;
  }

  async #readPage(folder: string): Promise<ProjectPage> {
    return readProjectPage(folder, (await this.#read(folderPagePath(folder))) ?? '');
  }

  async #read(path: string): Promise<string | undefined> {
    try {
      return (await this.#engine['page.read']({ path })).markdown;
    } catch (error) {
      if (errorCode(error) === FILE_NOT_FOUND) return undefined;
      throw error;
    }
  }

  /** A page that is not there yet counts as an empty one. */
  #change(path: string, actor: Actor, change: (text: string) => string): Promise<void> {
    return retryStale(async () => {
      const basedOn = (await this.#read(path)) ?? '';
      const markdown = change(basedOn);
      if (markdown !== basedOn) await this.#engine['page.write']({ path, markdown, actor, basedOn });
    });
  }
}
