import { Component, inject } from '@angular/core';
import { moveInToolbar } from '../../parts/editor/controls/toolbar-keys.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { PLUGINS_IN_PAGE } from '../plugins-in-page.ts';

/** The buttons that plugins add above the editor. They keep their room when that of the others ends. */
@Component({
  selector: 'cvl-plugin-toolbar-items',
  imports: [IconButton, Tooltip],
  host: { class: 'contents' },
  template: `
    @if (plugins.toolbar(); as items) {
      @if (items.length) {
        <div #tools role="toolbar" aria-label="Plugins" class="cvl-plugin-tools" (keydown)="move(tools, $event)">
          @for (item of items; track item.pluginId + ':' + item.command; let first = $first) {
            <button
              [cvlIconButton]="item.icon"
              small
              [cvlTooltip]="item.title"
              [tabindex]="first ? 0 : -1"
              (click)="plugins.invoke(item.pluginId, item.command)"
            ></button>
          }
        </div>
        <hr aria-orientation="vertical" />
      }
    }
  `,
})
export class PluginToolbarItemsComponent {
  protected readonly plugins = inject(PLUGINS_IN_PAGE);
  protected readonly move = moveInToolbar;
}
