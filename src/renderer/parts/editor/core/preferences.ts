import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete';
import { foldedRanges, unfoldEffect } from '@codemirror/language';
import {
  Compartment,
  type EditorState,
  type Extension,
  StateEffect,
  StateField,
  type TransactionSpec,
} from '@codemirror/state';
import { EditorView, keymap, lineNumbers } from '@codemirror/view';
import { FOLD_KEYMAP, foldedLines, foldingSupport, foldLines } from '../folding/folding.ts';
import { EDITOR_PREFERENCE_DEFAULTS, type EditorOptions, type EditorPreferences } from '../options.ts';
import { headingMarkers } from './heading-markers.ts';

const remember = StateEffect.define<readonly number[]>();

/** Where folded lines begin that were unfolded because folding was switched off. */
const foldMemory = StateField.define<readonly number[]>({
  create: () => [],
  update(lines, { effects, changes }) {
    const replaced = effects.find((effect) => effect.is(remember));
    if (replaced) return replaced.value;
    return lines.length ? lines.map((line) => changes.mapPos(line, 1)) : lines;
  },
});

const folds = ({ foldHeadings, foldLists }: EditorPreferences): boolean => foldHeadings || foldLists;

/** What the person has set about editing, and the folds that depend on it. */
export class Preferences {
  readonly #group = new Compartment();
  readonly #options: Pick<EditorOptions, 'onFoldsChange' | 'onFoldingEnabled'>;
  #values: EditorPreferences;
  #applying = false;
  #reported: readonly number[] = [];

  constructor(options: Pick<EditorOptions, 'preferences' | 'onFoldsChange' | 'onFoldingEnabled'>) {
    this.#options = options;
    this.#values = { ...EDITOR_PREFERENCE_DEFAULTS, ...options.preferences };
  }

  extension(readOnly: boolean): Extension {
    return [foldMemory, this.#group.of(this.#extensions(readOnly)), this.#reportFolds()];
  }

  reconfigure(readOnly: boolean): StateEffect<unknown> {
    return this.#group.reconfigure(this.#extensions(readOnly));
  }

  set(view: EditorView, changes: Partial<EditorPreferences>): void {
    const before = this.#values;
    const values = { ...before, ...changes };
    const keys = Object.keys(EDITOR_PREFERENCE_DEFAULTS) as (keyof EditorPreferences)[];
    if (keys.every((key) => values[key] === before[key])) return;
    this.#values = values;
    const switchedOn = folds(values) && !folds(before);
    const refold = switchedOn ? view.state.field(foldMemory) : [];
    const unfold = folds(before) && !folds(values) ? unfoldAll(view.state) : [];

    this.#applying = true;
    try {
      const forget = refold.length ? [remember.of([])] : [];
      view.dispatch({ effects: [this.reconfigure(view.state.readOnly), ...unfold, ...forget] });
      if (refold.length) {
        foldLines(
          view,
          refold.map((position) => view.state.doc.lineAt(position).number),
        );
      }
    } finally {
      this.#applying = false;
    }
    if (switchedOn && !refold.length) this.#options.onFoldingEnabled?.();
  }

  #extensions(readOnly: boolean): Extension {
    const { lineNumbers: numbered, foldHeadings, foldLists, autoPairBrackets, spellcheck } = this.#values;
    return [
      numbered && !readOnly ? [lineNumbers(), headingMarkers] : [],
      foldingSupport({ headings: foldHeadings, lists: foldLists }),
      folds(this.#values) ? keymap.of(FOLD_KEYMAP) : [],
      autoPairBrackets ? [closeBrackets(), keymap.of(closeBracketsKeymap)] : [],
      EditorView.contentAttributes.of({ spellcheck: String(spellcheck) }),
    ];
  }

  #reportFolds(): Extension {
    const { onFoldsChange } = this.#options;
    if (!onFoldsChange) return [];
    return EditorView.updateListener.of(({ state }) => {
      if (this.#applying || !folds(this.#values)) return;
      const lines = foldedLines(state);
      const same = lines.length === this.#reported.length && lines.every((line, at) => line === this.#reported[at]);
      if (same) return;
      this.#reported = lines;
      onFoldsChange(lines);
    });
  }
}

function unfoldAll(state: EditorState): NonNullable<TransactionSpec['effects']> & readonly StateEffect<unknown>[] {
  const starts = foldedLines(state).map((number) => state.doc.line(number));
  const effects: StateEffect<unknown>[] = [remember.of(starts.map(({ from }) => from))];
  for (const { to: end } of starts) {
    foldedRanges(state).between(end, end, (from, to) => {
      if (from === end) effects.push(unfoldEffect.of({ from, to }));
    });
  }
  return effects;
}
