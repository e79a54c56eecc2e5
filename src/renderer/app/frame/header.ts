import { Component, computed, inject } from '@angular/core';
import { IconToggle } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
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
  imports: [CountBadgeComponent, Icon, IconToggle, NewMenu, PluginIcons, Title, Tooltip, UpdatePillComponent],
  host: { class: 'cvl-header', role: 'banner' },
  template: `
    <div [style.width.px]="ui.sidebarShown() ? ui.sidebarWidth() : null">
      <button
        cvlIconToggle
        size="icon"
        cvlTooltip="Toggle sidebar"
        cvlTooltipKeys="⌘\\"
        [attr.aria-pressed]="ui.sidebarShown()"
        (click)="ui.toggleSidebar()"
      >
        <cvl-icon name="lucidePanelLeft" />
      </button>
      <span class="grow"></span>
      <button cvlIconToggle size="icon" cvlTooltip="Back" [disabled]="!ui.canGoBack()" (click)="ui.back()">
        <cvl-icon name="lucideArrowLeft" />
      </button>
      <button cvlIconToggle size="icon" cvlTooltip="Forward" [disabled]="!ui.canGoForward()" (click)="ui.forward()">
        <cvl-icon name="lucideArrowRight" />
      </button>
    </div>
    <div class="min-w-0 grow">
      <cvl-title />
      <span class="grow"></span>
      <cvl-update-pill />
      <cvl-new-menu />
      <cvl-plugin-icons />
      <button
        cvlIconToggle
        size="icon"
        cvlTooltip="Inbox"
        [attr.aria-label]="inboxLabel()"
        [attr.aria-pressed]="ui.mainView() === 'inbox'"
        (click)="ui.go('inbox')"
      >
        <cvl-icon name="lucideInbox" /><cvl-count-badge [count]="inboxCount()" />
      </button>
      <button
        cvlIconToggle
        size="icon"
        cvlTooltip="Graph view"
        [attr.aria-pressed]="ui.mainView() === 'graph'"
        (click)="ui.go('graph')"
      >
        <cvl-icon name="lucideWaypoints" />
      </button>
      <button
        cvlIconToggle
        size="icon"
        cvlTooltip="Toggle right panel"
        [attr.aria-pressed]="ui.rightPanelOpen()"
        (click)="ui.toggleRightPanel()"
      >
        <cvl-icon name="lucidePanelRight" />
      </button>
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
