import { getIndentUnit, indentString } from '@codemirror/language';
import type { EditorState, Extension } from '@codemirror/state';
import { type Command, EditorView, keymap } from '@codemirror/view';
import { isInsideCode } from '../media/inside-code.ts';
import { htmlToMarkdown } from './html-to-markdown.ts';

/** Makes Markdown of what is copied from the web or an office program. */
export const paste = (): Extension => [
  EditorView.domEventHandlers({
    paste({ clipboardData }, view) {
      const markdown = clipboardData && markdownOf(clipboardData, view.state);
      if (!markdown) return false;
      insert(view, markdown);
      return true;
    },
  }),
  keymap.of([{ key: 'Mod-Shift-v', run: pastePlainText, preventDefault: true }]),
];

function markdownOf(clipboard: DataTransfer, state: EditorState): string | null {
  const html = clipboard.getData('text/html');
  // Text copied from a code editor is code, however it is coloured.
  if (!html || state.readOnly || clipboard.files.length || clipboard.types.includes('vscode-editor-data')) return null;
  const { from, to } = state.selection.main;
  if (isInsideCode(state, from, to)) return null;
  return htmlToMarkdown(html, {
    unit: getIndentUnit(state),
    of: (columns) => indentString(state, columns),
  });
}

const pastePlainText: Command = (view) => {
  if (view.state.readOnly) return false;
  void navigator.clipboard.readText().then(
    (text) => text && !view.state.readOnly && insert(view, text.replace(/\r\n?/g, '\n')),
    (error: unknown) => console.warn('The clipboard could not be read', error),
  );
  return true;
};

const insert = (view: EditorView, text: string): void =>
  view.dispatch(view.state.replaceSelection(text), { userEvent: 'input.paste', scrollIntoView: true });
