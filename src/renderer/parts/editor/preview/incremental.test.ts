/*
 * Checks block and formula tracking against a search of the whole page. Random pages are edited
 * step by step, once with the clock standing still and once with the parser running short of time,
 * and after each edit the kept results have to equal fresh ones. A second table of cases fixes
 * which dollar signs make a formula.
 */
import { ensureSyntaxTree, syntaxTree } from '@codemirror/language';
import { EditorState, type Range, RangeSet, RangeValue, StateField } from '@codemirror/state';
import { expect, test, vi } from 'vitest';
import { markdownLanguage } from '../core/markdown-language.ts';
import { findMath, mathOf, mathTracking } from './math-ranges.ts';
import { followParse, reparsed, type Stretch } from './reparsed.ts';

class Block extends RangeValue {
  readonly name: string;
  constructor(name: string) {
    super();
    this.name = name;
  }
}

/**
 * The two end anchors keep out the parts of a construct, such as TableRow and TaskMarker.
 */
const KINDS = /Heading|FencedCode|Table$|Paragraph|Task$/;

function find(state: EditorState, { from, to }: Stretch): readonly Range<Block>[] {
  const found: Range<Block>[] = [];
  syntaxTree(state).iterate({
    from,
    to,
    enter: ({ name, from: start, to: end }) => {
      if (KINDS.test(name) && start >= from && start < to && end > start) found.push(new Block(name).range(start, end));
    },
  });
  return found;
}

const blocks = StateField.define<RangeSet<Block>>({
  create: (state) => RangeSet.of([...find(state, { from: 0, to: state.doc.length })], true),
  update: (before, transaction) => followParse(before, transaction, find),
});

const listed = (set: RangeSet<Block>): string[] => {
  const all: string[] = [];
  // The end only has to lie past any page made here. Sorting the strings makes the comparison
  // independent of the order in which equal positions were added.
  set.between(0, 1e9, (from, to, { name }) => void all.push(`${from}-${to} ${name}`));
  return all.toSorted();
};

const PIECES = [
  '# ',
  '\n',
  '\n\n',
  '```\n',
  '> ',
  '- ',
  'word',
  '| a | b |\n| - | - |\n',
  '$',
  '$$',
  'x',
  '===\n',
  '  ',
  '1. ',
];
let seed = 11;
/**
 * A fixed seed gives the same pages in each run, so a failure can be repeated. The first pick from
 * the 14 pieces is 11 * 48271 = 530981, and 530981 % 14 = 3, the code fence.
 */
const pick = (most: number): number => (seed = (seed * 48_271) % 2_147_483_647) % most;
const text = (pieces: number): string => Array.from({ length: pieces }, () => PIECES[pick(PIECES.length)]).join('');

test.each([
  ['at leisure', 0],
  ['with no time for a whole parse', 8],
])('what is found block by block, edit after edit, is what is found in the whole page: %s', (_case, step) => {
  let now = 0;
  let busy = false;
  // Time moves only while an edit is applied, by one step per reading. With 8 the parser soon uses
  // up its time; with 0 it never does.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (now += busy ? step : 0));
  for (let page = 0; page < 40; page++) {
    let state = EditorState.create({ doc: text(120), extensions: [markdownLanguage, reparsed, blocks, mathTracking] });
    for (let edit = 0; edit < 25; edit++) {
      const from = pick(state.doc.length + 1);
      const to = Math.min(state.doc.length, from + pick(12));
      busy = true;
      state = state.update({ changes: { from, to, insert: text(pick(4)) } }).state;
      busy = false;
      const { length } = ensureSyntaxTree(state, state.doc.length, 60_000)!;
      state = state.update({}).state; // takes in what there was no time for
      expect(listed(state.field(blocks))).toEqual(listed(RangeSet.of([...find(state, { from: 0, to: length })], true)));
      expect(mathOf(state)).toEqual(findMath(state.doc.toString()));
    }
  }
  clock.mockRestore();
});

// In the second case the pattern takes "$5 and a$", which the S before it rules out, and the
// search goes on after that match, so "$b$" is not found either.
test.each([
  ['from $5 to $6', []],
  ['US$5 and a$b$', []],
  ['one $x$ and $x + y$.', ['x', 'x + y']],
  ['$$x$$', ['x']],
  ['$$\n a\n+ b\n$$ and $c$', ['a\n+ b', 'c']],
  ['$ x$ $x $', []],
])('the formulas of %j', (source, formulas) => {
  expect(findMath(source).map(({ tex }) => tex)).toEqual(formulas);
});
