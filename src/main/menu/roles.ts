import { askChoice, type EditCommand } from '@corvelane/desktop';
import type { MenuRole } from '@corvelane/shared/menu-template';
import type { MainWindow, Shell } from '../shell.ts';
import { appVersion } from '../start/identity.ts';
import { forceReloadWindow } from '../window/recovery.ts';

interface Role {
  label: string;
  keys?: string;
  run(main: MainWindow, shell: Shell): Promise<unknown>;
}

const edit = (label: string, command: EditCommand): Role => ({ label, run: ({ window }) => window.edit(command) });

/** What every application has in its menus. The others exist only where the system itself has them. */
export const ROLES: Partial<Record<MenuRole, Role>> = {
  about: { label: 'About Corvelane', run: showAbout },
  quit: { label: 'Quit', keys: 'CmdOrCtrl+Q', run: async (_, shell) => (await shell.mayEnd()) && shell.quit() },
  close: { label: 'Close Window', run: async ({ window }, shell) => (await shell.mayEnd()) && window.close() },
  // Their keys are the browser's own, which work wherever text has the focus.
  cut: edit('Cut', 'cut'),
  copy: edit('Copy', 'copy'),
  paste: edit('Paste', 'paste'),
  pasteAndMatchStyle: edit('Paste and Match Style', 'pastePlain'),
  delete: edit('Delete', 'delete'),
  selectAll: edit('Select All', 'selectAll'),
  forceReload: {
    label: 'Force Reload',
    run: ({ window, recovery }) => forceReloadWindow(window, (fragment) => recovery.load(fragment)),
  },
  toggleDevTools: {
    label: 'Developer Tools',
    keys: 'CmdOrCtrl+Shift+I',
    run: ({ window }) => window.inspect(),
  },
};

function showAbout({ window }: MainWindow): Promise<unknown> {
  return askChoice({
    title: 'About Corvelane',
    text: 'Corvelane',
    detail: `Version ${appVersion}\nNode.js ${process.versions.node}`,
    buttons: ['OK'],
    usual: 0,
    escape: 0,
    over: window,
  });
}
