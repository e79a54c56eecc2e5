import { type ChangeDesc, type EditorState, type Extension, Facet, Prec } from '@codemirror/state';
import { type EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { revealingSpans } from '../preview/reveal.ts';

/** The table in which somebody works: what is typed there goes into the page with the next `save`. */
export interface OpenTable {
  save(): void;
  follow(changes: ChangeDesc): void;
  followCursor(): void;
  /** The editor was given the focus, which belongs to the cell that it came from. */
  takeFocus(): void;
}

const present = Facet.define<true, boolean>({ combine: (values) => values.length > 0 });

/**
 * Whether the editor's cursor turns what it touches to source. It learns a moment late that the focus went to a cell, and
 * a cursor that followed at once would take the table away.
 */
export const showsSource = (state: EditorState): boolean => revealingSpans(state).length > 0;

class Tracking {
  /** Stays open while a menu or another part of the window has the focus. */
  table: OpenTable | null = null;
  pressed = false;
  readonly #view: EditorView;

  constructor(view: EditorView) {
    this.#view = view;
    window.addEventListener('pagehide', this.#save);
    document.addEventListener('selectionchange', this.#followCursor);
  }

  update({ docChanged, changes, focusChanged, startState, state, view }: ViewUpdate): void {
    if (docChanged) this.table?.follow(changes);
    if (focusChanged && view.hasFocus) this.table = null;
    if (showsSource(startState) && !showsSource(state)) queueMicrotask(this.#followCursor);
  }

  destroy(): void {
    window.removeEventListener('pagehide', this.#save);
    document.removeEventListener('selectionchange', this.#followCursor);
    // The whole editor ends, and not the preview alone: what is saved later would get nowhere.
    if (this.#view.state.facet(present)) this.#save();
  }

  readonly #save = (): void => this.table?.save();
  readonly #followCursor = (): void => this.table?.followCursor();
}

const plugin = ViewPlugin.fromClass(Tracking, {
  eventObservers: {
    mousedown() {
      this.pressed = true;
      setTimeout(() => (this.pressed = false));
    },
    focus() {
      if (!this.pressed) this.table?.takeFocus();
    },
  },
});

/** Ends before all other plugins, so that what passes changes on is still there for the last one. */
export const openTableTracking: Extension = [present.of(true), Prec.highest(plugin)];

export const openTable = (view: EditorView): OpenTable | null => view.plugin(plugin)?.table ?? null;

export function setOpenTable(view: EditorView, table: OpenTable | null): void {
  const tracking = view.plugin(plugin);
  if (tracking) tracking.table = table;
}
