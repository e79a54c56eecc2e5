import { EditorView } from '@codemirror/view';

/**
 * Lets something on the page change its height, and holds the line that the person is writing where it is, as far as
 * what changes stays in sight. (What lies above the visible part never moves it; the editor sees to that.)
 */
export function keepPlace(element: HTMLElement, change: () => void): void {
  const active = document.activeElement;
  const view = active instanceof HTMLElement ? EditorView.findFromDOM(active) : null;
  if (!view?.dom.contains(element)) {
    change();
    return;
  }
  const visible = view.scrollDOM.getBoundingClientRect();
  const above = element.getBoundingClientRect().top - visible.top;
  const before = cursorTop(view);
  change();
  if (before === null || before < visible.top || before > visible.bottom) return;
  view.requestMeasure({
    read: cursorTop,
    write(after) {
      const moved = (after ?? before) - before;
      view.scrollDOM.scrollTop += above < 0 ? moved : Math.min(moved, above);
    },
  });
}

const cursorTop = (view: EditorView): number | null => view.coordsAtPos(view.state.selection.main.head)?.top ?? null;
