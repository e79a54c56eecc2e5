import { Component, effect, ElementRef, inject, input, output, signal, viewChild } from '@angular/core';
import { fileContent } from '../file-content.ts';
import { fetchFile } from '../read-file.ts';
import { FileWaiting } from '../waiting.ts';

const UNKNOWN_WIDTH = 900;
/** Pages that are wider than the view are drawn smaller, as long as they can be read. */
const SMALLEST = 0.6;
const MARGIN = 24;

/** A document or presentation. Its own styles reach nothing else of the window. */
@Component({
  selector: 'cvl-office-view',
  imports: [FileWaiting],
  host: { class: 'relative block h-full' },
  template: `
    <div class="cvl-scroll cvl-file-office" tabindex="0" role="document" [attr.aria-label]="label()">
      <div #mount [style.zoom]="zoom()"></div>
    </div>
    @if (!ready()) {
      <cvl-file-waiting
        class="absolute inset-0 bg-background"
        [failed]="!!content.error() || failed()"
        (openExternally)="openExternally.emit()"
      />
    }
  `,
})
export class OfficeView {
  readonly path = input.required<string>();
  readonly kind = input.required<'docx' | 'pptx'>();
  readonly label = input.required<string>();
  readonly zoom = input(1);
  readonly openExternally = output();

  protected readonly ready = signal(false);
  protected readonly failed = signal(false);
  private readonly mount = viewChild.required<ElementRef<HTMLElement>>('mount');
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly content = fileContent(this.path, async (url, signal) =>
    (await fetchFile(url, signal)).arrayBuffer(),
  );

  constructor() {
    let page: HTMLElement | undefined;
    effect(() => {
      this.path();
      page?.replaceChildren();
      this.ready.set(false);
    });
    effect((onCleanup) => {
      if (!this.content.hasValue()) return;
      const bytes = this.content.value();
      if (!page) {
        page = document.createElement('div');
        this.mount().nativeElement.attachShadow({ mode: 'open' }).append(page);
      }
      let isCurrent = true;
      onCleanup(() => (isCurrent = false));
      const drawn = document.createElement('div');
      this.#draw(bytes, drawn).then(
        () => {
          if (!isCurrent) return;
          page!.replaceChildren(drawn);
          drawn.style.zoom = String(Math.max(SMALLEST, Math.min(1, (drawn.clientWidth - MARGIN) / drawn.scrollWidth)));
          this.failed.set(false);
          this.ready.set(true);
        },
        (error: unknown) => {
          if (!isCurrent) return;
          console.warn('A document could not be drawn', error);
          this.failed.set(true);
          this.ready.set(false);
        },
      );
    });
  }

  async #draw(bytes: ArrayBuffer, into: HTMLElement): Promise<void> {
    if (this.kind() === 'docx') return (await import('./render-document.ts')).renderDocument(bytes, into);
    const available = this.#host.clientWidth || UNKNOWN_WIDTH;
    return (await import('./render-presentation.ts')).renderPresentation(bytes, into, available);
  }
}
