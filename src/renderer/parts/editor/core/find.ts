import { getSearchQuery, openSearchPanel, search, searchKeymap } from '@codemirror/search';
import { EditorState, type Extension } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';

/** The panel's words in the way that the rest of the window writes them. */
const WORDS = {
  next: 'Next',
  previous: 'Previous',
  all: 'Select all',
  'match case': 'Match case',
  regexp: 'Regular expression',
  'by word': 'Whole words',
  replace: 'Replace',
  'replace all': 'Replace all',
  close: 'Close',
};

/** Opens the panel where the word is typed that is to stand in place of another. */
function replace(view: EditorView): boolean {
  openSearchPanel(view);
  if (getSearchQuery(view.state).search)
    view.dom.querySelector<HTMLInputElement>('.cm-search [name=replace]')?.select();
  return true;
}

export const find: Extension = [
  search({ top: true }),
  keymap.of([...searchKeymap, { linux: 'Ctrl-h', win: 'Ctrl-h', run: replace }]),
  EditorState.phrases.of(WORDS),
  // What "Select all" finds is changed in one go.
  EditorState.allowMultipleSelections.of(true),
  EditorView.updateListener.of(({ transactions, view }) => {
    if (transactions.some((transaction) => transaction.isUserEvent('select.search.matches'))) view.focus();
  }),
];
