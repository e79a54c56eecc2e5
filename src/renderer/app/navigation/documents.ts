import { signal } from '@angular/core';
import type { TreeNode } from '@corvelane/protocol';
import { logged } from '../engine/connection/reads.ts';
import type { Engine } from '../engine/engine.ts';
import { errorSentence } from '../failure-sentences.ts';
import type { OpenDisposition } from '../panes/open-tab.ts';
import type { NavigationService } from './navigation-service.ts';
import { RequestFlag } from './request-flag.ts';

/** Something that the person wants to put into another folder. */
export interface MoveRequest {
  path: string;
  kind: TreeNode['kind'];
  name: string;
}

interface Around {
  engine: Pick<Engine, 'openPath' | 'duplicatePage' | 'refreshTree' | 'ready'>;
  navigation: NavigationService;
  clearDraft: () => void;
  showSkill: (key: string) => void;
  goHome: () => Promise<boolean>;
  showSidebar: () => void;
  toastError: (message: string) => void;
}

/** Opens what has a path, and asks the page, the sidebar and the move dialog to act on it. */
export function documents({ engine, navigation, clearDraft, showSkill, goHome, showSidebar, toastError }: Around) {
  /** A text to find as soon as its page is open. */
  const pendingFind = signal<{ path: string; query: string } | null>(null);
  const moveRequest = signal<MoveRequest | null>(null);
  const [newPageRequest, newCanvasRequest, newFolderRequest] = [
    new RequestFlag(),
    new RequestFlag(),
    new RequestFlag(),
  ];
  const [findRequest, renameRequest, revealRequest] = [new RequestFlag(), new RequestFlag(), new RequestFlag()];

  async function openWithDisposition(
    path: string,
    disposition: OpenDisposition,
    replaceUrl: boolean,
  ): Promise<boolean> {
    // What was made a moment ago may be in no list yet.
    if (!navigation.classifyTarget(path) && engine.ready()) {
      await engine.refreshTree().catch(logged('Looking for what was just made did not finish'));
    }
    const target = navigation.classifyTarget(path);
    switch (target?.kind) {
      case undefined:
        return false;
      case 'agent':
        return navigation.openSurface(['/agent', target.id], clearDraft);
      case 'task':
        return navigation.openSurface(['/task', target.id], clearDraft);
      case 'skill':
        return navigation.openSurface(['/skill'], () => {
          clearDraft();
          showSkill(target.key);
        });
      case 'editor':
        return navigation.openTarget(target.path, disposition, replaceUrl);
    }
  }
  async function open(path: string, { find = '', replaceUrl = false } = {}): Promise<boolean> {
    const query = find.trim();
    if (query) pendingFind.set({ path, query });
    return openWithDisposition(path, 'replace', replaceUrl);
  }

  /** The sidebar shows new items and takes their names, so it has to be there, beside the pages. */
  function requestNew(request: RequestFlag): void {
    showSidebar();
    const path = engine.openPath();
    void (path === null ? goHome() : open(path));
    request.raise();
  }
  function requestOfOpenPage(request: RequestFlag): void {
    if (engine.openPath() === null) return;
    showSidebar();
    request.raise();
  }

  return {
    pendingFind,
    moveRequest,
    newPageRequest,
    newCanvasRequest,
    newFolderRequest,
    findRequest,
    renameRequest,
    revealRequest,

    open,
    openWithDisposition,
    openInNewTab: (path: string) => openWithDisposition(path, 'tab', false),
    openToRight: (path: string) => openWithDisposition(path, 'right', false),
    duplicatePage: async (path: string): Promise<void> => {
      try {
        await open(await engine.duplicatePage(path));
      } catch (error) {
        toastError(errorSentence(error));
      }
    },

    requestNewPage: (): void => requestNew(newPageRequest),
    requestNewCanvas: (): void => requestNew(newCanvasRequest),
    requestNewFolder: (): void => requestNew(newFolderRequest),
    requestFind: (): void => findRequest.raise(),
    requestRenameOpenPage: (): void => requestOfOpenPage(renameRequest),
    requestRevealOpenPage: (): void => requestOfOpenPage(revealRequest),
  };
}
