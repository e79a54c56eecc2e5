import { type Input, Parser, type PartialParse, type Tree, type TreeFragment } from '@lezer/common';
import { BESIDE, blockOf, lineStart, type Old, oldTree, type Parts, take } from './splice.ts';
import { withTypedItems } from './typed-items.ts';
import { withTypedWords } from './typed-words.ts';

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
    const old = isWhole ? oldTree(fragments) : null;
    const typed =
      isWhole && (withTypedWords(fragments, input) ?? (old && withTypedItems(this.#parser, input, fragments, old)));
    if (typed) {
      const { length } = typed;
      const stoppedAt = length < input.length ? length : null;
      return { parsedPos: length, stoppedAt, stopAt() {}, advance: () => typed };
    }
    return old
      ? new SplicedParse(this.#parser, input, fragments, old)
      : this.#parser.startParse(input, fragments, ranges);
  }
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
    return blockOf(part, joined, length);
  }
}

/** The start of the first block that the change may concern. */
function startBefore({ tree, sameUntil }: Old, input: Input): number {
  let block = sameUntil > 0 ? tree.topNode.childBefore(sameUntil) : null;
  for (let count = 0; block && count < BESIDE; count++) block = block.prevSibling;
  return block ? lineStart(input, block.from) : 0;
}
