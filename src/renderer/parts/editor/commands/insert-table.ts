import type { Command } from '@codemirror/view';
import { NEW_TABLE, tableText } from '../tables/table.ts';
import { TableView } from '../tables/table-view.ts';
import { placeForBlock } from './inserts.ts';

/** Inserts an empty table, and puts the cursor into its first cell. */
export const insertTable: Command = (view) => {
  const { state } = view;
  if (state.readOnly || TableView.openIn(view)) return false;
  const { from, gap } = placeForBlock(state);
  const { to, number } = state.doc.lineAt(state.selection.main.head);
  const insert = gap + tableText(NEW_TABLE) + (number < state.doc.lines ? '\n' : '\n\n');
  view.focus();
  view.dispatch({
    changes: { from, to, insert },
    selection: { anchor: from + insert.length },
    userEvent: 'input.format',
    scrollIntoView: true,
  });
  TableView.at(view, from + gap.length)?.cells.select({ row: 0, column: 0 });
  return true;
};
