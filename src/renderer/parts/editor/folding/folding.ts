/*
 * Puts together the folding of an editor: the fold state with its placeholder, the buttons, and
 * two waiters that fold lines once they are parsed. One waiter serves foldLines, the other folds
 * callouts when the text first arrives. Edits that would hide a new line in a fold open that fold
 * in the same transaction.
 */
import { codeFolding, foldedRanges, unfoldEffect } from '@codemirror/language';
import { EditorState, type Extension, type StateEffect, Transaction } from '@codemirror/state';
import { type EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { calloutHeader } from '../../../app/markdown/callout-header.ts';
import { type FoldKinds, foldKinds } from './foldable.ts';
import { foldIndicators } from './fold-indicators.ts';
import { FoldWaiter } from './fold-waiter.ts';

export { FOLD_KEYMAP } from './fold-commands.ts';
export { foldedLines } from './foldable.ts';

/** Folds headings, list items, and callouts that say so. */
export const foldingSupport = (kinds: FoldKinds): Extension => [foldKinds.of(kinds), folding];

/** Folds the blocks that start on these lines, which count from 1. */
export function foldLines(view: EditorView, lines: readonly number[]): void {
  const { doc } = view.state;
  const { headings, lists } = view.state.facet(foldKinds);
  // Line numbers may be older than the text, and doc.line throws for one that does not exist.
  const known = lines.filter((line) => line >= 1 && line <= doc.lines);
  // With both kinds off an empty list goes in, which also drops what still waits from an earlier
  // call.
  view.plugin(asked)?.fold(headings || lists ? known.map((line) => doc.line(line).from) : []);
}

/**
 * Apart from the waiter below, because each call of fold replaces the whole list of its waiter.
 */
const asked = ViewPlugin.define((view) => new FoldWaiter(view));

/** Folds the callouts that a page wants folded, once, when the page's text is there. */
const foldedAtFirst = ViewPlugin.define((view) => {
  const waiter = new FoldWaiter(view);
  let opened = false;
  const open = (): void => {
    opened = true;
    // The view is still being built or updated here, so both the reading of its state and the
    // folding wait for the microtask.
    queueMicrotask(() => waiter.fold(closedCallouts(view.state)));
  };
  if (view.state.doc.length) open();
  return {
    update(update: ViewUpdate) {
      waiter.update(update);
      if (opened || !update.state.doc.length) return;
      // Text that came with a user event was put in by somebody, so its callouts stay open, now
      // and later.
      if (update.transactions.some((transaction) => transaction.annotation(Transaction.userEvent))) opened = true;
      else open();
    },
    destroy: () => waiter.destroy(),
  };
});

function closedCallouts({ doc }: EditorState): readonly number[] {
  const starts: number[] = [];
  let start = 0;
  for (const line of doc.iterLines()) {
    if (calloutHeader(line)?.fold === '-') starts.push(start);
    // One more for the line break: after "ab" at 0 the next line starts at 3.
    start += line.length + 1;
  }
  return starts;
}

/** A new line at the end of a folded one would come between it and what belongs to it, out of sight. */
const unfoldBrokenLines = EditorState.transactionExtender.of(({ startState, changes, docChanged }) => {
  if (!docChanged) return null;
  const effects: StateEffect<unknown>[] = [];
  changes.iterChanges((start, _end, _newStart, _newEnd, inserted) => {
    if (inserted.lines === 1) return;
    foldedRanges(startState).between(start, start, (from, to) => {
      // Effects count in the text after the change. A line break inserted at 10 turns a fold from
      // 10 to 50 into 11 to 51, and unfoldEffect needs exactly these ends.
      if (from === start) effects.push(unfoldEffect.of({ from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) }));
    });
  });
  return effects.length ? { effects } : null;
});

const folding: Extension = [
  codeFolding({
    placeholderDOM(_view, unfold) {
      const placeholder = document.createElement('span');
      placeholder.className = 'cvl-fold-placeholder';
      placeholder.textContent = '…';
      placeholder.title = 'Unfold';
      placeholder.addEventListener('click', unfold);
      return placeholder;
    },
  }),
  asked,
  foldedAtFirst,
  foldIndicators,
  unfoldBrokenLines,
];
