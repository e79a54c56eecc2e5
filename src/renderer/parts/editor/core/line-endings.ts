/*
 * Keeps positions in the text stable by treating only the line feed as a line break, so a carriage
 * return stays in the document as the last character of its line. For text that has such
 * characters, a decoration hides them, and three transaction filters look after the cursor,
 * deletions and new lines. Each filter appends a sequential change, whose positions refer to the
 * document after the original transaction.
 */
import { EditorSelection, EditorState, type Extension, type Range, type Text } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import { visibleDecorations } from '../preview/visible.ts';

const RETURN = '\r';
const hidden = Decoration.replace({});

/** One break is one character here, so that positions are those of the shared text. */
export const lineEndings: Extension = [
  EditorState.lineSeparator.of('\n'),
  EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, '\n')),
];

/** For a page whose lines end as on Windows: keeps the second character out of sight, and the cursor before it. */
export const windowsLineEndings = (text: string): Extension =>
  text.includes(RETURN) ? [visibleDecorations(hideReturns), cursorBefore, wholeBreaks, sameBreaks] : [];

/**
 * True between the two halves of a break: in `ab\r\ncd` that is position 3, which `cursorBefore`
 * turns into 2.
 */
const isBehind = (doc: Text, position: number): boolean =>
  doc.sliceString(position - 1, position) === RETURN && doc.lineAt(position).to === position;

const cursorBefore = EditorState.transactionFilter.of((transaction) => {
  const { newDoc, newSelection, selection } = transaction;
  const before = (position: number): number => (isBehind(newDoc, position) ? position - 1 : position);
  // A transaction without a selection of its own, or with one that is already right, goes through
  // untouched.
  if (!selection || newSelection.ranges.every(({ anchor, head }) => before(anchor) === anchor && before(head) === head))
    return transaction;
  const ranges = newSelection.ranges.map(({ anchor, head }) => EditorSelection.range(before(anchor), before(head)));
  return [transaction, { selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true }];
});

/** Whoever deletes one half of a line break means the whole. */
const wholeBreaks = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.isUserEvent('delete')) return transaction;
  const { startState, newDoc, changes } = transaction;
  const halves: { from: number; to: number }[] = [];
  // Backspace at the start of `cd` in `ab\r\ncd` removes the line feed at 3, and the first test
  // adds the return at 2. Deleting forwards from 2 removes the return, and the second test adds
  // the line feed.
  changes.iterChanges((fromA, toA, fromB, toB) => {
    const removed = startState.sliceDoc(fromA, toA);
    if (removed.startsWith('\n') && newDoc.sliceString(fromB - 1, fromB) === RETURN)
      halves.push({ from: fromB - 1, to: fromB });
    if (removed.endsWith(RETURN) && newDoc.sliceString(toB, toB + 1) === '\n') halves.push({ from: toB, to: toB + 1 });
  });
  return halves.length ? [transaction, { changes: halves, sequential: true }] : transaction;
});

/** A new line of such a page ends as its others do. */
const sameBreaks = EditorState.transactionFilter.of((transaction) => {
  const { startState, newDoc, changes } = transaction;
  // The first line decides for the whole page, and only user input is changed.
  if (!transaction.isUserEvent('input') || !startState.doc.line(1).text.endsWith(RETURN)) return transaction;
  const missing: { from: number; insert: string }[] = [];
  changes.iterChanges((_fromA, _toA, fromB, toB) => {
    const inserted = newDoc.sliceString(fromB, toB);
    for (let at = inserted.indexOf('\n'); at >= 0; at = inserted.indexOf('\n', at + 1)) {
      const from = fromB + at;
      // A pasted break that already has its return is not given a second one.
      if (newDoc.sliceString(from - 1, from) !== RETURN) missing.push({ from, insert: RETURN });
    }
  });
  return missing.length ? [transaction, { changes: missing, sequential: true }] : transaction;
});

function hideReturns({ state, visibleRanges }: EditorView): DecorationSet {
  const found: Range<Decoration>[] = [];
  for (const { from, to } of visibleRanges) {
    for (let line = state.doc.lineAt(from); ; line = state.doc.lineAt(line.to + 1)) {
      if (line.text.endsWith(RETURN)) found.push(hidden.range(line.to - 1, line.to));
      // Leaves before `line.to + 1` could point past the end of the document.
      if (line.to >= to) break;
    }
  }
  // The ranges were collected from top to bottom, the order that `Decoration.set` needs when it is
  // not told to sort.
  return Decoration.set(found);
}
