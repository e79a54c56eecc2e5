import { Component, inject } from '@angular/core';
import { IconToggle } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { PLUGINS_IN_PAGE } from '../plugins-in-page.ts';

/** The buttons that plugins add to the editor's toolbar. */
@Component({
  selector: 'cvl-plugin-toolbar-items',
  imports: [Icon, IconToggle, Tooltip],
  host: { class: 'contents' },
  template: `
    @for (item of plugins.toolbar(); track item.pluginId + ':' + item.command; let first = $first) {
      @if (first) {
        <hr aria-orientation="vertical" />
      }
      <button
        cvlIconToggle
        [cvlTooltip]="item.title"
        [tabindex]="first ? 0 : -1"
        (click)="plugins.invoke(item.pluginId, item.command)"
      >
        <cvl-icon [name]="item.icon" size="14" />
      </button>
    }
  `,
})
export class PluginToolbarItemsComponent {
  protected readonly plugins = inject(PLUGINS_IN_PAGE);
}
