import { mkdir } from 'node:fs/promises';
import { systemReason } from '@corvelane/protocol/util/system-reason';
import { writeTrouble } from '@corvelane/storage/write-trouble';
import type { Shell } from '../shell.ts';
import { defaultWorkspacePath } from '../start/folders.ts';
import {
  isFolder,
  isPersonal,
  isWholeDisk,
  PERSONAL_FOLDER_WORKSPACE_REFUSAL,
  typedFolder,
  WHOLE_DISK_REFUSAL,
} from './folder-rules.ts';
import { rememberWorkspace } from './recent.ts';

/** Gives the running application its workspace, or another one while the person is still choosing. */
export async function openWorkspace(
  { personalRoot, workspace, pointer, engine }: Shell,
  typed: string,
): Promise<{ workspacePath: string } | { error: string }> {
  const folder = typed.trim() ? typedFolder(typed) : defaultWorkspacePath();
  if (!folder) return { error: `Type the folder’s full path, such as ${defaultWorkspacePath()}.` };
  if (isWholeDisk(folder)) return { error: WHOLE_DISK_REFUSAL };
  if (isPersonal(personalRoot, folder)) return { error: PERSONAL_FOLDER_WORKSPACE_REFUSAL };
  try {
    await mkdir(folder, { recursive: true });
  } catch (error) {
    console.warn(`open-workspace: ${folder} could not be created`, error);
    const reason = systemReason(error) ?? 'this computer cannot do that there';
    // On a disk that is read-only the error speaks of a missing folder.
    const trouble = (await writeTrouble(folder)) ?? `${folder} could not be created: ${reason}.`;
    return { error: `${trouble} Choose another folder.` };
  }
  workspace.path = folder;
  workspace.isKnown = false;
  rememberWorkspace(pointer, folder);
  await engine.start(folder);
  return { workspacePath: folder };
}

/** Starts the application again with another workspace. False for a folder that is gone or cannot be one. */
export async function switchWorkspace({ personalRoot, pointer, relaunch }: Shell, root: string): Promise<boolean> {
  if (!isFolder(root) || isWholeDisk(root) || isPersonal(personalRoot, root)) return false;
  const { adoptPersonalSettings } = await import('./adopt-settings.ts');
  await adoptPersonalSettings(root, pointer.read().recentWorkspaces ?? []);
  rememberWorkspace(pointer, root);
  void relaunch(root);
  return true;
}
