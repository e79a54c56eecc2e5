/*
 * Keeps the starts of lines that are to be folded until the syntax tree reaches past their blocks.
 * A new request replaces the list and gives the parser a limited time; what remains is carried
 * through edits and tried again whenever the tree changes.
 */
import { forceParsing, syntaxTree } from '@codemirror/language';
import type { EditorView, ViewUpdate } from '@codemirror/view';
import { type Fold, foldableBlock, foldBelow } from './foldable.ts';
import { fold } from './fold-commands.ts';

const PARSE_MS = 500;

/** Folds lines that the parser may not have reached yet, each as soon as its block is known to its end. */
export class FoldWaiter {
  readonly #view: EditorView;
  /** Where the lines begin. */
  #waiting: readonly number[] = [];
  #queued = false;
  #destroyed = false;

  constructor(view: EditorView) {
    this.#view = view;
  }

  fold(starts: readonly number[]): void {
    this.#waiting = starts;
    if (!starts.length) return;
    forceParsing(this.#view, this.#view.state.doc.length, PARSE_MS);
    this.#foldKnown();
  }

  update({ changes, startState, state }: ViewUpdate): void {
    if (!this.#waiting.length) return;
    // With 1, text inserted right at a start pushes the start on.
    this.#waiting = this.#waiting.map((start) => changes.mapPos(start, 1));
    if (this.#queued || syntaxTree(startState) === syntaxTree(state)) return;
    this.#queued = true;
    // A view takes no dispatch during an update, so the folding comes after it, once for several
    // updates.
    queueMicrotask(() => {
      this.#queued = false;
      this.#foldKnown();
    });
  }

  destroy(): void {
    this.#destroyed = true;
  }

  #foldKnown(): void {
    if (this.#destroyed) return;
    const { state } = this.#view;
    const parsed = syntaxTree(state).length;
    const folds: Fold[] = [];
    this.#waiting = this.#waiting.filter((start) => {
      const line = state.doc.lineAt(start);
      const block = foldBelow(state, line) ? null : foldableBlock(state, line);
      // With 5000 of 9000 characters parsed, a block that ends at 5000 may still grow and waits;
      // one that ends at 4200 folds now.
      if (parsed < state.doc.length && (block?.to ?? line.to) >= parsed) return true;
      if (block) folds.push(block);
      return false;
    });
    if (folds.length) this.#view.dispatch(fold(state, folds));
  }
}
