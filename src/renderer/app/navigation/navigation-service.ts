import { inject, Service, signal } from '@angular/core';
import { NavigationEnd, NavigationStart, Router } from '@angular/router';
import { skillBundleOf } from '@corvelane/protocol';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { EngineService } from '../engine/engine-service.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import type { OpenDisposition } from '../panes/open-tab.ts';
import { islandHolding, islandOf } from '../panes/panes.ts';
import { EditorSessionService } from '../sessions/editor-session-service.ts';
import { editorRoute, EditorTransactions } from './editor-transactions.ts';
import { type MainView, viewOf } from './main-view.ts';
import { approvedBy, UnsavedChangesService } from './unsaved-changes-service.ts';

/** The screen that shows a path. */
export type NavigationTarget =
  | { kind: 'skill'; key: string }
  | { kind: 'agent'; id: string }
  | { kind: 'task'; id: string }
  | { kind: 'editor'; path: string };

const MAY_HOLD_EDITS: readonly unknown[] = ['task', 'project', 'agent', 'skill'];

/** Opens documents, and the screens of agents and skills. Every promise says whether what was asked for is shown. */
@Service()
export class NavigationService {
  readonly #router = inject(Router);
  readonly #engine = inject(EngineService);
  readonly #workspace = inject(EditorWorkspaceService);
  readonly #session = inject(EditorSessionService);
  readonly #unsaved = inject(UnsavedChangesService);
  readonly #transactions = inject(EditorTransactions);
  readonly #mainView = signal<MainView>(viewOf(this.#router.routerState.snapshot.root));
  readonly #hasScreen = signal(this.#router.navigated);
  readonly #focus = inject(FocusKeeper);
  #routeTransitions = 0;
  #surfaces = 0;

  readonly mainView = this.#mainView.asReadonly();
  /** False for the moment in which the frame is there before its first screen. */
  readonly hasScreen = this.#hasScreen.asReadonly();

  constructor() {
    this.#router.events.subscribe((event) => {
      if (event instanceof NavigationStart) {
        this.#routeTransitions++;
        this.#focus.expect();
      }
      if (!(event instanceof NavigationEnd)) return;
      this.#mainView.set(viewOf(this.#router.routerState.snapshot.root));
      this.#hasScreen.set(true);
    });
    this.#engine.useNavigation({
      navigate: (path, { replaceUrl }) => this.#follow(path, replaceUrl),
      open: (path) => void (this.#workspace.holds(path) && this.openTarget(path, 'replace', false)),
      leave: () => this.#leave(),
    });
  }

  classifyTarget(path: string): NavigationTarget | null {
    const key = skillBundleOf(path)?.key;
    if (key) return { kind: 'skill', key };
    const agent = this.#engine.personas().find((persona) => persona.path === path);
    if (agent) return { kind: 'agent', id: agent.id };
    const task = [...this.#engine.tasks(), ...this.#engine.templates()].find((one) => one.path === path);
    if (task) return { kind: 'task', id: task.id };
    return this.#workspace.holds(path) ? { kind: 'editor', path } : null;
  }

  async openTarget(path: string, disposition: OpenDisposition, replaceUrl: boolean): Promise<boolean> {
    if (disposition === 'replace' && this.#isShown(this.#workspace.activeIslandId(), path)) return true;
    return this.#withApproval((approval) =>
      this.#transactions.run(
        {
          mutation: () => {
            this.#workspace.openAdmitted(path, disposition);
            this.#session.setActiveIsland(this.#workspace.activeIslandId());
            this.#engine.openPage(path);
          },
          target: () => path,
          replaceUrl,
          reached: () => this.#workspace.activePath() === path,
        },
        approval,
      ),
    );
  }

  /** Opens a screen that is no document. `arrive` runs once it is there. */
  async openSurface(commands: string[], arrive: () => void): Promise<boolean> {
    const id = ++this.#surfaces;
    return this.#withApproval(async (approval) => {
      const isNewest = id === this.#surfaces;
      const arrived = isNewest && (await this.#reach(commands, approval));
      this.#unsaved.discardNavigationApproval(approval);
      if (!arrived || id !== this.#surfaces) return false;
      arrive();
      return true;
    });
  }

  /** Switching tabs leaves no trace in the history. */
  async selectEditorTab(islandId: string, path: string): Promise<boolean> {
    if (!islandHolding(this.#workspace.state(), islandId, path)) return false;
    if (this.#isShown(islandId, path)) return true;
    return this.#withApproval((approval) =>
      this.#transactions.run(
        {
          mutation: () => {
            this.#workspace.select(islandId, path);
            this.#session.setActiveIsland(islandId);
            this.#engine.openPage(path);
          },
          target: () => path,
          replaceUrl: true,
          reached: () => this.#isActive(islandId, path),
        },
        approval,
      ),
    );
  }

  async activateEditorIsland(islandId: string): Promise<boolean> {
    const island = islandOf(this.#workspace.state(), islandId);
    return island !== undefined && this.selectEditorTab(islandId, island.activePath);
  }

  async closeEditorTab(islandId: string, path: string): Promise<boolean> {
    if (!islandHolding(this.#workspace.state(), islandId, path)) return false;
    if (!this.#isActive(islandId, path)) {
      this.#workspace.close(islandId, path);
      return true;
    }
    return this.#withApproval((approval) =>
      this.#transactions.run(
        {
          mutation: () => {
            this.#workspace.close(islandId, path);
            this.#session.setActiveIsland(this.#workspace.activeIslandId());
            this.#engine.openPage(this.#workspace.activePath());
          },
          target: () => this.#workspace.activePath(),
          replaceUrl: true,
          reached: () => !islandHolding(this.#workspace.state(), islandId, path),
        },
        approval,
      ),
    );
  }

  #isActive(islandId: string, path: string): boolean {
    return this.#workspace.activeIslandId() === islandId && this.#workspace.activePath() === path;
  }

  /** Whether panes, active editor, open page and address all agree. */
  #isShown(islandId: string | null, path: string): boolean {
    return (
      islandId !== null &&
      this.#isActive(islandId, path) &&
      this.#session.activeIslandId() === islandId &&
      this.#engine.openPath() === path &&
      this.#transactions.isShown(path)
    );
  }

  /** Asks before a screen with unsaved edits is left. An answer that comes after the person went elsewhere is void. */
  async #withApproval(go: (approval: string | null) => Promise<boolean>): Promise<boolean> {
    if (!MAY_HOLD_EDITS.includes(this.mainView())) return go(null);
    const asked = this.#routeTransitions;
    const approval = await this.#unsaved.preauthorizeNavigation();
    if (approval !== null && asked === this.#routeTransitions) return go(approval);
    this.#unsaved.discardNavigationApproval(approval);
    return false;
  }

  async #reach(commands: string[], approval: string | null): Promise<boolean> {
    if (this.#router.serializeUrl(this.#router.createUrlTree(commands)) === this.#router.url) return true;
    try {
      return (await this.#router.navigate(commands, { state: approvedBy(approval) })) === true;
    } catch (error) {
      console.error('A screen could not be shown', error);
      return false;
    }
  }

  /** The open page has another path now. The panes know it already. */
  #follow(path: string, replaceUrl: boolean): void {
    if (this.mainView() !== 'page') return;
    const active = this.#workspace.activePath();
    this.#show(active !== null && active === this.#engine.openPath() ? active : path, replaceUrl);
  }

  /** The open page is gone. */
  #leave(): void {
    if (this.mainView() !== 'page') return;
    this.#closeGone();
    this.#session.setActiveIsland(this.#workspace.activeIslandId());
    this.#show(this.#workspace.activePath(), true);
  }

  /** The panes wait a little with the tabs of files that another program has removed; the open one has waited. */
  #closeGone(): void {
    const { activeIsland, isMissing, close } = this.#workspace;
    for (let pane = activeIsland(); pane && isMissing(pane.activePath); pane = activeIsland())
      close(pane.id, pane.activePath);
  }

  #show(path: string | null, replaceUrl: boolean): void {
    if (this.#engine.openPath() !== path) this.#engine.openPage(path);
    void this.#router.navigate(editorRoute(path), { replaceUrl });
  }
}
