/*
 * Gives each visible line of a list its indent, and marks the characters before its text. The walk
 * over the list items fills a map of lines and a list of bullets, which are then turned into one
 * set of decorations. Items are entered from the outside in, so a nested item overwrites what its
 * parent noted for the same line.
 */
import type { EditorState, Line, Range } from '@codemirror/state';
import { Decoration, type DecorationSet, type EditorView } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { eachBlock } from './each-block.ts';
import { visibleDecorations } from './visible.ts';

const bullet = Decoration.mark({ class: 'cvl-bullet' });

/** By how much a line's text is set in, and the part before its text, which stands in that room. */
interface ListLine {
  readonly indent: number;
  /**
   * A position in the document, not a length. It equals the line's start when nothing stands
   * before the text.
   */
  readonly prefix: number;
  readonly done: boolean;
}

const taskMarker = (item: SyntaxNode): SyntaxNode | null => item.getChild('Task')?.getChild('TaskMarker') ?? null;
const leadingSpace = ({ text }: Line): number => text.length - text.trimStart().length;

/** Sets the lines of lists in, so that the second line of an item begins below its first word. */
export const listLines = visibleDecorations((view) => {
  const lines = new Map<number, ListLine>();
  const bullets: Range<Decoration>[] = [];
  for (const { from, to } of view.visibleRanges) findLines(view, from, to, lines, bullets);
  return dress(lines, bullets);
});

function findLines(
  { state }: EditorView,
  from: number,
  to: number,
  lines: Map<number, ListLine>,
  bullets: Range<Decoration>[],
): void {
  let level = 0;
  eachBlock(
    state,
    { from, to },
    ({ name, node }) => {
      if (name !== 'ListItem') return;
      level++;
      const task = taskMarker(node);
      const done = task !== null && /x/i.test(state.sliceDoc(task.from, task.to));
      // A task's box hangs in the margin, where a bullet needs room.
      const indent = task ? level - 1 : level;
      // Cut to the visible range, so that a long item does not cost a pass over all its lines.
      for (const line of linesBetween(state, Math.max(from, node.from), Math.min(to, node.to)))
        lines.set(line.from, { indent, prefix: line.from + leadingSpace(line), done });
      const mark = node.getChild('ListMark');
      if (!mark || task) return;
      const first = state.doc.lineAt(mark.from);
      const afterMark = first.text.slice(mark.to - first.from);
      // For "- a" above "  - b", the second mark is 6 to 7 and " b" follows, so the text starts at
      // 7 + 2 - 1 = 8.
      const textStart = mark.to + afterMark.length - afterMark.trimStart().length;
      // The item's first line may lie above the visible range; it has no entry then and gets none.
      if (lines.has(first.from)) lines.set(first.from, { indent, prefix: textStart, done });
      if (node.parent?.name === 'BulletList') bullets.push(bullet.range(mark.from, mark.to));
    },
    ({ name }) => {
      if (name === 'ListItem') level--;
    },
  );
}

function* linesBetween({ doc }: EditorState, from: number, to: number): Generator<Line> {
  // Yields at least one line, even for an empty stretch. The check against the last line matters
  // because asking for a line past the end throws.
  for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
    yield line;
    if (line.to >= to || line.number === doc.lines) return;
  }
}

function dress(lines: ReadonlyMap<number, ListLine>, bullets: readonly Range<Decoration>[]): DecorationSet {
  const ranges: Range<Decoration>[] = [...bullets];
  for (const [from, { indent, prefix, done }] of lines) {
    const style = `--cvl-list-level: ${indent}`;
    ranges.push(
      Decoration.line({ class: done ? 'cvl-list-line cvl-task-done' : 'cvl-list-line', attributes: { style } }).range(
        from,
      ),
    );
    // CodeMirror refuses empty mark decorations.
    if (prefix > from) ranges.push(Decoration.mark({ class: 'cvl-list-prefix' }).range(from, prefix));
  }
  // Bullets come first and the map is in order of insertion, so the set has to sort.
  return Decoration.set(ranges, true);
}
