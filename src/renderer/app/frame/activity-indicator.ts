import { Component, computed, effect, inject, linkedSignal, signal } from '@angular/core';
import { formatElapsed } from '../../ui/format/time.ts';
import { Popover } from '../../ui/overlays/popover.ts';
import { ActivityRegistry, type HeldOperation } from '../engine/activity-registry.ts';

/** Says in the footer what goes on in the background. */
@Component({
  selector: 'cvl-activity',
  imports: [Popover],
  template: `
    @if (single(); as entry) {
      <i class="cvl-spinner" role="img" aria-label="Working"></i>
      <span class="cvl-label">{{ entry.label }}{{ entry.detail ? ' · ' + entry.detail : '' }}</span>
    } @else if (count() > 1) {
      <button
        type="button"
        class="flex items-center gap-1"
        [cvlPopover]="list"
        cvlPopoverLabel="In progress"
        cvlPopoverAlign="end"
        [(cvlPopoverOpen)]="panelOpen"
      >
        <i class="cvl-spinner"></i>{{ count() }} in progress…
      </button>
    }
    <ng-template #list>
      <ul class="grid gap-2">
        @for (entry of entries(); track entry.kind + entry.id) {
          <li class="flex gap-3">
            <span class="cvl-label">{{ entry.label }}{{ entry.detail ? ' · ' + entry.detail : '' }}</span>
            <span class="text-muted-foreground tabular-nums">{{ elapsed(entry) }}</span>
          </li>
        }
      </ul>
    </ng-template>
  `,
})
export class ActivityIndicatorComponent {
  readonly #activity = inject(ActivityRegistry);
  readonly #now = signal(0);
  protected readonly entries = this.#activity.entries;
  protected readonly count = this.#activity.count;
  protected readonly single = computed(() => (this.count() === 1 ? this.entries()[0] : undefined));
  /** Closes by itself when there is no list any more. */
  protected readonly panelOpen = linkedSignal<number, boolean>({
    source: this.count,
    computation: (count, before) => count > 1 && (before?.value ?? false),
  });

  constructor() {
    effect((onCleanup) => {
      if (!this.panelOpen()) return;
      const tick = (): void => this.#now.set(Date.now());
      tick();
      const timer = setInterval(tick, 1000);
      onCleanup(() => clearInterval(timer));
    });
  }

  protected elapsed({ startedAt }: HeldOperation): string {
    return formatElapsed(this.#now() - startedAt);
  }
}
