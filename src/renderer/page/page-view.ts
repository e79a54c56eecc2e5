import { Component, computed, effect, inject, input, signal, untracked } from '@angular/core';
import { isPagePath, pageBasename, type UnreadPage } from '@corvelane/protocol';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { EditorWorkspaceService } from '../app/panes/editor-workspace-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { Button } from '../ui/controls/button.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { Icon } from '../ui/icons/icon.ts';
import { EditorWorkspaceComponent } from './editor-workspace.ts';

/** The screen of open documents. Its address names the one in the active pane. */
@Component({
  selector: 'cvl-page-view',
  imports: [Button, EditorWorkspaceComponent, EmptyState, Icon],
  template: `
    @if (isMissing()) {
      <div class="cvl-island h-full">
        <div cvlEmptyState>
          <cvl-icon name="lucideFileSearch" size="24" />“{{ name() }}” is not in this workspace.
          <button cvlButton variant="outline" (click)="ui.goHome()">Go to Home</button>
        </div>
      </div>
    } @else if (reconciledPath() !== null) {
      <cvl-editor-workspace />
    }
  `,
})
export class PageViewComponent {
  readonly path = input.required<string>();
  protected readonly reconciledPath = signal<string | null>(null);
  readonly #engine = inject(EngineService);
  readonly #workspace = inject(EditorWorkspaceService);
  readonly #isHeld = computed(() => this.#workspace.holds(this.path()));
  readonly #settings = inject(SettingsService);
  protected readonly ui = inject(UiStateService);
  protected readonly name = computed(() => pageBasename(this.path()));
  /** An old address, with nothing else to show. */
  protected readonly isMissing = computed(
    () => this.reconciledPath() !== null && this.#workspace.activePath() === null && !this.#isHeld(),
  );
  /** The address that the panes were last brought to. */
  #arrivedAt: string | null = null;
  /** The last change that the engine was told the person has seen. */
  #seen: UnreadPage | null = null;

  constructor() {
    effect(() => {
      const path = this.path();
      const isHeld = this.#isHeld();
      // While the engine is away, what was open before is still there to be read and written.
      const isReady = this.#engine.ready() || this.#engine.engineExited();
      if (!path || !isReady || path === this.#arrivedAt) return;
      untracked(() => this.#reconcile(path));
      // An address may be there before its file is.
      this.#arrivedAt = isHeld ? path : null;
    });
    // A page that changes while it is open has been seen.
    effect(() => {
      const path = this.#workspace.activePath();
      if (path !== null && this.#changeOf(path)) untracked(() => this.#markOpened(path));
    });
  }

  /** Brings the panes to an address that did not come from them: of the history, a reload or a link. */
  #reconcile(path: string): void {
    this.reconciledPath.set(path);
    this.#workspace.open(path, 'replace');
    const active = this.#workspace.activePath();
    if (active === null) return;
    if (this.#engine.openPath() !== active) this.#engine.openPage(active);
    this.#settings.pushRecentPage(active);
    this.#settings.setLastOpenPage(active);
    this.#markOpened(active);
  }

  #markOpened(path: string): void {
    const change = this.#changeOf(path);
    if (change && this.#seen?.path === path && this.#seen.at === change.at) return;
    this.#seen = change ?? null;
    if (isPagePath(path)) inBackground('Marking a page as read', this.#engine.markOpened(path));
  }

  #changeOf(path: string): UnreadPage | undefined {
    return this.#engine.unread().find((page) => page.path === path);
  }
}
