import { Component, computed, inject, input, signal } from '@angular/core';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { CanvasViewComponent } from './canvas-view.ts';

/** A canvas within a page. It is clicked before it moves, so that the page can be scrolled past it. */
@Component({
  selector: 'cvl-canvas-embed',
  imports: [CanvasViewComponent],
  host: { '(click)': 'active.set(true)', '(pointerleave)': 'active.set(false)' },
  template: `<cvl-canvas-view
    [viewMode]="true"
    [path]="path()"
    [interaction]="interaction()"
    (openAsText)="ui.open(path())"
  />`,
})
export class CanvasEmbedComponent {
  readonly path = input.required<string>();
  protected readonly ui = inject(UiStateService);
  protected readonly active = signal(false);
  protected readonly interaction = computed(() => ({ enabled: { links: true, navigation: this.active() } }));
}
