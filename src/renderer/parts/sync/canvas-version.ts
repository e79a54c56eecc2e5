import { Component, inject, input, resource } from '@angular/core';
import { ThemeService } from '../../app/theme/theme-service.ts';
import { ProposedChanges } from '../chat/review/proposed-changes.ts';
import { fileContent } from '../viewer/file-content.ts';
import { fetchFile } from '../viewer/read-file.ts';

/** One version of a canvas as a still picture, wherever its file lies. */
@Component({
  selector: 'cvl-canvas-version',
  host: { class: 'grid h-full place-items-center' },
  template: `
    @if (picture.hasValue() && picture.value(); as address) {
      <img class="h-full w-full object-contain" [src]="address" [alt]="label()" />
    } @else if (text.error() || picture.error() || picture.hasValue()) {
      <p class="text-muted-foreground">This canvas cannot be shown.</p>
    }
  `,
})
export class CanvasVersion {
  readonly path = input.required<string>();
  readonly label = input.required<string>();
  readonly #theme = inject(ThemeService);
  readonly #changes = inject(ProposedChanges);
  protected readonly text = fileContent(this.path, async (url, signal) => (await fetchFile(url, signal)).text());
  protected readonly picture = resource({
    params: () => (this.text.hasValue() ? { text: this.text.value(), theme: this.#theme.mode() } : undefined),
    loader: ({ params }) => this.#changes.draw(params.text, params.theme),
  });
}
