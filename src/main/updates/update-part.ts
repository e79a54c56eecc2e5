import { handleIpc } from '../ipc/handle-ipc.ts';
import type { ShellPart } from '../shell.ts';

/** The application does not replace itself: whoever installed it also brings its next version. */
export const updatePart = (): ShellPart => ({
  channels(wire) {
    handleIpc(wire, 'updates.check', () => ({ status: 'disabled' as const }));
    handleIpc(wire, 'updates.state', () => ({ status: 'idle' as const }));
    handleIpc(wire, 'updates.install', () => {});
  },
});
