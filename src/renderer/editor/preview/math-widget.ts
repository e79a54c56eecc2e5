/*
 * Draws TeX with KaTeX inside the editor, inline or as a block, and leads a click or an edit back
 * to the source text. Each element's clean-up functions are gathered when it is built and run when
 * it is destroyed. Positions are looked up at the moment of use, since text before the formula may
 * have changed since it was drawn.
 */
import { type EditorView, WidgetType } from '@codemirror/view';
import katex from 'katex';
import { isInBlockEditSlot, mountBlockEditSlot } from '../controls/block-edit-slot.ts';
import { watchSize } from '../media/measure.ts';
import type { BlockEditContent, Mount, Teardown } from '../options.ts';
import { mathBetween } from './math-ranges.ts';

/**
 * Keyed by element, not kept on the widget: the editor may keep an element for a later, equal
 * widget, and destroy then runs on that one.
 */
const teardowns = new WeakMap<HTMLElement, readonly Teardown[]>();

export class MathWidget extends WidgetType {
  readonly #tex: string;
  readonly #display: boolean;
  readonly #mountEdit: Mount<BlockEditContent> | undefined;

  constructor(tex: string, display: boolean, mountEdit?: Mount<BlockEditContent>) {
    super();
    this.#tex = tex;
    this.#display = display;
    this.#mountEdit = mountEdit;
  }

  override eq(other: MathWidget): boolean {
    // Only the presence of an edit mount counts, so a new function alone does not redraw the
    // formula.
    const sameEditing = Boolean(other.#mountEdit) === Boolean(this.#mountEdit);
    return other.#tex === this.#tex && other.#display === this.#display && sameEditing;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element: HTMLElement = document.createElement(this.#display ? 'div' : 'span');
    element.className = this.#display ? 'cvl-math cvl-math-block' : 'cvl-math';
    this.#render(element);
    element.addEventListener('mousedown', (event) => {
      if (event.button !== 0 || event.shiftKey || isInBlockEditSlot(event)) return;
      event.preventDefault();
      // Puts the cursor just behind the opening delimiter: with the formula at 10, that is 11
      // inline and 12 for a block.
      view.dispatch({ selection: { anchor: view.posAtDOM(element) + this.#delimiter.length } });
      view.focus();
    });
    const ends = [watchSize(view, element)];
    if (this.#mountEdit) ends.push(mountBlockEditSlot(element, this.#mountEdit, () => selectTex(view, element)));
    teardowns.set(element, ends);
    return element;
  }

  override destroy(element: HTMLElement): void {
    for (const end of teardowns.get(element) ?? []) end();
  }

  get #delimiter(): string {
    return this.#display ? '$$' : '$';
  }

  #render(element: HTMLElement): void {
    try {
      // KaTeX has to throw here, or the catch that shows the source with its delimiters would not
      // run.
      katex.render(this.#tex, element, { displayMode: this.#display, throwOnError: true });
    } catch {
      element.classList.add('cvl-math-error');
      element.textContent = this.#delimiter + this.#tex + this.#delimiter;
    }
  }
}

function selectTex(view: EditorView, element: HTMLElement): void {
  const start = view.posAtDOM(element);
  // Only display maths that starts exactly at the element counts; otherwise the selection stays as
  // it is.
  const range = mathBetween(view.state, start, start).find(({ from, display }) => display && from === start);
  if (!range) return;
  view.dispatch({ selection: { anchor: range.texStart, head: range.texStart + range.tex.length } });
  view.focus();
}
