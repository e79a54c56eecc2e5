import { type Input, Tree, type TreeFragment } from '@lezer/common';

// What is made of an old parse tree and of what was read again around a change.

/** Shorter texts are parsed faster than spliced. */
export const LONG = 20_000;
/** Blocks beside a change that it may concern: what follows a list may become part of it, or a line a heading. */
export const BESIDE = 3;
/** With more parts than this the top of the tree is put in order. */
const MOST_PARTS = 400;

export interface Old {
  readonly tree: Tree;
  /** Up to here the text is the same. */
  readonly sameUntil: number;
  /** From here on the text is the same again, at another distance from the start. */
  readonly sameFrom: number;
  readonly shift: number;
}

/** The tree before one change, if the fragments are what is left of it. */
export function oldTree(fragments: readonly TreeFragment[]): Old | null {
  const [first, second] = fragments;
  if (!first || fragments.length > 2 || first.tree.length < LONG || (second && second.tree !== first.tree)) return null;
  const { tree } = first;
  const before = first.from === 0 && first.offset === 0 ? first : null;
  const after = second ?? (before ? null : first);
  if (after && after.to + after.offset !== tree.length) return null;
  const sameFrom = after?.from ?? Infinity;
  return { tree, sameUntil: before?.to ?? 0, sameFrom, shift: after?.offset ?? 0 };
}

export interface Parts {
  readonly children: Tree[];
  readonly positions: number[];
}

/** A block begins after its indentation, which may be what makes it that block. */
export function lineStart(input: Input, position: number): number {
  let start = position;
  while (start > 0 && input.read(start - 1, start) !== '\n') start--;
  return start;
}

/** Collects the children between two places of a tree, in the largest groups that lie between them. */
export function take(tree: Tree, at: number, from: number, to: number, move: number, into: Parts): void {
  tree.children.forEach((child, index) => {
    const start = at + tree.positions[index]!;
    const end = start + child.length;
    if (!(child instanceof Tree) || end <= from || start >= to) return;
    if (child.type.isAnonymous && (start < from || end > to)) take(child, start, from, to, move, into);
    else {
      into.children.push(child);
      into.positions.push(start + move);
    }
  });
}

/** A block of these parts, in good order however many they are. */
export function blockOf({ type, propValues }: Tree, parts: Parts, length: number): Tree {
  const isMany = parts.children.length > MOST_PARTS;
  const { children, positions } = isMany ? ungrouped(parts) : parts;
  const block = new Tree(type, children, positions, length, propValues);
  return isMany ? block.balance() : block;
}

function ungrouped(parts: Parts): Parts {
  const blocks: Parts = { children: [], positions: [] };
  const add = (child: Tree, position: number): void => {
    if (child.type.isAnonymous) {
      child.children.forEach((inner, index) => inner instanceof Tree && add(inner, position + child.positions[index]!));
    } else {
      blocks.children.push(child);
      blocks.positions.push(position);
    }
  };
  parts.children.forEach((child, index) => add(child, parts.positions[index]!));
  return blocks;
}
