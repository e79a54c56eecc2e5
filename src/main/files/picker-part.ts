import { askPath } from '@corvelane/desktop';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { ShellPart } from '../shell.ts';

/** Files and folders that the person picks for the page. */
export const pickerPart = (): ShellPart => ({
  channels(wire) {
    handleIpc(wire, 'pick-mcpb-file', ({ window }) =>
      askPath({
        want: 'file',
        title: 'Choose a connector bundle (.mcpb)',
        kinds: [{ label: 'MCP Bundle', extensions: ['mcpb'] }],
        over: window,
      }),
    );
    handleIpc(wire, 'pick-import-source', ({ window }) =>
      askPath({
        want: 'file-or-folder',
        title: 'Choose a folder or Notion export',
        kinds: [{ label: 'Notion export', extensions: ['zip'] }],
        over: window,
      }),
    );
    handleIpc(wire, 'pick-folder', (title, button, { window }) =>
      askPath({ want: 'folder', title, button, over: window }),
    );
  },
});
