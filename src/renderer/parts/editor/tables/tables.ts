import type { Extension } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import type { EditorContext } from '../options.ts';
import { constructs } from '../preview/constructs.ts';
import { besideTables } from './beside-table.ts';
import { tableKeys } from './cell-keys.ts';
import { openTableTracking } from './open-table.ts';
import { surroundingsOf } from './surroundings.ts';
import { readTable, tablesIn } from './table.ts';
import { TableWidget } from './table-widget.ts';

/** Draws tables as tables, whose cells are edited in place. */
export const tables = ({ mountTableBar }: Pick<EditorContext, 'mountTableBar'>): Extension => [
  openTableTracking,
  tableKeys,
  besideTables,
  constructs({
    find: (state, { from, to }) =>
      tablesIn(state, from, to).map((node) => {
        const widget = new TableWidget(
          readTable(state, node),
          surroundingsOf(state, node),
          state.readOnly,
          mountTableBar,
        );
        const { from: line, text } = state.doc.lineAt(node.from);
        // What keeps the table in a quote or a list would otherwise take up a line of its own.
        const start = /^[\s>]*$/.test(text.slice(0, node.from - line)) ? Math.max(line, from) : node.from;
        return Decoration.replace({ widget, block: true }).range(start, state.doc.lineAt(node.to).to);
      }),
  }),
];
