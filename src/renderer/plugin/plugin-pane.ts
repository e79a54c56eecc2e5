import { Component, inject, input } from '@angular/core';
import { PluginService } from '../parts/plugins/plugin-service.ts';
import { PluginViewComponent } from '../parts/plugins/plugin-view.ts';

/** A plugin's view as a screen of its own. */
@Component({
  selector: 'cvl-plugin-pane',
  imports: [PluginViewComponent],
  host: { class: 'block h-full' },
  template: `
    <h1 class="sr-only">{{ plugins.viewTitle(pluginId(), viewId()) }}</h1>
    <cvl-plugin-view [pluginId]="pluginId()" [viewId]="viewId()" />
  `,
})
export class PluginPaneComponent {
  readonly pluginId = input.required<string>();
  readonly viewId = input.required<string>();
  protected readonly plugins = inject(PluginService);
}
