import { type ChangeDesc, type Extension, Facet, Prec } from '@codemirror/state';
import { type EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';

/** The table that has the focus: what is typed in it goes into the page with the next `save`. */
export interface OpenTable {
  save(): void;
  follow(changes: ChangeDesc): void;
}

const present = Facet.define<true, boolean>({ combine: (values) => values.length > 0 });

class Tracking {
  table: OpenTable | null = null;
  readonly #view: EditorView;

  constructor(view: EditorView) {
    this.#view = view;
    window.addEventListener('pagehide', this.#save);
  }

  update({ docChanged, changes }: ViewUpdate): void {
    if (docChanged) this.table?.follow(changes);
  }

  destroy(): void {
    window.removeEventListener('pagehide', this.#save);
    // The whole editor ends, and not the preview alone: what is saved later would get nowhere.
    if (this.#view.state.facet(present)) this.#save();
  }

  readonly #save = (): void => this.table?.save();
}

const plugin = ViewPlugin.fromClass(Tracking);

/** Ends before all other plugins, so that what passes changes on is still there for the last one. */
export const openTableTracking: Extension = [present.of(true), Prec.highest(plugin)];

export const openTable = (view: EditorView): OpenTable | null => view.plugin(plugin)?.table ?? null;

export function setOpenTable(view: EditorView, table: OpenTable | null): void {
  const tracking = view.plugin(plugin);
  if (tracking) tracking.table = table;
}
