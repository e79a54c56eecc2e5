import type { EditorView } from '@codemirror/view';
import type { EditorOptions } from '../options.ts';
import { isFollowable } from './addresses.ts';

export type OpenLink = EditorOptions['onLinkClick'];

const SECONDARY_BUTTON = 2;

/**
 * Makes an element lead to an address: by click, by middle click and, as any link, by Enter. The secondary button goes
 * into the link's source instead, `depth` characters after its start.
 */
export function leadTo(view: EditorView, link: HTMLAnchorElement, url: string, open: OpenLink, depth: number): void {
  const follow = (event: MouseEvent): void => {
    if (event.button === SECONDARY_BUTTON) return;
    event.preventDefault();
    if (isFollowable(url)) open?.(url);
  };
  if (isFollowable(url)) link.href = url;
  link.title = url;
  // The cursor stays where it is, and a middle press does not paste.
  link.addEventListener('mousedown', (event) => {
    if (event.button !== SECONDARY_BUTTON) event.preventDefault();
  });
  link.addEventListener('click', follow);
  link.addEventListener('auxclick', follow);
  link.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    view.dispatch({ selection: { anchor: view.posAtDOM(link) + depth } });
    view.focus();
  });
}

/** The editor would take keys that are meant for a link or button on the page for its own, and change the text. */
export const isKey = ({ type }: Event): boolean => type.startsWith('key');
