import { redo, undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';

/** Its code is there already when an editor is on screen. */
export function stepIn(editor: HTMLElement, direction: 'undo' | 'redo'): void {
  const view = EditorView.findFromDOM(editor);
  if (view) (direction === 'undo' ? undo : redo)(view);
}
