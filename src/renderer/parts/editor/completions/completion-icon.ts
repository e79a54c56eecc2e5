import type { Completion } from '@codemirror/autocomplete';
import { lineIcon } from '../blocks/line-icon.ts';
import { SLASH } from './slash-completion.ts';
import { SLASH_ITEMS } from './slash-items.ts';

/** Draws an option's own icon before its label; the options of the other completions have none. */
export const completionIcon = {
  position: 20,
  render({ type, label }: Completion): Node | null {
    const icon = type === SLASH && SLASH_ITEMS.find((item) => item.label === label)?.icon;
    if (!icon) return null;
    const box = document.createElement('span');
    box.className = 'cvl-slash-icon';
    box.append(lineIcon(icon, 14));
    return box;
  },
};
