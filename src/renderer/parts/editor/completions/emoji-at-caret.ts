import type { EditorView } from '@codemirror/view';
import { openEmojiPicker } from './emoji-picker.ts';

const GAP = 6;

/** Lets the person pick an emoji below the cursor, for the place where the cursor is. */
export function emojiAtCaret(view: EditorView): void {
  const caret = view.coordsAtPos(view.state.selection.main.head);
  void openEmojiPicker({
    x: caret?.left ?? 80,
    y: caret ? caret.bottom + GAP : 80,
    onClose: () => view.focus(),
    // The cursor has stayed with its text, whatever others have written meanwhile.
    onPick: (emoji) => view.dispatch(view.state.replaceSelection(emoji), { userEvent: 'input.complete' }),
  });
}
