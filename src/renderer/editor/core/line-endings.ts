import { EditorSelection, EditorState, type Extension, type Range, type Text } from '@codemirror/state';
import { Decoration, EditorView } from '@codemirror/view';
import { visibleDecorations } from '../preview/visible.ts';

const RETURN = '\r';

/** One break is one character here, so that positions are those of the shared text. */
export const lineEndings: Extension = [
  EditorState.lineSeparator.of('\n'),
  EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, '\n')),
];

/** For a page whose lines end as on Windows: keeps the second character out of sight, and the cursor before it. */
export const windowsLineEndings = (text: string): Extension =>
  text.includes(RETURN)
    ? [
        visibleDecorations((view) => returns(view, (at) => Decoration.replace({}).range(at, at + 1))),
        EditorView.atomicRanges.of((view) =>
          returns(view, (at) => Decoration.mark({}).range(at, Math.min(at + 2, view.state.doc.length))),
        ),
        cursorBefore,
      ]
    : [];

const isBehind = (doc: Text, position: number): boolean =>
  doc.sliceString(position - 1, position) === RETURN && doc.lineAt(position).to === position;

const cursorBefore = EditorState.transactionFilter.of((transaction) => {
  const { newDoc, newSelection, selection } = transaction;
  const before = (position: number): number => (isBehind(newDoc, position) ? position - 1 : position);
  if (!selection || newSelection.ranges.every(({ anchor, head }) => before(anchor) === anchor && before(head) === head))
    return transaction;
  const ranges = newSelection.ranges.map(({ anchor, head }) => EditorSelection.range(before(anchor), before(head)));
  return [transaction, { selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true }];
});

function returns(view: EditorView, decorate: (at: number) => Range<Decoration>) {
  const found: Range<Decoration>[] = [];
  for (const { from, to } of view.visibleRanges) {
    for (let line = view.state.doc.lineAt(from); ; line = view.state.doc.lineAt(line.to + 1)) {
      if (line.text.endsWith(RETURN)) found.push(decorate(line.to - 1));
      if (line.to >= to) break;
    }
  }
  return Decoration.set(found);
}
