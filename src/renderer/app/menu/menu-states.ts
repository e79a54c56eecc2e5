import type { MenuState } from '@corvelane/shared/bridge/window';
import { menuTargetItems, menuTargetOf, type TargetItem } from '@corvelane/shared/menu-template';
import { MENU_ACTIONS, type MenuContext } from './menu-actions.ts';

type ItemState = MenuState[string];

/** Which items can be chosen now, and which are ticked: all of them, by their targets. */
export const menuItemStates = (context: MenuContext): MenuState =>
  Object.fromEntries(menuTargetItems.map((item): [string, ItemState] => [menuTargetOf(item), stateOf(item, context)]));

function stateOf(item: TargetItem, context: MenuContext): ItemState {
  switch (item.kind) {
    case 'command':
      return {
        enabled: context.ready && context.availableCommands.has(item.id),
        checked: context.tickedCommands.has(item.id),
      };
    case 'format':
      return { enabled: context.canEdit, checked: false };
    case 'action': {
      const { when, ticked } = MENU_ACTIONS[item.action];
      return { enabled: when(context), checked: ticked?.(context) ?? false };
    }
  }
}
