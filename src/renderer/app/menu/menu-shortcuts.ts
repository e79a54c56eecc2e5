import { MENU_TEMPLATE, type MenuItem } from '@corvelane/shared/menu-template';
import { formatChord } from '../commands/chords.ts';

/** The menu's own shortcuts, for the list that the settings show. */
export const keyboardShortcutList = (): { keys: string; does: string }[] =>
  MENU_TEMPLATE.flatMap((menu): readonly MenuItem[] => menu.items).flatMap((item) =>
    item.kind === 'separator' || !item.chord ? [] : [{ keys: formatChord(item.chord), does: item.title ?? item.kind }],
  );
