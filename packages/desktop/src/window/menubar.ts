import { INNER } from './inner.ts';
import type { AppWindow } from './window.ts';

export type MenuEntry =
  | { kind: 'item'; target: string; label: string; keys?: string; tick?: boolean }
  | { kind: 'line' }
  | { kind: 'menu'; label: string; entries: readonly MenuEntry[] };

export interface Menu {
  label: string;
  entries: readonly MenuEntry[];
}

export interface ItemState {
  enabled: boolean;
  ticked?: boolean;
}

interface MenuBar {
  /** Items that were never named are enabled and not ticked. */
  set(target: string, state: ItemState): void;
}

/**
 * Gives the window an application menu, drawn in each of its pages. Accelerators such as "CmdOrCtrl+Shift+W" work while
 * it is closed, for keys that the page leaves alone.
 */
export function drawMenuBar(window: AppWindow, menus: readonly Menu[], chosen: (target: string) => void): MenuBar {
  const states = new Map<string, ItemState>();
  let changed: Record<string, ItemState> = {};
  const draw = (): void => window.wire.tell(INNER.menus, { menus, states: Object.fromEntries(states) });

  window.wire.hear(INNER.ready, draw);
  window.wire.hear(INNER.menuChosen, (_, [target]) => chosen(String(target)));
  draw();

  return {
    set(target, { enabled, ticked }) {
      const last = states.get(target);
      const state = { enabled, ticked: ticked ?? last?.ticked ?? false };
      if (last?.enabled === state.enabled && last.ticked === state.ticked) return;
      states.set(target, state);
      // The page reports all its items at once, mostly unchanged; they travel as one message.
      if (Object.keys(changed).length === 0) {
        queueMicrotask(() => {
          window.wire.tell(INNER.menuStates, changed);
          changed = {};
        });
      }
      changed[target] = state;
    },
  };
}
