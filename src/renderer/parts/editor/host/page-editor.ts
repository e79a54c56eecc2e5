/*
 * Wraps an editor handle in the calls that the window makes on it. Most go straight to the handle
 * or to a command on its view; going to a line and revealing text set the selection themselves,
 * scroll to it and take the focus.
 */
import { SearchCursor } from '@codemirror/search';
import { EditorView } from '@codemirror/view';
import { HIGHLIGHT_COLORS } from '@corvelane/protocol/model/pages/highlights';
import type { PageEditor } from '../../../app/sessions/page-editor.ts';
import { activeFormats, removeHighlight, runCommand, setHighlight } from '../commands/commands.ts';
import { typeText } from '../core/typing.ts';
import { editorRedo, editorUndo } from '../core/undo.ts';
import type { EditorHandle } from '../options.ts';

/** What the window's toolbars, menus and panels do with an editor. */
export function pageEditor(editor: EditorHandle): PageEditor {
  const { view } = editor;
  return {
    hasFocus: () => view.hasFocus,
    focus: () => view.focus(),
    setSourceMode: (on) => editor.setSourceMode(on),
    setReadOnly: (on) => editor.setReadOnly(on),
    activeFormats: () => activeFormats(view.state),
    exec(key) {
      if (key === 'undo') editorUndo(view);
      else if (key === 'redo') editorRedo(view);
      else runCommand(view, key);
    },
    // A name that is not among the known colours is passed on as null.
    setHighlight: (name) =>
      void setHighlight(view, HIGHLIGHT_COLORS.find((color) => color.name === name)?.name ?? null),
    removeHighlight: () => void removeHighlight(view),
    typeText(text) {
      // Goes by code points, so an emoji made of two code units is typed whole.
      for (const letter of text) typeText(view, letter, true);
    },
    insertFiles: (files) => editor.insertFiles(files),
    goToLine(line) {
      const { doc } = view.state;
      view.dispatch({
        selection: { anchor: doc.line(Math.max(1, Math.min(line, doc.lines))).from },
        scrollIntoView: true,
      });
      view.focus();
    },
    // Stops at the first text that is found, so the order of the list is the order of preference.
    revealText: (texts) => texts.some((text) => text !== '' && reveal(view, text)),
  };
}

function reveal(view: EditorView, text: string): boolean {
  const lowerCase = (part: string): string => part.toLowerCase();
  // The cursor applies lowerCase to the query as well, so case does not matter.
  const match = new SearchCursor(view.state.doc, text, 0, view.state.doc.length, lowerCase).next();
  if (match.done) return false;
  const { from, to } = match.value;
  view.dispatch({ selection: { anchor: from, head: to }, effects: EditorView.scrollIntoView(from, { y: 'center' }) });
  view.focus();
  return true;
}
