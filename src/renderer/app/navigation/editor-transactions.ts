import { inject, Service } from '@angular/core';
import { NavigationStart, Router } from '@angular/router';
import { EngineService } from '../engine/engine-service.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import { EditorSessionService } from '../sessions/editor-session-service.ts';
import { approvedBy, UnsavedChangesService } from './unsaved-changes-service.ts';

const TRANSACTION_KEY = 'cvlEditorNavigation';

interface EditorChange {
  /** Changes the panes, their active editor and the open page. */
  mutation: () => void;
  /** What is shown afterwards; null is the home. */
  target: () => string | null;
  replaceUrl: boolean;
  /** Whether the mutation did what was asked. */
  reached: () => boolean;
}

interface EditorNavigationSnapshot {
  sessionIslandId: string | null;
  enginePath: string | null;
  sessionFollowsWorkspace: boolean;
  engineFollowsWorkspace: boolean;
}

interface PendingEditorNavigation {
  id: number;
  /** What a whole chain of overtaken changes returns to. */
  baseline: EditorNavigationSnapshot;
  approval: string | null;
}

export const editorRoute = (path: string | null): string[] => (path === null ? ['/'] : ['/page', path]);

/**
 * Changes what the editor shows in the panes, their active editor, the open page and the address together. When the
 * address does not follow, because it is refused, fails or is overtaken, the others return to what they were.
 */
@Service()
export class EditorTransactions {
  readonly #router = inject(Router);
  readonly #engine = inject(EngineService);
  readonly #workspace = inject(EditorWorkspaceService);
  readonly #session = inject(EditorSessionService);
  readonly #unsaved = inject(UnsavedChangesService);
  #count = 0;
  #pending: PendingEditorNavigation | undefined;

  constructor() {
    this.#router.events.subscribe((event) => {
      if (event instanceof NavigationStart) this.#giveWay();
    });
  }

  isShown(path: string | null): boolean {
    return this.#router.serializeUrl(this.#router.createUrlTree(editorRoute(path))) === this.#router.url;
  }

  async run(change: EditorChange, approval: string | null): Promise<boolean> {
    const before = this.#snapshot();
    const overtaken = this.#pending;
    const undo = this.#workspace.mutateForNavigation(change.mutation);
    if (!change.reached()) {
      undo(before.sessionIslandId);
      this.#engine.openPage(before.enginePath);
      this.#unsaved.discardNavigationApproval(approval);
      return false;
    }

    const id = ++this.#count;
    this.#pending = { id, baseline: overtaken?.baseline ?? before, approval };
    const target = change.target();
    const wasShown = this.isShown(target);
    // An address that is already right is still asked for when another is on its way, which this one overtakes.
    const arrived = wasShown && !overtaken ? true : await this.#navigate(target, change.replaceUrl, id, approval);
    this.#unsaved.discardNavigationApproval(approval);
    if (this.#pending?.id !== id) return arrived;
    this.#settle(arrived || wasShown);
    return arrived || wasShown;
  }

  async #navigate(path: string | null, replaceUrl: boolean, id: number, approval: string | null): Promise<boolean> {
    const state = { [TRANSACTION_KEY]: id, ...approvedBy(approval) };
    try {
      return (await this.#router.navigate(editorRoute(path), { replaceUrl, state })) === true;
    } catch (error) {
      console.error('A page could not be shown', error);
      return false;
    }
  }

  /** The person went to another screen before the address had followed. */
  #giveWay(): void {
    const navigation = this.#router.currentNavigation();
    const id: unknown = navigation?.trigger === 'imperative' && navigation.extras.state?.[TRANSACTION_KEY];
    if (!this.#pending || id === this.#pending.id) return;
    this.#unsaved.discardNavigationApproval(this.#pending.approval);
    this.#settle(false);
  }

  #settle(arrived: boolean): void {
    const baseline = this.#pending?.baseline;
    this.#pending = undefined;
    if (arrived) this.#workspace.commitNavigationTransaction();
    else if (baseline) this.#restore(baseline);
  }

  #snapshot(): EditorNavigationSnapshot {
    const sessionIslandId = this.#session.activeIslandId();
    const enginePath = this.#engine.openPath();
    return {
      sessionIslandId,
      enginePath,
      sessionFollowsWorkspace: sessionIslandId === this.#workspace.activeIslandId(),
      engineFollowsWorkspace: enginePath === this.#workspace.activePath(),
    };
  }

  /** Where the records agreed they agree again, also on what has changed its name since. */
  #restore(snapshot: EditorNavigationSnapshot): void {
    this.#workspace.rollbackNavigationTransaction(snapshot.sessionIslandId);
    if (snapshot.sessionFollowsWorkspace) this.#session.setActiveIsland(this.#workspace.activeIslandId());
    this.#engine.openPage(snapshot.engineFollowsWorkspace ? this.#workspace.activePath() : snapshot.enginePath);
  }
}
