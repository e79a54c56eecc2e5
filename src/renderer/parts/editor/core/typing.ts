import { EditorView } from '@codemirror/view';

/**
 * Takes a typed character before the browser puts it into the page by itself. The editor would read it from there and
 * write its line anew, so that a long paragraph would be laid out twice for each key.
 */
export const typing = EditorView.domEventHandlers({
  beforeinput(event, view) {
    const { inputType, isComposing, data: text } = event;
    const { state } = view;
    if (inputType !== 'insertText' || isComposing || !text || view.composing || state.readOnly) return false;
    if (!isAtCursor(view)) return false;
    const { from, to } = state.selection.main;
    const insert = () => state.update(state.replaceSelection(text), { userEvent: 'input.type', scrollIntoView: true });
    const handled = state.facet(EditorView.inputHandler).some((handle) => handle(view, from, to, text, insert));
    if (!handled) view.dispatch(insert());
    return true;
  },
});

/** Something else than the editor may have moved the browser's cursor a moment ago. */
function isAtCursor(view: EditorView): boolean {
  const { anchor, head } = view.state.selection.main;
  const selection = view.dom.ownerDocument.getSelection();
  return (
    selection?.anchorNode != null &&
    selection.focusNode != null &&
    view.posAtDOM(selection.anchorNode, selection.anchorOffset) === anchor &&
    view.posAtDOM(selection.focusNode, selection.focusOffset) === head
  );
}
