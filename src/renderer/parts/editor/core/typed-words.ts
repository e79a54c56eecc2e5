import { type Input, Tree, TreeBuffer, type TreeFragment } from '@lezer/common';

/** Farther than this nobody looks for the end of a word. */
const FAR = 64;
const BEFORE = / \p{L}+(?:[.,]? )?$/u;
const TYPED = /^(?:\p{L}+ ?| )$/u;
const AFTER = /^ ?\p{L}*[.,]?[ \n]/u;

interface Typed {
  readonly before: Tree;
  /** The blocks that were typed in, as they are now. */
  readonly blocks: { readonly from: number; readonly to: number };
}
const typed = new WeakMap<Tree, Typed>();

/** The blocks in which two parse trees differ, where that is known from how the second one was made of the first. */
export function blocksTypedIn(before: Tree, after: Tree): Typed['blocks'] | null {
  const found = typed.get(after);
  return found?.before === before ? found.blocks : null;
}
export const noteTyped = (after: Tree, change: Typed): unknown => typed.set(after, change);

/**
 * The parse tree of a text in which somebody typed letters or a blank among plain words: the tree from before, with
 * room for them. There no mark and no address begins, ends or changes, so that even the paragraph that they stand in
 * need not be read again, which may be a very long one. Null wherever that is not certain.
 */
export function withTypedWords(fragments: readonly TreeFragment[], input: Input): Tree | null {
  const [first, second] = fragments;
  if (!first || first.from > 0 || first.offset > 0 || fragments.length > 2) return null;
  const { tree: before, to: from } = first;
  const to = second?.from ?? input.length;
  const length = to - from;
  if (length <= 0 || length > FAR || !isOnlyMore(before, from, length, second, input)) return null;

  const left = input.read(Math.max(0, from - FAR), from);
  const words = input.read(from, to);
  const right = `${input.read(to, Math.min(input.length, to + FAR))}\n`;
  if (!BEFORE.test(left) || !TYPED.test(words) || !AFTER.test(right)) return null;
  // Two blanks may break the line.
  if (/ {2}/.test(left.slice(-1) + words + right[0]!)) return null;
  const block = before.resolveInner(from, -1);
  if (block.name !== 'Paragraph' && block.name !== 'Task') return null;
  const after = widen(before, from, length);
  noteTyped(after, { before, blocks: { from: block.from, to: block.to + length } });
  return after;
}

/** Whether nothing went from the text for what came. A tree of all of it must be known to be finished. */
function isOnlyMore(tree: Tree, from: number, length: number, rest: TreeFragment | undefined, input: Input): boolean {
  const isWhole = tree.length + length === input.length;
  if (!rest) return isWhole;
  return rest.tree === tree && rest.from + rest.offset === from && isWhole !== rest.openEnd;
}

/** The blocks that end right at the position grow too: what is typed at the end of a paragraph belongs to it. */
function widen(tree: Tree, at: number, by: number): Tree {
  const children: (Tree | TreeBuffer)[] = [];
  const positions: number[] = [];
  const add = (child: Tree | TreeBuffer, start: number): void => {
    children.push(child);
    positions.push(start < at ? start : start + by);
  };
  tree.children.forEach((child, index) => {
    const start = tree.positions[index]!;
    const inside = at - start;
    if (inside <= 0 || inside > child.length) add(child, start);
    else if (child instanceof Tree) add(widen(child, inside, by), start);
    else for (const [part, partStart] of halves(child, inside)) add(part, start + partStart);
  });
  return new Tree(tree.type, children, positions, tree.length + by, tree.propValues);
}

/** The nodes before and after a position that is in none of them, each half with its start. */
function halves({ buffer, set }: TreeBuffer, at: number): readonly (readonly [TreeBuffer, number])[] {
  // Four numbers tell a node: its type, start and end, and where in the buffer its children end.
  let middle = 0;
  while (middle < buffer.length && buffer[middle + 1]! < at) middle = buffer[middle + 3]!;
  return [buffer.subarray(0, middle), buffer.subarray(middle)].flatMap((half, index) => {
    if (!half.length) return [];
    const start = half[1]!;
    const less = [0, start, start, index ? middle : 0];
    const nodes = half.map((value, place) => value - less[place % 4]!);
    let end = 0;
    for (let node = 0; node < nodes.length; node = nodes[node + 3]!) end = nodes[node + 2]!;
    return [[new TreeBuffer(nodes, end, set), start] as const];
  });
}
