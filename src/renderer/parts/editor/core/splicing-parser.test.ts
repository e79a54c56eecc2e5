import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import type { Tree } from '@lezer/common';
import { expect, test } from 'vitest';
import { markdownLanguage } from './markdown-language.ts';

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
