import { type EditorState, type Extension, type Range, StateField, type Transaction } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import { followParse, reparsed, type Stretch } from './reparsed.ts';
import { mayReveal, revealingSpans } from './reveal.ts';

interface ConstructOptions {
  /**
   * The decorations of the constructs that begin in a stretch, in order. A stretch never cuts a block of the page, and
   * is all of the page's parsed part only once; a decoration's range is what turns to source when it is touched.
   */
  readonly find: (state: EditorState, stretch: Stretch) => readonly Range<Decoration>[];
  /** Whether a transaction changed something else that the decorations depend on. They are then all made anew. */
  readonly changes?: (transaction: Transaction) => boolean;
  /** What is touched by these spans shows as source; usually that is where the person works. */
  readonly sourceSpans?: (state: EditorState) => readonly Stretch[];
  /** The cursor passes over each in one step. */
  readonly atomic?: boolean;
}

interface Drawn {
  readonly found: DecorationSet;
  /** All that were found but those that show as source. */
  readonly shown: DecorationSet;
}

/**
 * Draws constructs that change the height of the page, which the editor must know outside of the visible part too:
 * blocks, and whatever goes over several lines. Each change looks only at the blocks that it touched.
 */
export function constructs({
  find,
  changes = () => false,
  sourceSpans = revealingSpans,
  atomic = false,
}: ConstructOptions): Extension {
  const draw = (state: EditorState, found: DecorationSet): Drawn => ({
    found,
    shown: sourceSpans(state).reduce(
      (shown, { from, to }) => shown.update({ filterFrom: from, filterTo: to, filter: () => false }),
      found,
    ),
  });
  const all = (state: EditorState): DecorationSet =>
    Decoration.set([...find(state, { from: 0, to: state.doc.length })]);

  const field = StateField.define<Drawn>({
    create: (state) => draw(state, all(state)),
    update(before, transaction) {
      const { state } = transaction;
      if (changes(transaction) || transaction.startState.readOnly !== state.readOnly) return draw(state, all(state));
      if (!state.field(reparsed) && !mayReveal(transaction)) return before;
      return draw(state, followParse(before.found, transaction, find));
    },
    provide: (drawn) => [
      EditorView.decorations.from(drawn, ({ shown }) => shown),
      atomic ? EditorView.atomicRanges.of((view) => view.state.field(drawn, false)?.shown ?? Decoration.none) : [],
    ],
  });

  return [reparsed, field];
}
