import { foldable, foldedRanges, syntaxTree } from '@codemirror/language';
import { type EditorState, Facet, type Line } from '@codemirror/state';
import { calloutHeader } from '../../../app/markdown/callout-header.ts';

export interface FoldKinds {
  readonly headings: boolean;
  readonly lists: boolean;
}

/** What folds, beside callouts that say so themselves. */
export const foldKinds = Facet.define<FoldKinds, FoldKinds>({
  combine: ([kinds = { headings: false, lists: false }]) => kinds,
});

export interface Fold {
  readonly from: number;
  readonly to: number;
}

/** A block that folds away below its first line. */
interface FoldableBlock extends Fold {
  /** The name of its node, as in "ATXHeading1". */
  readonly name: string;
}

/** The block that begins on a line, and may be folded. */
export function foldableBlock(state: EditorState, line: Line): FoldableBlock | null {
  const name = blockName(state, line);
  const range = name ? foldable(state, line.from, line.to) : null;
  return name && range ? { name, ...range } : null;
}

function blockName(state: EditorState, { from, text }: Line): string | null {
  const start = from + text.length - text.trimStart().length;
  const kinds = state.facet(foldKinds);
  for (let node = syntaxTree(state).resolveInner(start, 1); node.from === start && node.parent; node = node.parent) {
    const { name } = node;
    if (/^(?:ATX|Setext)Heading/.test(name)) return kinds.headings ? name : null;
    if (name === 'ListItem') return kinds.lists ? name : null;
    if (name === 'Blockquote' && calloutHeader(text)?.fold) return name;
  }
  return null;
}

/** What is folded below a line. */
export function foldBelow(state: EditorState, { to: end }: Line): Fold | null {
  let found: Fold | null = null;
  foldedRanges(state).between(end, end, (from, to) => {
    if (from === end) found = { from, to };
  });
  return found;
}

/** The lines, counted from 1, that start a folded heading or list item. */
export function foldedLines(state: EditorState): readonly number[] {
  const lines: number[] = [];
  for (const cursor = foldedRanges(state).iter(); cursor.value; cursor.next()) {
    const line = state.doc.lineAt(cursor.from);
    if (!calloutHeader(line.text)) lines.push(line.number);
  }
  return lines;
}
