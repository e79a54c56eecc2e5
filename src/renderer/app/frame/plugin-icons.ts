import { Component, computed, inject } from '@angular/core';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { type HeaderIconKey, PLUGINS_IN_FRAME } from './plugins-in-frame.ts';

interface PluginIcon {
  key: HeaderIconKey;
  title: string;
  icon: string;
  /** For the icon of a view: whether the main area shows it. */
  pressed?: boolean;
  choose: () => unknown;
}

/** The header's icons of plugins: first their views, then their commands. Each can be hidden on this computer. */
@Component({
  selector: 'cvl-plugin-icons',
  imports: [IconButton, MENU, Tooltip],
  host: { class: 'contents' },
  template: `
    @for (item of icons(); track item.key.kind + item.key.pluginId + '.' + item.key.id) {
      <button
        [cvlIconButton]="item.icon"
        [cvlTooltip]="item.title"
        [attr.aria-pressed]="item.pressed"
        [cvlContextMenu]="menu"
        [cvlContextMenuData]="{ $implicit: item.key }"
        (click)="item.choose()"
      ></button>
    }
    <ng-template #menu let-key>
      <div cvlMenu class="min-w-36">
        <button cvlMenuItem (chosen)="plugins.setHeaderIconHidden(key, true)">Hide icon</button>
      </div>
    </ng-template>
  `,
})
export class PluginIcons {
  protected readonly plugins = inject(PLUGINS_IN_FRAME);
  readonly #ui = inject(UiStateService);
  protected readonly icons = computed(() =>
    [...this.#views(), ...this.#commands()].filter(({ key }) => !this.plugins.headerIconHidden(key)),
  );

  #views(): PluginIcon[] {
    const shown = this.#ui.mainView();
    return this.plugins.paneViews().map(({ pluginId, viewId, title, icon }) => ({
      key: { pluginId, kind: 'view', id: viewId },
      title,
      icon,
      pressed: typeof shown === 'object' && shown.pluginId === pluginId && shown.viewId === viewId,
      choose: () => this.#ui.goPluginPane(pluginId, viewId),
    }));
  }

  #commands(): PluginIcon[] {
    return this.plugins.header().map(({ pluginId, command, title, icon }) => ({
      key: { pluginId, kind: 'command', id: command },
      title,
      icon,
      choose: () => this.plugins.invoke(pluginId, command),
    }));
  }
}
