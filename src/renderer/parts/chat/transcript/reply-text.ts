import { Directive, effect, ElementRef, inject, input } from '@angular/core';
import { renderMarkdown } from '../../../app/markdown/render-markdown.ts';
import { splitBlocks } from '../../../app/markdown/split-blocks.ts';

/**
 * Markdown that grows at its end while somebody reads it: what is already there stays in the page as it is, with all that
 * is selected in it.
 */
@Directive({ selector: '[cvlReplyText]', host: { class: 'cvl-md' } })
export class ReplyText {
  readonly text = input.required<string>({ alias: 'cvlReplyText' });
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  #shown: { block: string; html: string; nodes: ChildNode[] }[] = [];

  constructor() {
    effect(() => this.#show(splitBlocks(this.text())));
  }

  #show(blocks: string[]): void {
    const changed = blocks.findIndex((block, place) => !this.#shows(block, place));
    const kept = changed < 0 ? blocks.length : changed;
    for (const { nodes } of this.#shown.splice(kept)) for (const node of nodes) node.remove();
    for (const block of blocks.slice(kept)) {
      const template = document.createElement('template');
      const html = renderMarkdown(block);
      template.innerHTML = html; // cleaned by the rules for prose
      const nodes = Array.from(template.content.childNodes);
      this.#host.append(...nodes);
      this.#shown.push({ block, html, nodes });
    }
  }

  #shows(block: string, place: number): boolean {
    const shown = this.#shown[place];
    return shown !== undefined && (shown.block === block || shown.html === renderMarkdown(block));
  }
}
