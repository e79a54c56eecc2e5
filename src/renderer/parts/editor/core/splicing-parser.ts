import { type Input, Parser, type PartialParse, Tree, type TreeFragment } from '@lezer/common';
import { withTypedWords } from './typed-words.ts';

/** Shorter texts are parsed faster than spliced. */
const LONG = 20_000;
/** Blocks beside a change that it may concern: what follows a list may become part of it, or a line a heading. */
const BESIDE = 3;
/** With more parts than this the top of the tree is put in order. */
const MOST_PARTS = 400;

/**
 * Parses a long page again only around a change. The Markdown parser takes over the blocks that a change left alone,
 * but one by one, and then orders all of them anew: in a book that takes longer than a key may. Here they are taken over
 * in the groups that they stand in, from where the parser is back on its old way.
 */
export class SplicingParser extends Parser {
  readonly #parser: Parser;

  constructor(parser: Parser) {
    super();
    this.#parser = parser;
  }

  createParse(
    input: Input,
    fragments: readonly TreeFragment[],
    ranges: readonly { from: number; to: number }[],
  ): PartialParse {
    const isWhole = ranges.length === 1 && ranges[0]!.from === 0;
    const typed = isWhole && withTypedWords(fragments, input);
    if (typed) {
      const { length } = typed;
      const stoppedAt = length < input.length ? length : null;
      return { parsedPos: length, stoppedAt, stopAt() {}, advance: () => typed };
    }
    const old = isWhole && oldTree(fragments);
    return old
      ? new SplicedParse(this.#parser, input, fragments, old)
      : this.#parser.startParse(input, fragments, ranges);
  }
}

interface Old {
  readonly tree: Tree;
  /** Up to here the text is the same. */
  readonly sameUntil: number;
  /** From here on the text is the same again, at another distance from the start. */
  readonly sameFrom: number;
  readonly shift: number;
}

/** The tree before one change, if the fragments are what is left of it. */
function oldTree(fragments: readonly TreeFragment[]): Old | null {
  const [first, second] = fragments;
  if (!first || fragments.length > 2 || first.tree.length < LONG || (second && second.tree !== first.tree)) return null;
  const { tree } = first;
  const before = first.from === 0 && first.offset === 0 ? first : null;
  const after = second ?? (before ? null : first);
  if (after && after.to + after.offset !== tree.length) return null;
  const sameFrom = after?.from ?? Infinity;
  return { tree, sameUntil: before?.to ?? 0, sameFrom, shift: after?.offset ?? 0 };
}

class SplicedParse implements PartialParse {
  readonly #parser: Parser;
  readonly #input: Input;
  readonly #fragments: readonly TreeFragment[];
  #old: Old;
  #start: number;
  /** How many unchanged blocks after the change are read, to see whether they come out the same. */
  #ahead = BESIDE;
  /** Whether the part that is being read ends in unchanged text, where the old tree may go on. */
  #meets = false;
  #part: PartialParse | null = null;
  stoppedAt: number | null = null;

  constructor(parser: Parser, input: Input, fragments: readonly TreeFragment[], old: Old) {
    this.#parser = parser;
    this.#input = input;
    this.#fragments = fragments;
    this.#old = old;
    this.#start = startBefore(old, input);
  }

  get parsedPos(): number {
    return this.#part?.parsedPos ?? this.#start;
  }

  /** The few blocks at a change are read to their end all the same: to stop there would lose all that comes after. */
  stopAt(position: number): void {
    this.stoppedAt = position;
    if (!this.#meets || this.#ahead > BESIDE) this.#part?.stopAt(position);
  }

  advance(): Tree | null {
    this.#part ??= this.#parseOn();
    const part = this.#part.advance();
    if (!part) return null;
    this.#part = null;
    const whole = this.#meets ? this.#splice(part) : null;
    if (!whole && (!this.#meets || this.#isStopped)) return this.#join(part, part.length, null);
    if (!whole) this.#ahead *= 8;
    else if (whole.length >= this.#target) return whole;
    else {
      // The old tree did not reach as far as is wanted now.
      this.#old = { tree: whole, sameUntil: whole.length, sameFrom: Infinity, shift: 0 };
      this.#start = startBefore(this.#old, this.#input);
    }
    return null;
  }

  get #target(): number {
    return Math.min(this.stoppedAt ?? Infinity, this.#input.length);
  }

  get #isStopped(): boolean {
    return this.#ahead > BESIDE && this.stoppedAt !== null && this.stoppedAt < this.#input.length;
  }

  #parseOn(): PartialParse {
    const { tree, sameFrom, shift } = this.#old;
    let block = Number.isFinite(sameFrom) ? tree.topNode.childAfter(sameFrom + shift) : null;
    for (let count = 0; block && count < this.#ahead; count++) block = block.nextSibling;
    this.#meets = block !== null;
    const to = block ? lineStart(this.#input, block.from - shift) : this.#input.length;
    const part = this.#parser.startParse(this.#input, this.#fragments, [{ from: this.#start, to }]);
    if (this.stoppedAt !== null && this.stoppedAt < to && (!this.#meets || this.#ahead > BESIDE))
      part.stopAt(this.stoppedAt);
    return part;
  }

  /** Null when no block after the change came out as it was. */
  #splice(part: Tree): Tree | null {
    const { tree, sameFrom, shift } = this.#old;
    // The last one may have been cut short by the end of what was read.
    for (let block = part.topNode.lastChild?.prevSibling; block; block = block.prevSibling) {
      const from = this.#start + block.from;
      if (from < sameFrom) return null;
      const before = tree.topNode.childAfter(from + shift);
      if (before?.from !== from + shift || before.tree !== block.tree) continue;
      return this.#join(part, block.to, before.nextSibling?.from ?? tree.length);
    }
    return null;
  }

  /** The old blocks before the part, its own up to `end`, and the old ones from `next` on. */
  #join(part: Tree, end: number, next: number | null): Tree {
    const { tree, shift } = this.#old;
    const joined: Parts = { children: [], positions: [] };
    take(tree, 0, 0, this.#start, 0, joined);
    take(part, 0, 0, end, this.#start, joined);
    if (next !== null) take(tree, 0, next, tree.length, -shift, joined);
    const length = next === null ? this.#start + part.length : tree.length - shift;
    const { children, positions } = joined.children.length > MOST_PARTS ? ungrouped(joined) : joined;
    const whole = new Tree(part.type, children, positions, length);
    return children.length > MOST_PARTS ? whole.balance() : whole;
  }
}

interface Parts {
  readonly children: Tree[];
  readonly positions: number[];
}

/** The start of the first block that the change may concern. */
function startBefore({ tree, sameUntil }: Old, input: Input): number {
  let block = sameUntil > 0 ? tree.topNode.childBefore(sameUntil) : null;
  for (let count = 0; block && count < BESIDE; count++) block = block.prevSibling;
  return block ? lineStart(input, block.from) : 0;
}

/** A block begins after its indentation, which may be what makes it that block. */
function lineStart(input: Input, position: number): number {
  let start = position;
  while (start > 0 && input.read(start - 1, start) !== '\n') start--;
  return start;
}

/** Collects the children between two places of a tree, in the largest groups that lie between them. */
function take(tree: Tree, at: number, from: number, to: number, move: number, into: Parts): void {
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
