import { DecimalPipe } from '@angular/common';
import { Component, computed, inject } from '@angular/core';
import { isPagePath } from '@corvelane/protocol';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { EngineService } from '../engine/engine-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { EditorSessionService } from '../sessions/editor-session-service.ts';
import { ActivityIndicatorComponent } from './activity-indicator.ts';
import { PartOutlet } from './part-outlet.ts';
import { PLUGINS_IN_FRAME } from './plugins-in-frame.ts';

@Component({
  selector: 'cvl-status-bar',
  imports: [ActivityIndicatorComponent, DecimalPipe, PartOutlet, Tooltip],
  host: { class: 'cvl-status', role: 'contentinfo' },
  template: `
    <ng-container cvlPart="syncStatus" />
    @if (pageIsOpen()) {
      <span class="cvl-cut"
        >{{ session.wordCount() | number }} words · {{ session.charCount() | number }} characters</span
      >
    }
    <cvl-activity class="min-w-0 shrink" />
    <span class="grow"></span>
    @for (item of plugins.statusItems(); track item.pluginId + '.' + item.itemId) {
      <span class="cvl-cut" tabindex="0" [cvlTooltip]="item.pluginName + ': ' + item.text">{{ item.text }}</span>
    }
    @for (notice of plugins.stoppedNotices(); track notice.pluginId + '.' + notice.key) {
      <span class="cvl-cut text-warning" tabindex="0" [cvlTooltip]="notice.text">{{ notice.text }}</span>
    }
    <button type="button" (click)="ui.go('trash')">Trash</button>
  `,
})
export class StatusBar {
  protected readonly ui = inject(UiStateService);
  protected readonly session = inject(EditorSessionService);
  protected readonly plugins = inject(PLUGINS_IN_FRAME);
  readonly #engine = inject(EngineService);
  protected readonly pageIsOpen = computed(() => {
    const path = this.#engine.openPath();
    return this.ui.mainView() === 'page' && path !== null && isPagePath(path);
  });
}
