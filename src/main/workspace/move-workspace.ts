/*
 * Renames or moves a workspace folder and makes what the application remembers of it follow. Both
 * ways check the target first, then hand the work to a relocation that gets followWorkspace as its
 * arrived step. The open workspace goes through relocateOpenWorkspace, which is started but not
 * awaited, so the caller's null does not tell whether it succeeded; another recent workspace is
 * relocated while the caller waits.
 */
import { existsSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { containedBy } from '@corvelane/core/workspace/real-paths';
import { askPath, type AppWindow } from '@corvelane/desktop';
import { homedir } from 'node:os';
import { patchPointer } from '../files/app-pointer.ts';
import type { Shell } from '../shell.ts';
import type { WorkspaceStateStore } from '../workspace-state/store.ts';
import { isFolder, isPersonal, PERSONAL_FOLDER_WORKSPACE_REFUSAL } from './folder-rules.ts';
import { relocateOpenWorkspace } from './relocate-open.ts';
import { relocateFolder, renameTarget } from './relocate.ts';

/**
 * Null comes back when renameTarget gives no plan, and also when the renaming of the open
 * workspace has merely begun.
 */
type Renamed = { path: string } | { refused: 'failed' | 'unsafe_name' | 'name_taken' } | null;

export async function renameWorkspace(
  shell: Shell,
  states: WorkspaceStateStore,
  path: string,
  name: string,
): Promise<Renamed> {
  const open = shell.workspace.path && resolve(shell.workspace.path);
  const isOpen = open === resolve(path);
  // The engine would go on writing to where the open workspace was.
  const holdsOpen = !isOpen && open !== null && containedBy(resolve(path), open);
  // The path must be spelled just as in the recent list, since it is compared there unresolved.
  // With /work/notes open, renaming /work is refused, but /work/notes itself may be renamed.
  if (!shell.pointer.read().recentWorkspaces?.includes(path) || !isFolder(path) || holdsOpen) {
    return { refused: 'failed' };
  }
  const plan = renameTarget(path, name);
  if (!plan || 'refused' in plan) return plan;
  const { target } = plan;
  const arrived = (): Promise<void> => followWorkspace(shell, states, path, target);
  if (isOpen) {
    void relocateOpenWorkspace(shell, { root: path, target, arrived, failed: 'The workspace could not be renamed' });
    return null;
  }
  try {
    await relocateFolder(path, target, arrived);
    return { path: target };
  } catch (error) {
    console.warn(`rename-workspace: ${path} kept its name`, error);
    return { refused: 'failed' };
  }
}

export async function moveWorkspace(
  shell: Shell,
  states: WorkspaceStateStore,
  over: AppWindow,
): Promise<{ error: string } | null> {
  const root = shell.workspace.path;
  if (!root) return { error: 'No workspace is open.' };
  const chosen = await askPath({
    want: 'folder',
    title: 'Move the workspace into…',
    button: 'Move here',
    start: homedir(),
    over,
  });
  if (!chosen) return null;
  if (containedBy(resolve(root), resolve(chosen))) return { error: 'Pick a folder outside the workspace itself.' };
  if (isPersonal(shell.personalRoot, chosen)) return { error: PERSONAL_FOLDER_WORKSPACE_REFUSAL };
  const name = basename(root);
  const target = join(chosen, name);
  // Looked up before the relocation starts, while the reason can still be returned to the caller.
  if (existsSync(target)) return { error: `“${name}” already exists there.` };
  void relocateOpenWorkspace(shell, {
    root,
    target,
    failed: 'The workspace could not be moved',
    arrived: () => followWorkspace(shell, states, root, target),
  });
  return null;
}

/** Makes all that the application remembers of a folder count for its new place. */
export async function followWorkspace(
  { pointer }: Shell,
  states: WorkspaceStateStore,
  from: string,
  to: string,
): Promise<void> {
  const { lastWorkspace, recentWorkspaces = [] } = pointer.read();
  // Compares the text as it is, so from has to be spelled as the pointer has it; states.move
  // resolves both paths itself.
  const moved = (path: string): string => (path === from ? to : path);
  // The set drops a double when the new place was already listed: with /a moved to /b, the list
  // /a, /b becomes just /b. The last workspace is left out of the patch when there was none.
  patchPointer(pointer, {
    ...(lastWorkspace !== undefined && { lastWorkspace: moved(lastWorkspace) }),
    recentWorkspaces: [...new Set(recentWorkspaces.map(moved))],
  });
  // A failure here is only logged, so it does not make the arrived step fail once the pointer
  // names the new place.
  await states.move(from, to).catch((error: unknown) => console.warn(`workspace-state: lost at ${to}`, error));
}
