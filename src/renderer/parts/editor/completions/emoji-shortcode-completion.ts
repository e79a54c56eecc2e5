import {
  closeCompletion,
  type Completion,
  type CompletionSource,
  selectedCompletion,
  selectedCompletionIndex,
} from '@codemirror/autocomplete';
import { type Extension, Prec } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { isInsideCode } from '../media/inside-code.ts';
import type { EditorContext } from '../options.ts';
import { EMOJI_SHORTCODES } from './emoji-shortcodes.ts';
import { insertSnippet } from './insert-snippet.ts';

const EMOJI = 'emoji';

/** Offers emoji for a name after a colon. */
export const emojiShortcodeCompletion =
  (_context: Partial<EditorContext> = {}): CompletionSource =>
  (request) => {
    const typed = request.matchBefore(/:[a-z0-9-]{2,}$/);
    if (!typed || isInsideCode(request.state, typed.from, typed.to)) return null;
    const options = EMOJI_SHORTCODES.filter(([name]) => name.includes(typed.text.slice(1))).map(
      ([name, emoji]): Completion => ({
        label: `:${name}:`,
        detail: emoji,
        type: EMOJI,
        apply: (view, _option, from, to) => insertSnippet(view, from, to, emoji),
      }),
    );
    return options.length ? { from: typed.from, options, filter: false } : null;
  };

/** A line that ends with a time, as 10:00, goes on to the next at Enter: its emoji must be chosen from the list. */
export const emojiAfterTime = (): Extension =>
  Prec.highest(
    EditorView.domEventHandlers({
      keydown({ key }, view) {
        const { state } = view;
        if (key !== 'Enter' || selectedCompletion(state)?.type !== EMOJI || selectedCompletionIndex(state)) return;
        const { head } = state.selection.main;
        if (/\d:\d+$/.test(state.sliceDoc(state.doc.lineAt(head).from, head))) closeCompletion(view);
      },
    }),
  );
