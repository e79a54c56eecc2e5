import { syntaxTree } from '@codemirror/language';
import { EditorState, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { lineBeforeComposing } from '../core/line-before-composing.ts';
import { TableView } from './table-view.ts';

function isInTable(state: EditorState, position: number): boolean {
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, -1);
  while (node && node.name !== 'Table') node = node.parent;
  return node !== null;
}

/** Whether what is written at a position would become a table's next row. */
function wouldJoinTable(state: EditorState, position: number): boolean {
  const line = state.doc.lineAt(position);
  return line.length === 0 && line.number > 1 && isInTable(state, state.doc.line(line.number - 1).to);
}

/** Markdown takes a line right below a table for its next row. Other text gets the empty line that it needs. */
const apart = EditorState.transactionFilter.of((transaction) => {
  const { docChanged, startState: state } = transaction;
  if (!docChanged || !transaction.isUserEvent('input')) return transaction;
  let start = -1;
  transaction.changes.iterChanges((from, to, _from, _to, inserted) => {
    if (from === to && /^[^\n|]/.test(inserted.sliceString(0, 1)) && wouldJoinTable(state, from)) start = from;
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
export const besideTables: Extension = [apart, lineBeforeComposing(wouldJoinTable), presses];
