import { Location } from '@angular/common';
import { DestroyRef, effect, inject, Injector, Service, signal } from '@angular/core';
import { Router } from '@angular/router';
import { isPagePath } from '@corvelane/protocol';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { inBackground } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { engineUnavailableSentence, errorSentence } from '../failure-sentences.ts';
import { AppMenuService } from '../menu/app-menu-service.ts';
import { MonitoringService } from '../monitoring/monitoring-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import { loadKeptDrawings, watchers } from '../parts.ts';
import { loadPageScreen } from '../screens.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { InstalledThemes } from '../theme/installed-themes.ts';
import { FirstPage } from './first-page.ts';
import { type Landing, showLanding } from './landing.ts';
import { quietMoment } from './quiet-moment.ts';

/** Whoever waits longer for a page can use the sidebar meanwhile. */
const SLOW_PAGE_MS = 500;

/** A window that has lost its way to the engine has mostly found it again by then. */
const CUT_OFF_MS = 1500;

/** Brings the window from its first drawing to an open workspace, and back there after the engine was gone. */
@Service()
export class WindowStart {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #themes = inject(InstalledThemes);
  readonly #workspace = inject(EditorWorkspaceService);
  readonly #monitoring = inject(MonitoringService);
  readonly #ui = inject(UiStateService);
  readonly #location = inject(Location);
  readonly #router = inject(Router);
  readonly #toast = inject(ToastService);
  readonly #injector = inject(Injector);
  readonly #firstPage = inject(FirstPage);
  readonly #onboarding = signal<boolean | null>(null);
  readonly #shellReady = signal(false);
  readonly #reopening = signal(false);
  #workspaceRestored = false;
  #windowRecovered = false;

  /** Null until the shell has said whether this is the first start. */
  readonly onboarding = this.#onboarding.asReadonly();
  /** Stays true when the engine is lost later: what is open is worth more than a clean screen. */
  readonly shellReady = this.#shellReady.asReadonly();
  readonly reopening = this.#reopening.asReadonly();

  constructor() {
    const stop = this.#bridge.onEngineUnavailable((notice) => {
      if (this.#shellReady()) this.offerToReopen(engineUnavailableSentence(notice));
    });
    inject(DestroyRef).onDestroy(stop);
    effect((onCleanup) => {
      if (!this.#shellReady() || this.#engine.ready() || this.#engine.engineExited() || this.#reopening()) return;
      const waiting = setTimeout(() => this.offerToReopen('The connection to the workspace was lost.'), CUT_OFF_MS);
      onCleanup(() => clearTimeout(waiting));
    });
    const menu = inject(AppMenuService);
    effect(() => menu.active.set(this.#onboarding() === false));
    inBackground('Starting the window', this.#begin());
  }

  /** There is no other way back in the window than this one. */
  offerToReopen(sentence: string): void {
    const run = (): void => void this.reopenWorkspace();
    const needed = (): boolean => !this.#engine.ready();
    this.#toast.error(sentence, { label: 'Reopen workspace', run, needed, busy: this.reopening });
  }

  /** Never fails: what went wrong is said in a toast, or by the screen that stands in for the workspace. */
  async initializeWorkspace(reloadLists = false): Promise<void> {
    try {
      await this.#engine.connect(async () => {
        await this.#settings.load();
        await this.#themes.readChosen();
      });
      if (reloadLists) {
        await this.#engine.refreshTree();
        await this.#engine.refreshPersonas();
      }
      // Asks programs on this computer, which take their time, and nothing here needs the answer.
      inBackground('Looking for an AI provider', this.#settings.refreshProviderConfigured());
      inBackground('Saving what was drawn', this.#saveKeptDrawings());
      const isStart = this.#restorePanes();
      // The frame does not wait for the editor's code.
      if (!this.#engine.engineExited()) this.#shellReady.set(true);
      const active = isStart && ['', '/'].includes(this.#location.path()) ? this.#workspace.activePath() : null;
      // A page with an editor says itself when it is there.
      if (active === null || !isPagePath(active)) this.#firstPage.show();
      setTimeout(() => this.#firstPage.show(), SLOW_PAGE_MS);
      if (active !== null) await this.#ui.open(active, { replaceUrl: true });
    } catch (error) {
      if (!this.#engine.engineExited()) {
        this.#firstPage.show();
        this.#toast.error(error instanceof Error ? errorSentence(error) : 'Could not finish starting up.');
      }
    }
    if (this.#engine.engineExited() && !this.#shellReady()) return;
    this.#shellReady.set(true);
    if (!this.#router.navigated && !this.#router.currentNavigation()) this.#router.initialNavigation();
  }

  async reopenWorkspace(): Promise<void> {
    if (this.#reopening()) return;
    this.#reopening.set(true);
    try {
      await this.#engine.restartEngineProcess();
      await this.initializeWorkspace();
    } catch (error) {
      this.offerToReopen(error instanceof Error ? errorSentence(error) : 'The workspace engine stopped.');
    } finally {
      this.#reopening.set(false);
    }
  }

  async onOnboardingFinished(landing: Landing): Promise<void> {
    this.#onboarding.set(false);
    await this.initializeWorkspace(true);
    await showLanding(landing, this.#injector);
  }

  async #begin(): Promise<void> {
    const state = await this.#bridge.appState();
    this.#monitoring
      .start(state)
      .catch((error: unknown) => console.error('telemetry: monitoring could not start', error));
    this.#windowRecovered = state.windowRecovered;
    this.#onboarding.set(state.needsOnboarding);
    if (!state.needsOnboarding) {
      // Its code is there by the time that the workspace is.
      inBackground('Loading the editor', loadPageScreen());
      await this.initializeWorkspace();
    } else this.#firstPage.show();
    await quietMoment();
    for (const load of watchers) this.#injector.get(await load());
  }

  async #saveKeptDrawings(): Promise<void> {
    if (Object.keys(this.#settings.unsavedDrawings()).length === 0) return;
    const { saveKeptDrawings } = await loadKeptDrawings();
    await saveKeptDrawings(this.#injector);
  }

  /** Once in a window's life: whoever reopens the workspace goes on with what is there, be it panes or another screen. */
  #restorePanes(): boolean {
    if (this.#workspaceRestored) return false;
    this.#workspace.restore(this.#windowRecovered ? 'closed' : 'saved');
    this.#workspaceRestored = true;
    return true;
  }
}
