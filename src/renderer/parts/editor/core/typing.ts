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
    typeText(view, text, !staysInSight(view));
    return true;
  },
});

/** Puts in what comes from the keyboard, so that brackets close as they do for every typed one. */
export function typeText(view: EditorView, text: string, scrollIntoView: boolean): void {
  const { state } = view;
  const { from, to } = state.selection.main;
  const insert = () => state.update(state.replaceSelection(text), { userEvent: 'input.type', scrollIntoView });
  const handled = state.facet(EditorView.inputHandler).some((handle) => handle(view, from, to, text, insert));
  if (!handled) view.dispatch(insert());
}

/** A word that ends nearer to the edge than this may go to the next line with its next letter. */
const LONG_WORD_PX = 200;

/**
 * Whether the cursor stays in sight without scrolling. To make sure of that, the editor would measure the page a second
 * time before each letter is drawn.
 */
function staysInSight({ dom, scrollDOM, contentDOM, defaultLineHeight }: EditorView): boolean {
  const cursor = scrollDOM.querySelector(':scope > .cm-cursorLayer > .cm-cursor-primary')?.getBoundingClientRect();
  if (!cursor) return false;
  const inSight = (y: number): boolean => dom.contains(dom.ownerDocument.elementFromPoint(cursor.left, y));
  const mayWrap = contentDOM.getBoundingClientRect().right - cursor.left < LONG_WORD_PX;
  return inSight(cursor.top) && inSight(cursor.bottom + (mayWrap ? defaultLineHeight : 0));
}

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
