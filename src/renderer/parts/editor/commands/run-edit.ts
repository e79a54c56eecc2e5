import { EditorState } from '@codemirror/state';
import type { Command } from '@codemirror/view';
import { markdownLanguage } from '../core/markdown-language.ts';
import { TableView } from '../tables/table-view.ts';
import type { Edit } from './edit.ts';

/** Does an edit where somebody works: at the editor's selection, or in the cell of a table. */
export const runInText =
  (edit: Edit): Command =>
  (view) => {
    const table = TableView.openIn(view);
    return table ? editCell(table, edit) : runInPage(edit)(view);
  };

/** Does an edit that only makes sense between the lines of a page. */
export const runInPage =
  (edit: Edit): Command =>
  (view) => {
    // The editor's own cursor is somewhere else then.
    if (view.state.readOnly || TableView.openIn(view)) return false;
    const spec = edit(view.state);
    if (spec) view.dispatch(spec, { userEvent: 'input.format', scrollIntoView: true });
    view.focus();
    return spec !== null;
  };

function editCell(table: TableView, edit: Edit): boolean {
  table.resume();
  const { cells } = table;
  const { cell, selected } = cells;
  if (!cell || !selected) return false;
  const { anchor, head } = selected;
  const state = EditorState.create({
    doc: cell.textContent,
    selection: { anchor, head },
    extensions: markdownLanguage,
  });
  const spec = edit(state);
  if (!spec) return false;
  const { doc, selection } = state.update(spec).state;
  cell.textContent = doc.toString();
  cells.select({ ...selected, anchor: selection.main.anchor, head: selection.main.head });
  table.noteTyping();
  return true;
}
