import { syntaxTree } from '@codemirror/language';
import { EditorState, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { TableView } from './table-view.ts';

function isInTable(state: EditorState, position: number): boolean {
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, -1);
  while (node && node.name !== 'Table') node = node.parent;
  return node !== null;
}

/** Markdown takes a line right below a table for its next row. Other text gets the empty line that it needs. */
const apart = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, startState: state } = transaction;
  if (!docChanged || !transaction.isUserEvent('input')) return transaction;
  let start = -1;
  transaction.changes.iterChanges((from, to, _from, _to, inserted) => {
    const line = state.doc.lineAt(from);
    if (from !== to || line.length > 0 || line.number === 1 || !/^[^\n|]/.test(inserted.sliceString(0, 1))) return;
    const above = state.doc.line(line.number - 1);
    if (isInTable(state, above.to)) start = from;
  });
  return start < 0 ? transaction : [{ changes: { from: start, insert: '\n' } }, transaction];
});

/** The editor would put the cursor before the table's first row or behind its last, where a word breaks it. */
const presses = EditorView.domEventHandlers({
  mousedown(event, view) {
    const { target, button, clientY } = event;
    if (button !== 0 || (target !== view.contentDOM && target !== view.scrollDOM) || view.state.readOnly) return false;
    const beside = [...view.contentDOM.querySelectorAll('.cvl-table')].find((dom) => {
      const { top, bottom } = dom.getBoundingClientRect();
      return top <= clientY && clientY <= bottom;
    });
    const table = beside && TableView.of(beside);
    if (!table) return false;
    event.preventDefault();
    table.pressBeside(event);
    return true;
  },
});

/** Keeps what is written next to a table out of it. */
export const besideTables: Extension = [apart, presses];
