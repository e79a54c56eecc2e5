import { type Completion, type CompletionSource, startCompletion } from '@codemirror/autocomplete';
import type { EditorView } from '@codemirror/view';
import { isInsideCode } from '../media/inside-code.ts';
import type { EditorContext } from '../options.ts';
import { insertSnippet } from './insert-snippet.ts';
import { SLASH_ITEMS } from './slash-items.ts';

export const SLASH = 'slash';

/** Offers what a line can become when it begins with a slash. */
export const slashCompletion =
  (_context: Partial<EditorContext> = {}): CompletionSource =>
  (request) => {
    const { state } = request;
    const typed = request.matchBefore(/\/[\w-]*$/);
    if (!typed || state.sliceDoc(state.doc.lineAt(typed.from).from, typed.from).trim()) return null;
    if (isInsideCode(state, typed.from, typed.to)) return null;
    const query = typed.text.slice(1).toLowerCase();
    const options = SLASH_ITEMS.filter(({ label, keywords }) =>
      `${label} ${keywords}`.toLowerCase().includes(query),
    ).map(({ label, detail, insert }): Completion => ({
      label,
      detail,
      type: SLASH,
      apply: (view, _option, from, to) => take(view, from - 1, to, insert),
    }));
    return options.length ? { from: typed.from + 1, options, filter: false } : null;
  };

function take(view: EditorView, from: number, to: number, insert: (typeof SLASH_ITEMS)[number]['insert']): void {
  if (typeof insert === 'string') {
    insertSnippet(view, from, to, insert);
    if (insert.includes('[[')) startCompletion(view);
    return;
  }
  view.dispatch({ changes: { from, to }, selection: { anchor: from }, userEvent: 'delete' });
  insert(view);
}
