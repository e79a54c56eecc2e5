import {
  type DefinitionScope,
  type EngineClient,
  folderOfPage,
  isCanvasPath,
  isPagePath,
  isUnderFolder,
  NAME_TAKEN,
  RpcError,
} from '@corvelane/protocol';
import type { Person } from '../person.ts';
import type { OpenPage, PathKind } from './open-page.ts';
import type { PathNotices } from './path-notices.ts';
import type { WorkspaceTree } from './tree.ts';

interface Lists extends Pick<WorkspaceTree, 'refreshTree' | 'fileList'> {
  expectRemoval: (path: string) => () => void;
  refreshTrash: () => Promise<void>;
  refreshPersonas: () => Promise<void>;
  refreshSkills: () => Promise<void>;
  refreshTasks: () => Promise<void>;
  writeCanvas: (path: string, content: string) => Promise<void>;
}

/**
 * Everything that makes, moves or removes a path. Open pages have followed a move by the time of its answer; the person learns
 * of links that could not.
 */
export function moves(
  client: EngineClient,
  { actor }: Person,
  open: OpenPage,
  lists: Lists,
  { reportLinksLeftBehind, warnIfLinksCannotReach, warnIfRenamedOutOfReach }: PathNotices,
) {
  const { refreshTree } = lists;

  /** Pages that are open close without a word: the person knows. */
  async function remove<Answer>(path: string, kind: PathKind, request: () => Promise<Answer>): Promise<Answer> {
    const stays = lists.expectRemoval(path);
    let answer: Answer;
    try {
      answer = await request();
    } catch (error) {
      stays();
      throw error;
    }
    open.notifyPathRemoved(path, kind);
    const shown = open.openPath();
    if (shown !== null && (kind === 'folder' ? isUnderFolder(path, shown) : shown === path)) open.closeOpenPage();
    await refreshTree();
    await lists.refreshTrash();
    return answer;
  }

  return {
    createPage: async (path: string): Promise<void> => {
      await client['page.create']({ path, actor: actor() });
      if (!folderOfPage(path)) warnIfLinksCannotReach(path);
      await refreshTree();
    },
    createCanvas: async (path: string, content: string): Promise<void> => {
      if (lists.fileList().some((file) => file.path === path)) {
        throw new RpcError(`target exists: ${path}`, NAME_TAKEN, { path });
      }
      await lists.writeCanvas(path, content);
      warnIfLinksCannotReach(path);
      await refreshTree();
    },

    renamePage: async (from: string, to: string): Promise<void> => {
      const { failedPages } = await client['page.rename']({ from, to, actor: actor() });
      warnIfRenamedOutOfReach(from, to);
      reportLinksLeftBehind(failedPages);
      await refreshTree();
    },
    movePage: async (from: string, to: string): Promise<void> => {
      reportLinksLeftBehind((await client['page.move']({ from, to, actor: actor() })).failedPages);
      await refreshTree();
    },
    renameFile: async (from: string, to: string): Promise<void> => {
      const { failedPages } = await client['file.rename']({ from, to, actor: actor() });
      if (isCanvasPath(to)) warnIfRenamedOutOfReach(from, to);
      reportLinksLeftBehind(failedPages);
      await refreshTree();
    },
    renameFolder: async (from: string, to: string): Promise<{ movedPages: number }> => {
      const { failedPages, movedPages } = await client['folder.rename']({ from, to, actor: actor() });
      reportLinksLeftBehind(failedPages);
      await refreshTree();
      return { movedPages };
    },

    deletePage: async (path: string): Promise<void> => {
      await remove(path, 'page', () => client['page.delete']({ path, actor: actor() }));
    },
    deleteFolder: (path: string): Promise<{ trashedPages: number }> =>
      remove(path, 'folder', () => client['folder.delete']({ path, actor: actor() })),
    trashFile: async (path: string): Promise<void> => {
      await remove(path, 'file', () => client['file.trash']({ path, actor: actor() }));
    },

    /** Moves an agent, skill or connector between the workspace and the person's own folder. */
    moveDefinition: async (path: string, scope: DefinitionScope) => {
      const answer = await client['definition.move']({ path, to: scope });
      open.notifyPathMoved(path, answer.path, isPagePath(path) ? 'page' : 'folder');
      await Promise.all([lists.refreshPersonas(), lists.refreshSkills(), refreshTree()]);
      if (answer.pausedTasks > 0) await lists.refreshTasks();
      return answer;
    },
  };
}
