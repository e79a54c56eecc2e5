import type { Extension } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import type { EditorContext } from '../options.ts';
import { linkAtCursor } from './link-at-cursor.ts';
import { followLink } from './link-popover.ts';

/** Follows the link under the cursor by keyboard, as a click on it does. */
export const linkKeys = (context: Pick<EditorContext, 'onLinkClick' | 'onWikiLinkClick'>): Extension =>
  keymap.of([
    {
      key: 'Alt-Enter',
      run({ state }) {
        const link = linkAtCursor(state);
        if (link) followLink(link, context);
        return link !== null;
      },
    },
  ]);
