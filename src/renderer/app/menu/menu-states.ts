import type { MenuState } from '@corvelane/shared/bridge/window';
import { menuTargetItems, menuTargetOf, type TargetItem } from '@corvelane/shared/menu-template';
import { always, MENU_ACTIONS, type MenuContext } from './menu-actions.ts';

type ItemState = MenuState[string];

/** Which items can be chosen now, and which are ticked: all of them, by their targets. */
export const menuItemStates = (context: MenuContext): MenuState =>
  Object.fromEntries(menuTargetItems.map((item): [string, ItemState] => [menuTargetOf(item), stateOf(item, context)]));

function stateOf(item: TargetItem, context: MenuContext): ItemState {
  switch (item.kind) {
    case 'command':
      return {
        enabled: context.ready && !context.held && context.availableCommands.has(item.id),
        checked: context.tickedCommands.has(item.id),
      };
    case 'format':
      return { enabled: context.canEdit && !context.held, checked: false };
    case 'action': {
      const { when, ticked, inDialogs } = MENU_ACTIONS[item.action];
      const inReach = !context.held || inDialogs || when === always;
      return { enabled: inReach && when(context), checked: ticked?.(context) ?? false };
    }
  }
}
