import { Component, computed, inject } from '@angular/core';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { UpdatePillComponent } from '../updates/update-pill.ts';
import { CountBadgeComponent } from './count-badge.ts';
import { INBOX_COUNT } from './inbox-count.ts';
import { NewMenu } from './new-menu.ts';
import { PluginIcons } from './plugin-icons.ts';
import { Title } from './title.ts';

/** Begins beside the application menu, which the shell draws at the window's left edge. */
@Component({
  selector: 'cvl-header',
  imports: [CountBadgeComponent, IconButton, NewMenu, PluginIcons, Title, Tooltip, UpdatePillComponent],
  host: { class: 'cvl-header', role: 'banner' },
  template: `
    <div [style.width.px]="ui.sidebarShown() ? ui.sidebarWidth() : null">
      <button
        cvlIconButton="lucidePanelLeft"
        cvlTooltip="Toggle sidebar"
        cvlTooltipKeys="⌘\\"
        [attr.aria-pressed]="ui.sidebarShown()"
        (click)="ui.toggleSidebar()"
      ></button>
      <span class="grow"></span>
      <button
        cvlIconButton="lucideArrowLeft"
        cvlTooltip="Back"
        [disabled]="!ui.canGoBack()"
        (click)="ui.back()"
      ></button>
      <button
        cvlIconButton="lucideArrowRight"
        cvlTooltip="Forward"
        [disabled]="!ui.canGoForward()"
        (click)="ui.forward()"
      ></button>
    </div>
    <div class="min-w-0 grow">
      <cvl-title />
      <span class="grow"></span>
      <cvl-update-pill />
      <cvl-new-menu />
      <cvl-plugin-icons />
      <button
        cvlIconButton="lucideInbox"
        cvlTooltip="Inbox"
        [attr.aria-label]="inboxLabel()"
        [attr.aria-pressed]="ui.mainView() === 'inbox'"
        (click)="ui.go('inbox')"
      >
        <cvl-count-badge [count]="inboxCount()" />
      </button>
      <button
        cvlIconButton="lucideWaypoints"
        cvlTooltip="Graph view"
        [attr.aria-pressed]="ui.mainView() === 'graph'"
        (click)="ui.go('graph')"
      ></button>
      <button
        cvlIconButton="lucidePanelRight"
        cvlTooltip="Toggle right panel"
        [attr.aria-pressed]="ui.rightPanelOpen()"
        (click)="ui.toggleRightPanel()"
      ></button>
    </div>
  `,
})
export class Header {
  protected readonly ui = inject(UiStateService);
  protected readonly inboxCount = inject(INBOX_COUNT);
  protected readonly inboxLabel = computed(() => {
    const count = this.inboxCount();
    return count === 0 ? 'Inbox' : `Inbox, ${count} waiting`;
  });
}
