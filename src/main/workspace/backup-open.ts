/*
 * Asks for a folder, checks it and copies the open workspace into a new, time-stamped folder
 * there. Null means that the person chose nothing; refusals and failed copies come back as an
 * error to show, not as an exception.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { containedBy } from '@corvelane/core/workspace/real-paths';
import { askPath, revealFile, type AppWindow } from '@corvelane/desktop';
import { reasonInWords } from '@corvelane/protocol/util/system-reason';

/** Copies the open workspace, which goes on working, to a folder of the person's choice. */
export async function backupOpenWorkspace(
  root: string | null,
  over: AppWindow,
): Promise<{ path: string } | { error: string } | null> {
  if (!root) return { error: 'No workspace is open.' };
  const chosen = await askPath({
    want: 'folder',
    title: 'Choose where to put the backup',
    button: 'Back up here',
    start: join(homedir(), 'Documents'),
    over,
  });
  if (!chosen) return null;
  if (containedBy(resolve(root), resolve(chosen))) {
    return {
      error: 'Pick a folder outside the workspace, because a backup inside the workspace would copy itself forever.',
    };
  }
  // Cut to the minute and in UTC, not local time: 07:08:09 becomes 07.08, since Windows allows no
  // colon in a name. A second backup to the same place within that minute meets the check for an
  // existing path.
  const stamp = new Date().toISOString().slice(0, 16).replace('T', ' ').replace(':', '.');
  const path = join(resolve(chosen), `${basename(root)} backup ${stamp}`);
  if (existsSync(path)) return { error: 'A backup with this name already exists there.' };
  try {
    const { backupWorkspace } = await import('@corvelane/core/workspace/backup');
    await backupWorkspace(resolve(root), path);
  } catch (error) {
    console.warn(`backup-workspace: ${path} is not whole`, error);
    return { error: reasonInWords(error) };
  }
  // Not awaited: the answer does not depend on the folder being shown.
  void revealFile(path);
  return { path };
}
