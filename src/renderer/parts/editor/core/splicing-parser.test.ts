import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import type { Tree } from '@lezer/common';
import { expect, test } from 'vitest';
import { markdownLanguage } from './markdown-language.ts';
import { blocksTypedIn } from './typed-words.ts';

const PIECES = [
  '# One\n',
  '\n',
  '\n\n',
  '```\n',
  '~~~\n',
  '> quote\n',
  '- item\n',
  '  ',
  '    ',
  'word ',
  '| a |\n| - |\n',
  '**bold** ',
  '===\n',
  '1. first\n',
  '<div>\n',
  '---\n',
  '[[Page]] ',
];
let seed = 5;
const pick = (most: number): number => (seed = (seed * 48_271) % 2_147_483_647) % most;
const text = (pieces: number): string => Array.from({ length: pieces }, () => PIECES[pick(PIECES.length)]).join('');

const outline = (tree: Tree): string[] => {
  const nodes: string[] = [];
  tree.iterate({ enter: ({ name, from, to }) => void nodes.push(`${name} ${from}-${to}`) });
  return nodes;
};
const parsed = (state: EditorState): Tree => ensureSyntaxTree(state, state.doc.length, 60_000)!;

test('a page that was edited is parsed as if it had been written so', () => {
  for (let page = 0; page < 5; page++) {
    let state = EditorState.create({ doc: text(6000), extensions: markdownLanguage });
    parsed(state);
    state = state.update({}).state;
    for (let edit = 0; edit < 20; edit++) {
      const from = pick(state.doc.length + 1);
      const to = Math.min(state.doc.length, from + pick(30));
      state = state.update({ changes: { from, to, insert: text(pick(3)) } }).state;
      const fresh = EditorState.create({ doc: state.doc, extensions: markdownLanguage });
      expect(outline(parsed(state))).toEqual(outline(parsed(fresh)));
    }
  }
});

test('so is a long list, of which only the items around a change are read', () => {
  const ITEMS = [
    '- plain words\n',
    '- [ ] a task\n',
    '  - **inner**\n',
    '  more of it\n',
    '- `code`\n  1. first\n',
    '- a\n\n',
  ];
  for (const mark of ['-', '1.']) {
    const list = Array.from({ length: 3000 }, () => ITEMS[pick(ITEMS.length)]).join('');
    const doc = `Before.\n\n${mark === '-' ? list : list.replaceAll(/^- /gm, '1. ')}\nAfter.\n`;
    let state = EditorState.create({ doc, extensions: markdownLanguage });
    parsed(state);
    state = state.update({}).state;
    for (let edit = 0; edit < 12; edit++) {
      const from = pick(state.doc.length + 1);
      const to = Math.min(state.doc.length, from + (pick(3) ? 0 : pick(30)));
      const insert = ['x', '**', '\n- new', '\n', '', `${mark} `, text(1)][pick(7)]!;
      state = state.update({ changes: { from, to, insert } }).state;
      const fresh = EditorState.create({ doc: state.doc, extensions: markdownLanguage });
      expect(outline(parsed(state))).toEqual(outline(parsed(fresh)));
    }
  }
});

test('a key in a long list changes the items around it, not all of them', () => {
  let state = EditorState.create({ doc: '- plain words\n'.repeat(3000), extensions: markdownLanguage });
  const before = parsed(state);
  state = state.update({}).state;
  state = state.update({ changes: { from: 20_000, insert: '**' } }).state;
  const { from, to } = blocksTypedIn(before, parsed(state))!;
  expect(to - from).toBeLessThan(150);
});
