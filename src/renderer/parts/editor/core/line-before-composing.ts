import type { EditorState, Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/**
 * Puts in a line break that what is written at the cursor needs, before it is composed of several keys: one that came
 * along with the first of them would break the composition off, and leave that key in the text.
 */
export const lineBeforeComposing = (isNeeded: (state: EditorState, position: number) => boolean): Extension =>
  EditorView.domEventHandlers({
    compositionstart(_, view) {
      const { empty, head } = view.state.selection.main;
      if (!empty || !isNeeded(view.state, head)) return;
      view.dispatch({ changes: { from: head, insert: '\n' }, selection: { anchor: head + 1 } });
    },
  });
