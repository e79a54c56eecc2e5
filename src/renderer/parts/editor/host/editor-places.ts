import { Service } from '@angular/core';
import type { StateEffect } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

interface Place {
  readonly anchor: number;
  readonly head: number;
  readonly scroll: StateEffect<unknown>;
}

/** Where somebody was in the pages of each pane, so that a tab shows what it showed before. */
@Service()
export class EditorPlaces {
  readonly #places = new Map<string, Place>();

  /** Follows an editor from now on, and gives back how to remember where it is. */
  follow(view: EditorView, islandId: string): (path: string) => void {
    let scroll = view.scrollSnapshot();
    // An element that has left the window does not know how far it was scrolled.
    const note = (): void => void (scroll = view.scrollSnapshot());
    view.scrollDOM.addEventListener('scroll', note, { passive: true });
    return (path) => {
      if (view.dom.isConnected) note();
      const { anchor, head } = view.state.selection.main;
      this.#places.set(keyOf(islandId, path), { anchor, head, scroll });
    };
  }

  returnTo(view: EditorView, islandId: string, path: string): void {
    const place = this.#places.get(keyOf(islandId, path));
    if (!place) return;
    const { length } = view.state.doc;
    const selection = { anchor: Math.min(place.anchor, length), head: Math.min(place.head, length) };
    view.dispatch({ selection, effects: place.scroll });
  }
}

const keyOf = (islandId: string, path: string): string => `${islandId} ${path}`;
