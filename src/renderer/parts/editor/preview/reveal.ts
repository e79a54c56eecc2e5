import { type EditorState, type Extension, StateEffect, StateField, type Transaction } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

interface Span {
  readonly from: number;
  readonly to: number;
}

interface Reveal {
  readonly focused: boolean;
  readonly pressed: boolean;
  /** Whatever these touch shows as source. */
  readonly spans: readonly Span[];
}

const setFocused = StateEffect.define<boolean>();
const setPressed = StateEffect.define<boolean>();

const reveal = StateField.define<Reveal>({
  create: () => ({ focused: false, pressed: false, spans: [] }),
  update(before, { effects, changes, docChanged, newSelection, selection }) {
    let { focused, pressed } = before;
    for (const effect of effects) {
      if (effect.is(setFocused)) focused = effect.value;
      if (effect.is(setPressed)) pressed = effect.value;
    }
    if (!docChanged && !selection && focused === before.focused && pressed === before.pressed) return before;
    if (!pressed) return { focused, pressed, spans: focused ? newSelection.ranges : [] };
    // Text that turned to source under a held mouse button would move away from the pointer, and select itself.
    const spans = docChanged
      ? before.spans.map(({ from, to }) => ({ from: changes.mapPos(from), to: changes.mapPos(to, 1) }))
      : before.spans;
    return { focused, pressed, spans };
  },
});

const pressTracking = EditorView.domEventHandlers({
  mousedown(event, view) {
    const { defaultView: window } = view.dom.ownerDocument;
    if (event.button !== 0 || !window) return;
    const ends = ['mouseup', 'dragend', 'blur'] as const;
    const release = (): void => {
      for (const end of ends) window.removeEventListener(end, release);
      // The editor sets its selection for the same event, and comes first.
      setTimeout(() => view.dispatch({ effects: setPressed.of(false) }));
    };
    for (const end of ends) window.addEventListener(end, release);
    view.dispatch({ effects: setPressed.of(true) });
  },
});

const knowsFocus = ({ hasFocus, state }: EditorView): boolean => state.field(reveal).focused === hasFocus;

/** The editor does not tell of a new focus where two changes come right after it. */
const missedFocus = EditorView.updateListener.of(({ view }) => {
  if (knowsFocus(view)) return;
  setTimeout(() => {
    if (!knowsFocus(view)) view.dispatch({ effects: setFocused.of(view.hasFocus) });
  });
});

/** Keeps up with where the person works, also while all of the page is source. */
export const revealTracking: Extension = [
  reveal,
  missedFocus,
  EditorView.focusChangeEffect.of((_state, focusing) => setFocused.of(focusing)),
  pressTracking,
];

/** What touches one of these spans shows as source. */
export const revealingSpans = (state: EditorState): readonly Span[] =>
  state.readOnly ? [] : (state.field(reveal, false)?.spans ?? state.selection.ranges);

/**
 * Whether a construct shows as its Markdown source: while the person works in it. A cursor right before or right after
 * it counts, so that no key changes a text that is not on screen.
 */
export const isRevealed = (state: EditorState, from: number, to: number): boolean =>
  revealingSpans(state).some((span) => span.from <= to && span.to >= from);

/** Whether a transaction may have changed what is revealed. */
export const mayReveal = ({ docChanged, startState, state }: Transaction): boolean =>
  docChanged ||
  startState.readOnly !== state.readOnly ||
  startState.field(reveal, false) !== state.field(reveal, false);
