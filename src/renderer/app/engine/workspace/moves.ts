import {
  carriedFolderPagePath,
  type DefinitionScope,
  type EngineClient,
  folderName,
  folderOfPage,
  folderPagePath,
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

interface Lists extends Pick<WorkspaceTree, 'refreshTree' | 'pageList' | 'fileList'> {
  refreshTrash: () => Promise<void>;
  refreshPersonas: () => Promise<void>;
  refreshSkills: () => Promise<void>;
  refreshTasks: () => Promise<void>;
  writeCanvas: (path: string, content: string) => Promise<void>;
}

/** Everything that makes, moves or removes a path: open pages follow, and the person learns of links that could not. */
export function moves(
  client: EngineClient,
  { actor }: Person,
  open: OpenPage,
  lists: Lists,
  { reportLinksLeftBehind, warnIfLinksCannotReach, warnIfRenamedOutOfReach }: PathNotices,
) {
  const { refreshTree } = lists;

  async function follow(from: string, to: string, kind: PathKind): Promise<void> {
    open.notifyPathMoved(from, to, kind);
    open.followOpenPage(from, to);
    await refreshTree();
  }
  async function gone(path: string, kind: PathKind): Promise<void> {
    open.notifyPathRemoved(path, kind);
    const shown = open.openPath();
    if (shown !== null && (kind === 'folder' ? isUnderFolder(path, shown) : shown === path)) open.closeOpenPage();
    await refreshTree();
    await lists.refreshTrash();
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
      await follow(from, to, 'page');
    },
    movePage: async (from: string, to: string): Promise<void> => {
      reportLinksLeftBehind((await client['page.move']({ from, to, actor: actor() })).failedPages);
      await follow(from, to, 'page');
    },
    renameFile: async (from: string, to: string): Promise<void> => {
      const { failedPages } = await client['file.rename']({ from, to, actor: actor() });
      if (isCanvasPath(to)) warnIfRenamedOutOfReach(from, to);
      reportLinksLeftBehind(failedPages);
      await follow(from, to, 'file');
    },

    /** The folder's own page takes the folder's new name. */
    renameFolder: async (from: string, to: string): Promise<{ movedPages: number }> => {
      const ownPage = folderPagePath(from);
      const ownPageFollows = folderName(from) !== folderName(to) && lists.pageList().includes(ownPage);
      const { failedPages, movedPages } = await client['folder.rename']({ from, to, actor: actor() });
      reportLinksLeftBehind(failedPages);
      open.notifyPathMoved(from, to, 'folder');
      if (ownPageFollows) open.notifyPathMoved(carriedFolderPagePath(from, to), folderPagePath(to), 'page');

      const shown = open.openPath();
      const folderShown = shown === from;
      if (folderShown) {
        open.recordMove(from, to);
        open.openPage(to);
      } else if (shown !== null && isUnderFolder(from, shown)) {
        const isOwnPage = ownPageFollows && shown === ownPage;
        open.followOpenPage(shown, isOwnPage ? folderPagePath(to) : to + shown.slice(from.length));
      }
      await refreshTree();
      if (folderShown) open.navigate(to);
      return { movedPages };
    },

    deletePage: async (path: string): Promise<void> => {
      await client['page.delete']({ path, actor: actor() });
      await gone(path, 'page');
    },
    deleteFolder: async (path: string): Promise<{ trashedPages: number }> => {
      const answer = await client['folder.delete']({ path, actor: actor() });
      await gone(path, 'folder');
      return answer;
    },
    trashFile: async (path: string): Promise<void> => {
      await client['file.trash']({ path, actor: actor() });
      await gone(path, 'file');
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
