import { drawMenuBar } from '@corvelane/desktop';
import type { MenuRole } from '@corvelane/shared/menu-template';
import { onIpc, tellPage } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { applicationMenus, ROLE_PREFIX } from './menus.ts';
import { ROLES } from './roles.ts';

/** The application menu. The page says what is enabled and ticked, and does what is chosen. */
export function menuPart(shell: Shell): ShellPart {
  const choose = (target: string): void => {
    const { main } = shell;
    if (!main?.window.open) return;
    if (!target.startsWith(ROLE_PREFIX)) return tellPage(main.window.wire, 'menu.invoke', target);
    ROLES[target.slice(ROLE_PREFIX.length) as MenuRole]
      ?.run(main, shell)
      .catch((error: unknown) => console.warn(`menu: ${target} failed`, error));
  };
  return {
    channels(wire) {
      if (!shell.main) return;
      const bar = drawMenuBar(shell.main.window, applicationMenus(), choose);
      onIpc(wire, 'menu.state', (state) => {
        for (const [target, { enabled, checked }] of Object.entries(state))
          bar.set(target, { enabled, ticked: checked });
      });
      onIpc(wire, 'native-edit', (command, { window }) => void window.edit(command));
    },
  };
}
