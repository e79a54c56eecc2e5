import type { EditorView } from '@codemirror/view';

/** Stands in a snippet where the cursor goes. */
const CARET_MARK = '§';

/** Puts a snippet in place of a text, with the cursor at its mark, or after it when it has none. */
export function insertSnippet(view: EditorView, from: number, to: number, snippet: string): void {
  const insert = snippet.replace(CARET_MARK, '');
  const mark = snippet.indexOf(CARET_MARK);
  view.dispatch({
    changes: { from, to, insert },
    selection: { anchor: from + (mark < 0 ? insert.length : mark) },
    userEvent: 'input.complete',
    scrollIntoView: true,
  });
}
