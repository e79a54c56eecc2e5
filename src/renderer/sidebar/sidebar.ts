import { Component, effect, inject, untracked, viewChild } from '@angular/core';
import type { UiSettings } from '@corvelane/protocol';
import { formatChord } from '../app/commands/chords.ts';
import type { MainView, ViewName } from '../app/navigation/main-view.ts';
import type { RequestFlag } from '../app/navigation/request-flag.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { MENU } from '../ui/overlays/menu.ts';
import { SIDEBAR } from '../ui/layout/sidebar.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { AccountMenuComponent } from './account-menu.ts';
import { FileTree } from './tree/file-tree.ts';
import { TreeEditing } from './tree/tree-editing.ts';
import { WorkspaceMenuComponent } from './workspace-menu.ts';

interface NavItem {
  label: string;
  icon: string;
  view: ViewName;
  /** The screens that belong to it. */
  views: readonly MainView[];
}

const NAV: readonly NavItem[] = [
  { label: 'Home', icon: 'lucideHouse', view: 'home', views: ['home', 'templates', 'template'] },
  { label: 'Team', icon: 'lucideUsers', view: 'team', views: ['team', 'agent', 'skill'] },
  { label: 'Tasks', icon: 'lucideListTodo', view: 'tasks', views: ['tasks', 'task', 'project'] },
];

const SORT_OPTIONS: readonly { id: UiSettings['sortOrder']; label: string }[] = [
  { id: 'name-asc', label: 'Name, A to Z' },
  { id: 'name-desc', label: 'Name, Z to A' },
  { id: 'newest', label: 'Newest first' },
  { id: 'oldest', label: 'Oldest first' },
];

/** The ways to every part of the workspace: its screens, its search and its files. */
@Component({
  selector: 'cvl-sidebar',
  imports: [AccountMenuComponent, FileTree, Icon, IconButton, MENU, SIDEBAR, Tooltip, WorkspaceMenuComponent],
  host: { class: 'flex min-h-0 grow flex-col' },
  template: `
    <cvl-workspace-menu />
    <nav aria-label="Workspace">
      @for (item of nav; track item.view) {
        <button cvlSidebarRow type="button" [active]="isActiveNav(item)" (click)="ui.go(item.view)">
          <cvl-icon [name]="item.icon" />{{ item.label }}
        </button>
      }
      <button cvlSidebarRow type="button" class="group" (click)="ui.searchOpen.set(true)">
        <cvl-icon name="lucideSearch" />Search
        <kbd class="cvl-key ms-auto invisible group-hover:visible group-focus-visible:visible" aria-hidden="true">{{
          searchKeys
        }}</kbd>
      </button>
    </nav>
    <div cvlSidebarSection class="mt-3.5">
      <b>Files</b>
      <button
        cvlIconButton="lucideArrowDownWideNarrow"
        small
        cvlTooltip="Sort order"
        [cvlMenuTrigger]="sorting"
        cvlMenuAlign="end"
      ></button>
      <button
        cvlIconButton="lucideFolderPlus"
        small
        cvlTooltip="New folder"
        (click)="editing.startCreate('new-folder')"
      ></button>
      <button
        cvlIconButton="lucideFilePlus"
        small
        cvlTooltip="New page"
        (click)="editing.startCreate('new-page')"
      ></button>
    </div>
    <cvl-file-tree />
    <footer class="flex h-9 shrink-0 items-center gap-0.5">
      <cvl-account-menu class="me-auto" />
      <button
        cvlIconButton="lucideCircleHelp"
        cvlTooltip="Help"
        [attr.aria-pressed]="ui.mainView() === 'help'"
        (click)="ui.go('help')"
      ></button>
      <button
        cvlIconButton="lucideSettings"
        cvlTooltip="Settings"
        [attr.aria-pressed]="ui.mainView() === 'settings'"
        (click)="ui.go('settings')"
      ></button>
    </footer>
    <ng-template #sorting>
      <div cvlMenu class="min-w-40">
        <div cvlMenuGroup="Sort order" quiet>
          @for (option of sortOptions; track option.id) {
            <button
              cvlMenuRadio
              [checked]="option.id === settings.sortOrder()"
              (chosen)="settings.setSortOrder(option.id)"
            >
              {{ option.label }}
            </button>
          }
        </div>
      </div>
    </ng-template>
  `,
})
export class SidebarComponent {
  protected readonly ui = inject(UiStateService);
  protected readonly settings = inject(SettingsService);
  protected readonly editing = inject(TreeEditing);
  private readonly tree = viewChild.required(FileTree);

  protected readonly nav = NAV;
  protected readonly sortOptions = SORT_OPTIONS;
  protected readonly searchKeys = formatChord('mod+shift+f');

  constructor() {
    const { newPageRequest, newCanvasRequest, newFolderRequest, renameRequest, revealRequest } = this.ui;
    answer(newPageRequest, () => this.editing.startCreate('new-page'));
    answer(newCanvasRequest, () => this.editing.startCreate('new-canvas'));
    answer(newFolderRequest, () => this.editing.startCreate('new-folder'));
    answer(renameRequest, () => this.tree().renameOpenPage());
    answer(revealRequest, () => this.tree().revealOpenPage());
  }

  protected isActiveNav({ views }: NavItem): boolean {
    return this.ui.hasScreen() && views.includes(this.ui.mainView());
  }
}

/** Does once what a command asked for, also when it asked before the sidebar was there. */
function answer(request: RequestFlag, act: () => void): void {
  effect(() => {
    if (request.raised()) untracked(() => request.take() && act());
  });
}
