/*
 * Lets the page read and patch the remembered state of whichever workspace is open at the time of
 * the call, and registers a flush for the ending. Without an open workspace, a read gets the empty
 * state and a patch is dropped.
 */
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { askBeforeLoss } from '../window/ask-before-loss.ts';
import { emptyWorkspaceState } from './state.ts';
import type { WorkspaceStateStore } from './store.ts';

/** What the device remembers of the open workspace. */
export function workspaceStatePart(shell: Shell, states: WorkspaceStateStore): ShellPart {
  const { workspace, ending } = shell;
  const mayLose = askBeforeLoss(shell);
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
    async mayEnd() {
      await states.flush(); // there may be room by now
      // Asked after the flush, so that only drawings whose write has failed count as a loss.
      return mayLose(states.drawingsNowhere());
    },
  };
}
