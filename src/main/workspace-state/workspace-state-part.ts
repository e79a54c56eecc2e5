import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { emptyWorkspaceState } from './state.ts';
import type { WorkspaceStateStore } from './store.ts';

/** What the device remembers of the open workspace. */
export function workspaceStatePart({ workspace, ending }: Shell, states: WorkspaceStateStore): ShellPart {
  ending.add('workspace-state', () => states.flush());
  return {
    channels(wire) {
      handleIpc(wire, 'workspaceState.get', () =>
        workspace.path ? states.read(workspace.path) : emptyWorkspaceState(),
      );
      handleIpc(wire, 'workspaceState.patch', (patch) => {
        if (workspace.path) states.patch(workspace.path, patch);
      });
    },
  };
}
