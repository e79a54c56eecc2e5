import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import type { Tree } from '@lezer/common';
import { expect, test } from 'vitest';
import { markdownLanguage } from './markdown-language.ts';

const WORDS = ['word ', 'words, ', 'über ', 'www', 'end. ', ' ', '  ', '\n'];
const SIGNS = '\n\n|    |- |1. |> |# |**|*|==|~~|`|[[|]]|[|](|)|![|<a b= |<!-- |>|"|\\|&amp|.|@|:'
  .split('|')
  .concat('| a |\n| - |\n');
let seed = 11;
const pick = (most: number): number => (seed = (seed * 48_271) % 2_147_483_647) % most;
const piece = (from: readonly string[]): string => from[pick(from.length)]!;
const text = (pieces: number): string => Array.from({ length: pieces }, () => piece(pick(3) ? WORDS : SIGNS)).join('');

const parsed = (state: EditorState): Tree => ensureSyntaxTree(state, state.doc.length, 60_000)!;
const outline = (state: EditorState): string[] => {
  const nodes: string[] = [];
  parsed(state).iterate({ enter: ({ name, from, to }) => void nodes.push(`${name} ${from}-${to}`) });
  return nodes;
};

test('a text in which somebody typed is parsed as if it had been written so', () => {
  for (let page = 0; page < 60; page++) {
    let state = EditorState.create({ doc: text(200), extensions: markdownLanguage });
    parsed(state);
    for (let run = 0; run < 20; run++) {
      for (state of typedAt(state, pick(state.doc.length + 1))) expectAsWritten(state);
    }
  }
});

test('so is a long one that the parser has yet to finish', () => {
  for (let page = 0; page < 10; page++) {
    const start = text(200);
    const doc = start + '\n\nSome plain words.\n'.repeat(5000);
    let state = EditorState.create({ doc, extensions: markdownLanguage });
    ensureSyntaxTree(state, start.length + 10_000, 60_000);
    for (let run = 0; run < 20; run++) for (state of typedAt(state, pick(start.length))) continue;
    expectAsWritten(state);
  }
});

function* typedAt(state: EditorState, start: number): Generator<EditorState> {
  let at = start;
  for (const insert of ['x', 'w', ' ', 'y', ',', ' ', 'z'].slice(pick(6))) {
    state = state.update({ changes: { from: at++, insert } }).state;
    yield state;
  }
}

function expectAsWritten(state: EditorState): void {
  const fresh = EditorState.create({ doc: state.doc, extensions: markdownLanguage });
  expect(outline(state)).toEqual(outline(fresh));
}
