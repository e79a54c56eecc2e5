import { syntaxTree } from '@codemirror/language';
import {
  type EditorState,
  type Range,
  type RangeSet,
  type RangeValue,
  StateField,
  type Transaction,
} from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { blocksTypedIn } from '../core/typed-words.ts';

export interface Stretch {
  readonly from: number;
  readonly to: number;
}

/** Where the last transaction changed the parse tree: whole blocks of the new document, null for nowhere. */
export const reparsed = StateField.define<Stretch | null>({
  create: (state) => ({ from: 0, to: syntaxTree(state).length }),
  update: (_before, transaction) => changedBlocks(transaction),
  compare: (a, b) => a === b,
});

/**
 * The parser takes over every block that a change left alone, so the first block after the change that it took over
 * ends the stretch. Usually that is the next one; after an opening fence it may be the end of the page.
 */
function changedBlocks({ startState, state, changes, docChanged }: Transaction): Stretch | null {
  const before = syntaxTree(startState).topNode;
  const after = syntaxTree(state).topNode;
  if (before.tree === after.tree) return null;
  const typedIn = blocksTypedIn(syntaxTree(startState), syntaxTree(state));
  if (typedIn) return typedIn;
  // A parse that reached the end of the page also settles what stands right there.
  const parsedTo = after.to < state.doc.length ? after.to : state.doc.length + 1;
  if (!docChanged) return { from: before.lastChild?.from ?? 0, to: parsedTo };

  let from = state.doc.length;
  let oldFrom = startState.doc.length;
  let oldEnd = 0;
  let end = 0;
  changes.iterChangedRanges((fromA, toA, fromB, toB) => {
    from = Math.min(from, fromB);
    oldFrom = Math.min(oldFrom, fromA);
    oldEnd = Math.max(oldEnd, toA);
    end = Math.max(end, toB);
  });
  from = Math.min(from, changes.mapPos(blockAt(before, oldFrom)?.from ?? oldFrom, -1));
  from = Math.min(from, blockAt(after, from)?.from ?? from);
  const shift = end - oldEnd;
  for (let block = after.childAfter(end); block; block = block.nextSibling) {
    if (block.from > end && before.childAfter(block.from - shift)?.tree === block.tree) return { from, to: block.from };
  }
  // What the parser has yet to reach keeps its decorations until then.
  return { from, to: Math.max(from, parsedTo) };
}

/** The block at a position, or the one that ends right before it. */
const blockAt = (top: SyntaxNode, position: number): SyntaxNode | null => top.childBefore(position + 1);

/**
 * Keeps ranges that were found in the parse tree in step with it. `find` answers those that begin in a stretch; none of
 * them may hold other blocks, as a list does.
 */
export function followParse<Value extends RangeValue>(
  before: RangeSet<Value>,
  { changes, state }: Transaction,
  find: (state: EditorState, stretch: Stretch) => readonly Range<Value>[],
): RangeSet<Value> {
  const stretch = state.field(reparsed);
  const mapped = before.map(changes);
  if (!stretch) return mapped;
  const { from, to } = stretch;
  const outside = (start: number): boolean => start < from || start >= to;
  return mapped.update({ filterFrom: from, filterTo: to, filter: outside, add: find(state, stretch) });
}
