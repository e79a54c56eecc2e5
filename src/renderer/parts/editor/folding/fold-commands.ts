import { foldAll, foldCode, foldEffect, foldKeymap, unfoldEffect } from '@codemirror/language';
import type { EditorState, Line, TransactionSpec } from '@codemirror/state';
import type { Command, EditorView, KeyBinding } from '@codemirror/view';
import { type Fold, foldableBlock, foldBelow } from './foldable.ts';

/** Folds ranges in one step. A cursor in one of them comes out to its first line, so that nobody types out of sight. */
export function fold(state: EditorState, folds: readonly Fold[]): TransactionSpec {
  const { head, anchor } = state.selection.main;
  const around = folds.filter(({ from, to }) => [head, anchor].some((position) => position > from && position <= to));
  return {
    effects: folds.map(({ from, to }) => foldEffect.of({ from, to })),
    ...(around.length && { selection: { anchor: Math.min(...around.map(({ from }) => from)) } }),
  };
}

export function toggleFold(view: EditorView, line: Line): void {
  const folded = foldBelow(view.state, line);
  const block = folded ?? foldableBlock(view.state, line);
  if (block) view.dispatch(folded ? { effects: unfoldEffect.of(folded) } : fold(view.state, [block]));
}

const foldLinesOf =
  (lines: (state: EditorState) => Iterable<Line>): Command =>
  (view) => {
    const { state } = view;
    const folds: Fold[] = [];
    for (const line of lines(state)) {
      const block = foldBelow(state, line) ? null : foldableBlock(state, line);
      if (block) folds.push(block);
    }
    if (folds.length) view.dispatch(fold(state, folds));
    return folds.length > 0;
  };

const foldAtCursor = foldLinesOf(({ doc, selection }) => {
  const starts = selection.ranges.map(({ head }) => doc.lineAt(head).number);
  return [...new Set(starts)].map((number) => doc.line(number));
});

const foldEverything = foldLinesOf(function* ({ doc }) {
  for (let number = 1; number <= doc.lines; number++) yield doc.line(number);
});

const OURS = new Map([
  [foldCode, foldAtCursor],
  [foldAll, foldEverything],
]);

/** The usual keys, for the blocks that fold here. */
export const FOLD_KEYMAP: readonly KeyBinding[] = foldKeymap.map(({ run, ...binding }) => ({
  ...binding,
  run: OURS.get(run!) ?? run!,
}));
