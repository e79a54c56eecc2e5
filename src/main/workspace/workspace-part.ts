/*
 * Answers the page's requests about workspace folders and ties them to the shell's shared state:
 * the open workspace in `workspace` and the recent list in the app pointer. Opening, switching,
 * renaming, moving and backing up are handed to their own functions, while forgetting a folder and
 * picking one inside the workspace are done here. The recent list is read from the pointer at each
 * use, so a change made elsewhere counts at once. A later launch that names another workspace
 * takes the same path as a switch from the page.
 */
import { resolve } from 'node:path';
import { resolveWorkspaceFolderPick } from '@corvelane/core/workspace/real-paths';
import { askPath, revealFile, type AppWindow } from '@corvelane/desktop';
import { WorkspaceKnownMessage } from '@corvelane/shared/engine-messages';
import { patchPointer } from '../files/app-pointer.ts';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { defaultWorkspacePath } from '../start/folders.ts';
import { pinnedWorkspace } from '../start/launch.ts';
import type { WorkspaceStateStore } from '../workspace-state/store.ts';
import { backupOpenWorkspace } from './backup-open.ts';
import { deviceWorkspaces } from './device-workspaces.ts';
import { existingFolder, isFolder } from './folder-rules.ts';
import { followWorkspace, moveWorkspace, renameWorkspace } from './move-workspace.ts';
import { openWorkspace, switchWorkspace } from './open-workspace.ts';
import { folderIdentity } from './recent.ts';

/** The workspaces of this device: which one is open, and where their folders are. */
export function workspacePart(shell: Shell, states: WorkspaceStateStore): ShellPart {
  const { workspace, pointer, knownWorkspaces } = shell;
  const recent = (): readonly string[] => pointer.read().recentWorkspaces ?? [];

  async function remove(path: string): Promise<boolean> {
    // Both paths are resolved, so `/a/b/` and `/a/x/../b` count as the open `/a/b`. The recent
    // list below is matched by the exact string instead.
    const isOpen = workspace.path !== null && resolve(workspace.path) === resolve(path);
    if (isOpen || !recent().includes(path)) return false;
    patchPointer(pointer, { recentWorkspaces: recent().filter((other) => other !== path) });
    await states.forget(path);
    return true;
  }

  // Answers null when the person closes the dialog without a choice, and an error text when the
  // choice does not fit.
  async function pickInside(title: string, button: string, over: AppWindow) {
    const root = workspace.path;
    if (!root) return { error: 'No workspace is open.' };
    const chosen = await askPath({ want: 'folder', title, button, start: root, over });
    if (!chosen) return null;
    const pick = await resolveWorkspaceFolderPick(root, chosen);
    if (pick.kind === 'ok') return { path: pick.path };
    return pick.kind === 'outside'
      ? { error: 'Pick a folder inside the workspace.' }
      : { error: 'Pick a folder inside the workspace, not the workspace folder itself.' };
  }

  return {
    engineMessage(message) {
      const known = WorkspaceKnownMessage.safeParse(message);
      // The desk is noted together with the path that is open at this moment. The result says
      // whether the message was of this kind.
      if (known.success) knownWorkspaces.add(known.data.desk, workspace.path);
      return known.success;
    },
    channels(wire) {
      handleIpc(wire, 'open-workspace', (path) => openWorkspace(shell, path));
      handleIpc(wire, 'recent-workspaces', () => deviceWorkspaces(recent(), workspace.path));
      handleIpc(wire, 'switch-workspace', async (path) => {
        // The identity joins device and inode number, so it stays the same when a folder is
        // renamed on its disk, while a copy gets another.
        const { path: old, identity } = workspace;
        // Somebody moved the open folder, and shows now where it is.
        const isMoved = old !== null && !isFolder(old) && identity && identity === folderIdentity(path);
        // This must be finished first, because the switch relaunches the application.
        if (isMoved) await followWorkspace(shell, states, old, path);
        return switchWorkspace(shell, path);
      });
      handleIpc(wire, 'rename-workspace', (path, name) => renameWorkspace(shell, states, path, name));
      handleIpc(wire, 'move-workspace', ({ window }) => moveWorkspace(shell, states, window));
      handleIpc(wire, 'backup-workspace', ({ window }) => backupOpenWorkspace(workspace.path, window));
      handleIpc(wire, 'remove-workspace', remove);
      // The path comes from the page, so only a folder on the recent list is shown.
      handleIpc(wire, 'reveal-workspace', async (path) => {
        if (recent().includes(path)) await revealFile(path);
      });
      handleIpc(wire, 'pick-workspace-folder', ({ window }) =>
        askPath({
          want: 'folder',
          title: 'Choose a folder for your workspace',
          button: 'Use this folder',
          start: existingFolder(defaultWorkspacePath()),
          over: window,
        }),
      );
      handleIpc(wire, 'pick-folder-inside-workspace', (title, button, { window }) => pickInside(title, button, window));
    },
    nextLaunch(args) {
      // A launch that names no workspace, or the open one, leaves everything as it is.
      const wanted = pinnedWorkspace(args);
      if (wanted && wanted !== workspace.path) void switchWorkspace(shell, wanted);
    },
  };
}
