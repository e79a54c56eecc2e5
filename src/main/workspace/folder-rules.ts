import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, resolve } from 'node:path';
import { containedBy } from '@corvelane/core/workspace/real-paths';
import { isDocumentPath } from '@corvelane/protocol/model/paths/paths';
import { isSafeFileName } from '@corvelane/protocol/util/names';

export const PERSONAL_FOLDER_WORKSPACE_REFUSAL =
  'This folder holds your personal agents and skills. Choose another folder for the workspace.';

/** The person's own folder is read by every workspace, so none may be it or lie in it. */
export const isPersonal = (personalRoot: string, folder: string): boolean =>
  containedBy(resolve(personalRoot), resolve(folder));

export const WHOLE_DISK_REFUSAL = 'A whole disk cannot be a workspace. Choose a folder on it.';

/** All programs' files would be watched, and the workspace's own folders would stand among the system's. */
export const isWholeDisk = (folder: string): boolean => dirname(resolve(folder)) === resolve(folder);

/** The name as a folder of every system may have it, and none that would look like a page; null for any other. */
export function folderName(requested: string): string | null {
  const name = requested.normalize('NFC');
  return isSafeFileName(name) && !isDocumentPath(name) ? name : null;
}

/** A folder as a person types it; null where it would depend on where the application was started. */
export function typedFolder(typed: string): string | null {
  const path = typed.trimStart().replace(/^~(?=$|[\\/])/, () => homedir());
  return isAbsolute(path) ? resolve(path) : null;
}

export const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

/** Where to put something new: the usual place, or the home folder while there is none. */
export const existingFolder = (usual: string): string => (isFolder(usual) ? usual : homedir());
