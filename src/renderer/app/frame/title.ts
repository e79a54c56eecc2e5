import { Component, computed, inject } from '@angular/core';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { CommandRegistry } from '../commands/command-registry.ts';
import { EngineService } from '../engine/engine-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import type { ViewName } from '../navigation/main-view.ts';
import { crumbsOf } from './crumbs.ts';
import { PLUGINS_IN_FRAME } from './plugins-in-frame.ts';

interface Shown {
  label: string;
  icon?: string;
  open?: () => unknown;
}

/** Says in the header what the main area shows, and leads back to what it belongs to. */
@Component({
  selector: 'cvl-title',
  imports: [Icon, IconButton, Tooltip],
  host: { class: 'cvl-crumbs' },
  template: `
    @for (crumb of crumbs(); track $index; let last = $last) {
      @if (crumb.open; as open) {
        <button type="button" (click)="open()">{{ crumb.label }}</button>
      } @else {
        @if (crumb.icon) {
          <cvl-icon [name]="crumb.icon" size="14" />
        }
        <b [attr.id]="last ? 'cvl-screen-name' : null">{{ crumb.label }}</b>
      }
      @if (!last) {
        <i aria-hidden="true">›</i>
      }
    }
    @if (pageIsShown()) {
      <button cvlIconButton="lucideCopy" small iconSize="12" cvlTooltip="Copy page path" (click)="copyPath()"></button>
    }
  `,
})
export class Title {
  readonly #ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  readonly #plugins = inject(PLUGINS_IN_FRAME);
  readonly #commands = inject(CommandRegistry);

  protected readonly pageIsShown = computed(() => this.#ui.mainView() === 'page' && this.#engine.openPath() !== null);
  protected readonly crumbs = computed((): Shown[] => {
    const view = this.#ui.mainView();
    if (typeof view === 'object') return [{ label: this.#plugins.viewTitle(view.pluginId, view.viewId) }];
    return this.#titles[view]?.() ?? [{ label: view.charAt(0).toUpperCase() + view.slice(1) }];
  });

  /** All other screens show their name. */
  readonly #titles: Partial<Record<ViewName, () => Shown[]>> = {
    page: () => this.#pageCrumbs(),
    home: () => [{ label: this.#engine.workspaceName() }],
    team: () => [{ label: 'Team', icon: 'lucideUsers' }],
    task: () => [{ label: 'Tasks', open: () => this.#ui.go('tasks') }, { label: 'Task' }],
    project: () => [{ label: 'Tasks', open: () => this.#ui.openTasksView('projects') }, { label: 'Project' }],
    template: () => [{ label: 'Templates', open: () => this.#ui.goTemplates() }, { label: 'Template' }],
  };

  protected copyPath(): void {
    this.#commands.runById('page.copyPath');
  }

  protected crumbClick(target: string): void {
    void (target === 'home' ? this.#ui.goHome() : this.#ui.open(target));
  }

  #pageCrumbs(): Shown[] {
    const path = this.#engine.openPath();
    const kind = this.#engine.fileList().find((file) => file.path === path)?.fileType;
    return crumbsOf(this.#engine.workspaceName(), path, kind).map(({ label, target }) =>
      target ? { label, open: () => this.crumbClick(target) } : { label },
    );
  }
}
