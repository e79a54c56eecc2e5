import { inject, Pipe, type PipeTransform } from '@angular/core';
import { DomSanitizer, type SafeHtml } from '@angular/platform-browser';
import { renderMarkdown } from './render-markdown.ts';

/** For the inner HTML of an element with the class "cvl-md" or "cvl-prose": `[innerHTML]="text | markdown: 'breaks'"`. */
@Pipe({ name: 'markdown' })
export class MarkdownPipe implements PipeTransform {
  readonly #sanitizer = inject(DomSanitizer);

  transform(text: string | null | undefined, breaks?: 'breaks'): SafeHtml {
    // The rules for prose have cleaned it, which are stricter than the framework's and keep what those would drop.
    return this.#sanitizer.bypassSecurityTrustHtml(renderMarkdown(text ?? '', { breaks: breaks === 'breaks' }));
  }
}
