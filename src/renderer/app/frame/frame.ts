import { afterNextRender, Component, computed, inject } from '@angular/core';
import { RouterOutlet } from '@angular/router';
import { Divider } from '../../ui/layout/divider.ts';
import { LEAST_RIGHT_PANEL, LEAST_SIDEBAR } from '../navigation/panel-layout.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { FirstPage } from '../start/first-page.ts';
import { FolderBar } from './folder-bar.ts';
import { Header } from './header.ts';
import { Overlays } from './overlays.ts';
import { PartOutlet } from './part-outlet.ts';
import { ScreenTabs } from './screen-tabs.ts';
import { StatusBar } from './status-bar.ts';

/** The window with an open workspace: header, panels at both sides, and the screen between them. */
@Component({
  selector: 'cvl-frame',
  imports: [Divider, FolderBar, Header, Overlays, PartOutlet, RouterOutlet, ScreenTabs, StatusBar],
  host: { class: 'cvl-frame' },
  template: `
    <cvl-header />
    <cvl-folder-bar />
    <div class="cvl-body">
      @if (ui.sidebarShown()) {
        <aside class="cvl-sidebar" aria-label="Sidebar" [style.width.px]="ui.sidebarWidth()">
          @if (firstPage.shown()) {
            <ng-container cvlPart="sidebar" />
          }
        </aside>
        <cvl-divider
          label="Width of the sidebar"
          [value]="ui.sidebarWidth()"
          [min]="leastSidebar"
          [max]="ui.sidebarMax()"
          (valueChange)="ui.setSidebarWidth($event)"
        />
      }
      <div class="cvl-main">
        <main class="contents" aria-labelledby="cvl-screen-name">
          <cvl-screen-tabs />
          <div class="cvl-screen" [class.cvl-island]="!hasOwnSheets()">
            <router-outlet />
          </div>
        </main>
        <cvl-status-bar />
      </div>
      @if (ui.rightPanelOpen()) {
        <cvl-divider
          label="Width of the right panel"
          sizes="after"
          [value]="ui.rightPanelWidth()"
          [min]="leastRightPanel"
          [max]="ui.rightPanelMax()"
          (valueChange)="ui.setRightPanelWidth($event)"
        />
        <aside class="cvl-right-panel cvl-island" aria-label="Right panel" [style.width.px]="ui.rightPanelWidth()">
          @if (firstPage.shown()) {
            <ng-container cvlPart="rightPanel" />
          }
        </aside>
      }
    </div>
    <cvl-overlays />
  `,
})
export class Frame {
  protected readonly ui = inject(UiStateService);
  protected readonly firstPage = inject(FirstPage);
  protected readonly hasOwnSheets = computed(() => this.ui.mainView() === 'page' || this.ui.mainView() === 'project');
  protected readonly leastSidebar = LEAST_SIDEBAR;
  protected readonly leastRightPanel = LEAST_RIGHT_PANEL;

  constructor() {
    // What a start is measured by.
    afterNextRender(() => void performance.mark('frame'));
  }
}
