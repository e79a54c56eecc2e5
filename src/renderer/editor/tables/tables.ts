/*
 * Finds the tables in a range of the document and replaces the source of each with a widget, next
 * to the key bindings and the tracking of the focused table.
 */
import type { Extension } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import type { EditorContext } from '../options.ts';
import { constructs } from '../preview/constructs.ts';
import { tableKeys } from './cell-keys.ts';
import { openTableTracking } from './open-table.ts';
import { readTable, tablesIn } from './table.ts';
import { TableWidget } from './table-widget.ts';

/** Draws tables as tables, whose cells are edited in place. */
export const tables = ({ mountTableBar }: Pick<EditorContext, 'mountTableBar'>): Extension => [
  openTableTracking,
  tableKeys,
  constructs({
    find: (state, { from, to }) =>
      tablesIn(state, from, to).map((node) => {
        // Made afresh from the text each time; the widget's comparison and update decide whether
        // the drawn element stays.
        const widget = new TableWidget(readTable(state, node), state.readOnly, mountTableBar);
        return Decoration.replace({ widget, block: true }).range(node.from, node.to);
      }),
  }),
];
