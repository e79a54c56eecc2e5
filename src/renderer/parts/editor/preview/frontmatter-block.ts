import { EditorSelection, EditorState, type Extension, StateField, type Transaction } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import { frontmatterEnd } from '../core/frontmatter.ts';
import { lineBeforeComposing } from '../core/line-before-composing.ts';

const hide = ({ doc }: EditorState): DecorationSet => {
  const end = frontmatterEnd(doc);
  if (!end) return Decoration.none;
  // Up to the end of its last line: with the line break it would take an empty line after it along.
  return Decoration.set(Decoration.replace({ block: true }).range(0, doc.lineAt(end - 1).to));
};

const block = StateField.define<DecorationSet>({
  create: hide,
  update: (before, { docChanged, state }) => (docChanged ? hide(state) : before),
  provide: (field) => [
    EditorView.decorations.from(field),
    EditorView.atomicRanges.of((view) => view.state.field(field, false) ?? Decoration.none),
  ],
});

const BY_HAND = ['input', 'delete', 'move', 'select'];
const isByHand = (transaction: Transaction): boolean => BY_HAND.some((event) => transaction.isUserEvent(event));

/** What the person does on the page neither changes the block nor gets into it; programs and other editors may. */
const changes = EditorState.changeFilter.of((transaction) => {
  const end = frontmatterEnd(transaction.startState.doc);
  // Begins before the start, so that it covers what is inserted right there.
  return !end || !isByHand(transaction) || [-1, end];
});

const hasNoLineAfter = ({ doc }: EditorState): boolean =>
  frontmatterEnd(doc) === doc.length && doc.line(doc.lines).length > 0;

/** Without a line of its own, the first word would become part of the block's last line, and end it. */
const firstLine = EditorState.transactionFilter.of((transaction) => {
  const { startState, docChanged } = transaction;
  if (!docChanged || !isByHand(transaction) || !hasNoLineAfter(startState)) return transaction;
  return [{ changes: { from: startState.doc.length, insert: '\n' } }, transaction];
});

const selection = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.selection || !isByHand(transaction)) return transaction;
  const end = transaction.changes.mapPos(frontmatterEnd(transaction.startState.doc), -1);
  const { ranges, mainIndex } = transaction.newSelection;
  if (ranges.every((range) => range.from >= end)) return transaction;
  const moved = ranges.map(({ anchor, head }) => EditorSelection.range(Math.max(anchor, end), Math.max(head, end)));
  return [transaction, { selection: EditorSelection.create(moved, mainIndex), sequential: true }];
});

/** A page's frontmatter has a place of its own in the window; on the page it is out of sight and out of reach. */
export const frontmatterBlock: Extension = [block, changes, firstLine, lineBeforeComposing(hasNoLineAfter), selection];
