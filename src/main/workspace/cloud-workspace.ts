import { existsSync, readdirSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { askPath, type AppWindow } from '@corvelane/desktop';
import { uniqueFileName } from '@corvelane/protocol/util/names';
import { defaultWorkspacePath } from '../start/folders.ts';
import { existingFolder, folderName, isPersonal, PERSONAL_FOLDER_WORKSPACE_REFUSAL } from './folder-rules.ts';

interface CloudFolder {
  personalRoot: string;
  /** Asks the cloud for what a folder needs to follow the workspace, and answers what makes one follow it. */
  prepare: () => Promise<(root: string, name: string) => void>;
  over?: AppWindow;
}

/** The workspace that a folder is or lies in: what is made in there would be moved and deleted with it. */
function workspaceAround(folder: string): string | null {
  if (existsSync(join(folder, '.corvelane'))) return folder;
  const above = dirname(folder);
  return above === folder ? null : workspaceAround(above);
}

const freeBeside = (folder: string, name: string): string =>
  join(dirname(folder), uniqueFileName(name, readdirSync(dirname(folder))));

/** Makes a new folder that follows a cloud workspace. Null when the person chose no place for it. */
export async function openCloudWorkspace(
  name: string,
  { personalRoot, prepare, over }: CloudFolder,
): Promise<{ path: string } | { error: string } | null> {
  const safe = folderName(name);
  if (safe === null) return { error: `“${name}” cannot be used as a folder name on this device.` };
  const parent = await askPath({
    want: 'folder',
    title: 'Create the workspace folder in…',
    button: 'Create here',
    start: existingFolder(defaultWorkspacePath()),
    ...(over && { over }),
  });
  if (!parent) return null;
  const around = workspaceAround(parent);
  const path = around ? freeBeside(around, safe) : join(parent, safe);
  if (isPersonal(personalRoot, path)) return { error: PERSONAL_FOLDER_WORKSPACE_REFUSAL };
  if (existsSync(path)) return { error: `“${name}” already exists there.` };
  const follow = await prepare();
  await mkdir(path);
  try {
    follow(path, name);
  } catch (error) {
    await rm(path, { recursive: true });
    throw error;
  }
  return { path };
}
