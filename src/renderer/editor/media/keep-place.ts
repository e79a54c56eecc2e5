import { EditorView } from '@codemirror/view';

/**
 * Lets something on the page change its height, and holds the line that the person is writing where it is. (What stands
 * above the visible part never moves it; the editor sees to that.)
 */
export function keepPlace(element: HTMLElement, change: () => void): void {
  const active = document.activeElement;
  const view = active instanceof HTMLElement ? EditorView.findFromDOM(active) : null;
  const before = view?.dom.contains(element) ? cursorTop(view) : null;
  change();
  if (!view || before === null) return;
  view.requestMeasure({
    read: cursorTop,
    write(after) {
      if (after !== null) view.scrollDOM.scrollTop += after - before;
    },
  });
}

/** Null while the cursor is out of sight. */
function cursorTop(view: EditorView): number | null {
  const { top, bottom } = view.scrollDOM.getBoundingClientRect();
  const cursor = view.coordsAtPos(view.state.selection.main.head);
  return cursor && cursor.bottom > top && cursor.top < bottom ? cursor.top : null;
}
