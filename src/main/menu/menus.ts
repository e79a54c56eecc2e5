import type { Menu, MenuEntry } from '@corvelane/desktop';
import { MENU_TEMPLATE, menuTargetOf, type TemplateItem } from '@corvelane/shared/menu-template';
import { toAccelerator } from './accelerator.ts';
import { ROLES } from './roles.ts';

export const ROLE_PREFIX = 'role:';

/** The template as the menu is drawn here: without what only other systems have. */
export const applicationMenus = (): Menu[] =>
  MENU_TEMPLATE.map((menu) => ({
    label: menu.title,
    entries: tidied((menu.items as readonly TemplateItem[]).flatMap(entryOf)),
  })).filter(({ entries }) => entries.length > 0);

function entryOf(item: TemplateItem): MenuEntry | [] {
  if (item.kind === 'separator') return { kind: 'line' };
  const keys = item.chord && toAccelerator(item.chord);
  if (item.kind !== 'role') {
    const tick = 'check' in item;
    return {
      kind: 'item',
      target: menuTargetOf(item),
      label: item.title,
      ...(keys && { keys }),
      ...(tick && { tick }),
    };
  }
  const role = ROLES[item.role];
  if (!role) return [];
  const shown = keys ?? role.keys;
  return {
    kind: 'item',
    target: ROLE_PREFIX + item.role,
    label: item.title ?? role.label,
    ...(shown && { keys: shown }),
  };
}

/** No line at an end, nor two in a row. */
const tidied = (entries: readonly MenuEntry[]): MenuEntry[] =>
  entries.filter(({ kind }, at) => {
    if (kind !== 'line') return true;
    return at > 0 && entries[at - 1]?.kind !== 'line' && entries.slice(at).some((later) => later.kind !== 'line');
  });
