import type { Extension } from '@codemirror/state';
import { drawSelection, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';

const PHASE_MS = 600;

/**
 * The cursor and the selection. The cursor blinks by a timer: while an animation runs, as the editor's own blinking is
 * one, the browser draws on its beat alone, and a typed letter waits for the next one instead of being drawn at once.
 */
export const cursor: Extension = [
  drawSelection(),
  EditorView.theme({
    '.cm-cursorLayer': { animation: 'none !important' },
    '@media (prefers-reduced-motion: no-preference)': { '.cm-cursorLayer[data-dark]': { opacity: 0 } },
  }),
  ViewPlugin.define((view) => {
    let timer: ReturnType<typeof setInterval> | undefined;
    const layer = (): Element | null => view.scrollDOM.querySelector(':scope > .cm-cursorLayer');
    const restart = (): void => {
      clearInterval(timer);
      layer()?.removeAttribute('data-dark');
      if (view.hasFocus) timer = setInterval(() => layer()?.toggleAttribute('data-dark'), PHASE_MS);
    };
    return {
      update({ selectionSet, focusChanged }: ViewUpdate) {
        if (selectionSet || focusChanged) restart();
      },
      destroy: () => clearInterval(timer),
    };
  }),
];
