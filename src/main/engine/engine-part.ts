/*
 * Passes the windows' requests for a port or a restart on to the engine, and fills in the
 * workspace's identity when an engine has started.
 */
import { handleIpc, onIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { folderIdentity } from '../workspace/recent.ts';

/** The window's way to the engine. */
export function enginePart({ engine, workspace }: Shell): ShellPart {
  return {
    engineStarted() {
      // An identity that is already set stays; without a path there is no folder to identify.
      workspace.identity ??= workspace.path && folderIdentity(workspace.path);
    },
    channels(wire) {
      onIpc(wire, 'request-engine-port', ({ window }) => void engine.connect(window));
      handleIpc(wire, 'restart-engine', async () => {
        if (!workspace.path) return { started: false };
        await engine.start(workspace.path);
        return { started: true };
      });
    },
  };
}
