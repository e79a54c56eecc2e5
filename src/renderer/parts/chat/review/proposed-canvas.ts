import { Component, computed, inject, input, resource, signal } from '@angular/core';
import type { Checkpoint } from '@corvelane/protocol';
import { ThemeService } from '../../../app/theme/theme-service.ts';
import { ProposedChanges } from './proposed-changes.ts';

/** A canvas as an agent would leave it, and as it is now. */
@Component({
  selector: 'cvl-proposed-canvas',
  host: { class: 'block' },
  template: `
    @if (showsCurrent() && !current.isLoading()) {
      @if (current.hasValue() && current.value(); as picture) {
        <img class="cvl-decision-canvas" [src]="picture" alt="The canvas as it is now" />
      } @else {
        <p>The canvas as it is now cannot be shown.</p>
      }
    } @else if (picture(); as picture) {
      <img class="cvl-decision-canvas" [src]="picture" alt="Preview of the proposed canvas" />
    } @else if (proposed.isLoading()) {
      <p class="cvl-meta">Rendering preview…</p>
    } @else {
      <p>This proposal could not be previewed, so it cannot be applied. You can still reject it.</p>
    }
  `,
})
export class ProposedCanvas {
  readonly checkpoint = input.required<Checkpoint>();
  readonly #proposals = inject(ProposedChanges);
  readonly #theme = inject(ThemeService);
  readonly showsCurrent = signal(false);

  /** Lists of changes are read again and again, and mostly bring the same. */
  readonly #change = computed(this.checkpoint, {
    equal: (a, b) => a.id === b.id && a.after === b.after && a.before === b.before,
  });
  protected readonly proposed = resource({
    params: () => ({ change: this.#change(), theme: this.#theme.mode() }),
    loader: ({ params }) => this.#proposals.picture(params.change, params.theme),
  });
  protected readonly current = resource({
    params: () => (this.showsCurrent() ? { text: this.#change().before, theme: this.#theme.mode() } : undefined),
    loader: ({ params }) => this.#proposals.draw(params.text, params.theme),
  });
  /** Null until there is something to see. */
  readonly picture = computed(() => (this.proposed.hasValue() ? this.proposed.value() : null));
}
