import type { EditorView } from '@codemirror/view';
import type { Teardown } from '../options.ts';

/** Tells the editor whenever an element inside it changes its size. */
export function watchSize(view: EditorView, element: HTMLElement): Teardown {
  if (typeof ResizeObserver === 'undefined') return () => {};
  const observer = new ResizeObserver(() => {
    if (element.isConnected) view.requestMeasure();
    else observer.disconnect();
  });
  observer.observe(element);
  return () => observer.disconnect();
}

/** The same for pictures and players, whose size is known once they have loaded or failed. */
export function measureOnLoad(view: EditorView, element: HTMLElement): Teardown {
  const events = ['load', 'loadedmetadata', 'error'];
  const measure = (): void => view.requestMeasure();
  const stopWatching = watchSize(view, element);
  for (const event of events) element.addEventListener(event, measure, { once: true });
  return () => {
    stopWatching();
    for (const event of events) element.removeEventListener(event, measure);
  };
}
