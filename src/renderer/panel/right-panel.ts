import { NgComponentOutlet } from '@angular/common';
import { Component, computed, effect, inject, resource } from '@angular/core';
import { pluginPanelTabId } from '../app/navigation/panels.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { CollapsingTabs } from '../ui/tabs/collapsing-tabs.ts';
import { Icon } from '../ui/icons/icon.ts';
import { TABS } from '../ui/tabs/tabs.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { ALL_TABS, type PanelTab } from './panel-tabs.ts';
import { PLUGINS_IN_PANEL } from './plugins-in-panel.ts';

/** What stands beside the open page: talk about it, its headings, its facts, its past, and what plugins add. */
@Component({
  selector: 'cvl-right-panel',
  imports: [CollapsingTabs, Icon, NgComponentOutlet, TABS, Tooltip],
  host: { class: 'flex min-h-0 grow flex-col' },
  template: `
    <div cvlTabs class="contents" [value]="ui.rightPanelTab()" (valueChange)="ui.rightPanelTab.set($event)">
      <div
        cvlTabList
        class="cvl-panel-tabs"
        aria-label="Right panel"
        [cvlCollapsingTabs]="tabs()"
        [activeTab]="ui.rightPanelTab()"
        #strip="cvlCollapsingTabs"
      >
        @for (tab of tabs(); track tab.id) {
          <button [cvlTab]="tab.id" [cvlTooltip]="strip.collapsed() ? tab.label : ''" (click)="ui.openPanel(tab.id)">
            <cvl-icon [name]="tab.icon" size="14" /><span class="cvl-tab-label">{{ tab.label }}</span>
          </button>
        }
      </div>
      <div [cvlTabPanel]="ui.rightPanelTab()" class="flex min-h-0 grow flex-col">
        @if (shown.hasValue()) {
          <ng-container *ngComponentOutlet="shown.value().component; inputs: shown.value().inputs" />
        }
      </div>
    </div>
  `,
})
export class RightPanelComponent {
  protected readonly ui = inject(UiStateService);
  readonly #plugins = inject(PLUGINS_IN_PANEL);

  protected readonly tabs = computed((): readonly PanelTab[] => [
    ...ALL_TABS,
    ...this.#plugins.panelViews().map(({ pluginId, viewId, title, icon }) => ({
      id: pluginPanelTabId(pluginId, viewId),
      label: title,
      icon,
      load: () => this.#plugins.loadView(),
      inputs: { pluginId, viewId },
    })),
  ]);
  readonly #selected = computed(() => this.tabs().find(({ id }) => id === this.ui.rightPanelTab()), {
    equal: (a, b) => a?.id === b?.id,
  });
  protected readonly shown = resource({
    params: () => this.#selected(),
    loader: async ({ params: { load, inputs } }) => ({ component: await load(), inputs }),
  });

  constructor() {
    // A plugin that is gone takes its tab along.
    effect(() => {
      if (this.ui.rightPanelTab().startsWith('plugin:') && !this.#selected()) this.ui.rightPanelTab.set('chat');
    });
  }
}
