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
  #shown: { html: string; nodes: ChildNode[] }[] = [];

  constructor() {
    effect(() => this.#show(splitBlocks(this.text()).map((block) => renderMarkdown(block))));
  }

  #show(blocks: string[]): void {
    const changed = blocks.findIndex((html, place) => html !== this.#shown[place]?.html);
    const kept = changed < 0 ? blocks.length : changed;
    for (const { nodes } of this.#shown.splice(kept)) for (const node of nodes) node.remove();
    for (const html of blocks.slice(kept)) {
      const template = document.createElement('template');
      template.innerHTML = html; // cleaned by the rules for prose
      const nodes = Array.from(template.content.childNodes);
      this.#host.append(...nodes);
      this.#shown.push({ html, nodes });
    }
  }
}
