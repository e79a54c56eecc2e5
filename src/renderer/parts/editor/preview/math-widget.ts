/*
 * Shows a formula drawn by KaTeX in place of its source. The element is handed over empty and
 * filled once the library is there; after that the edit slot is added, if editing is possible. A
 * press on the formula puts the cursor into its source, and the slot selects all of its TeX.
 * Positions are read from the element at that moment, because earlier edits may have moved it.
 */
import { type EditorView, WidgetType } from '@codemirror/view';
import { isInBlockEditSlot, mountBlockEditSlot } from '../controls/block-edit-slot.ts';
import { watchSize } from '../media/measure.ts';
import type { BlockEditContent, Mount, Teardown } from '../options.ts';
import { mathBetween } from './math-ranges.ts';

/** Loaded with the first formula of the window: it is a third of the editor, and most pages have none. */
let katex: typeof import('katex').default | undefined;

/**
 * An entry also says that the element is still in use: destroy removes it, and late work checks
 * for it.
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
    // Only whether editing is possible counts. Comparing the functions themselves could redraw a
    // formula for a new but equivalent one.
    const sameEditing = Boolean(other.#mountEdit) === Boolean(this.#mountEdit);
    return other.#tex === this.#tex && other.#display === this.#display && sameEditing;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element: HTMLElement = document.createElement(this.#display ? 'div' : 'span');
    element.className = this.#display ? 'cvl-math cvl-math-block' : 'cvl-math';
    element.addEventListener('mousedown', (event) => {
      if (event.button !== 0 || event.shiftKey || isInBlockEditSlot(event)) return;
      event.preventDefault();
      // Just inside the opening delimiter: for a formula at 10, that is 12 after "$$" and 11 after
      // "$".
      view.dispatch({ selection: { anchor: view.posAtDOM(element) + this.#delimiter.length } });
      view.focus();
    });
    const ends = [watchSize(view, element)];
    teardowns.set(element, ends);
    // Drawing replaces all that the element holds, so the button comes after it.
    void this.#render(element).then(() => {
      // The element may have been destroyed during loading, and a slot mounted then would never be
      // torn down.
      if (!this.#mountEdit || !teardowns.has(element)) return;
      ends.push(mountBlockEditSlot(element, this.#mountEdit, () => selectTex(view, element)));
    });
    return element;
  }

  override destroy(element: HTMLElement): void {
    for (const end of teardowns.get(element) ?? []) end();
    teardowns.delete(element);
  }

  get #delimiter(): string {
    return this.#display ? '$$' : '$';
  }

  async #render(element: HTMLElement): Promise<void> {
    try {
      katex ??= (await import('katex')).default;
      // Bad TeX has to throw, so that it ends in the catch like a failed import and the source is
      // shown instead. The promise therefore still resolves, and the edit slot is added to a
      // faulty formula too.
      katex.render(this.#tex, element, { displayMode: this.#display, throwOnError: true });
    } catch {
      element.classList.add('cvl-math-error');
      element.textContent = this.#delimiter + this.#tex + this.#delimiter;
    }
  }
}

function selectTex(view: EditorView, element: HTMLElement): void {
  const start = view.posAtDOM(element);
  // The search also returns a formula that merely ends here, hence the check of its start.
  const range = mathBetween(view.state, start, start).find(({ from, display }) => display && from === start);
  if (!range) return;
  // The blanks inside the delimiters stay out: "$$ x $$" at 10 has its TeX at 13, so 13 to 14 is
  // selected.
  view.dispatch({ selection: { anchor: range.texStart, head: range.texStart + range.tex.length } });
  view.focus();
}
