import { existsSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { setAsideHistoryTarget, isSetAsideHistoryPath } from '@corvelane/core/db/history-db';
import { askPath, openFile, revealFile } from '@corvelane/desktop';
import { handleIpc } from '../ipc/handle-ipc.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { attachmentDiskPath, workspaceFileTarget } from './workspace-file.ts';

/** Files of the workspace in the hands of the system's own programs. Nothing here writes to the workspace. */
export function filePart(shell: Shell): ShellPart {
  /** Also a history that was set aside as unreadable, which has no path of its own in the workspace. */
  const revealTarget = (path: string): string | null =>
    shell.workspace.path && isSetAsideHistoryPath(path)
      ? setAsideHistoryTarget(shell.workspace.path, path)
      : workspaceFileTarget(shell, path);

  return {
    channels(wire) {
      handleIpc(wire, 'reveal-in-finder', async (path) => {
        const target = revealTarget(path);
        if (!target) return false;
        await revealFile(target);
        return true;
      });
      handleIpc(wire, 'open-file-externally', async (path) => {
        const target = workspaceFileTarget(shell, path);
        return target !== null && openFile(target);
      });
      handleIpc(wire, 'reveal-attachment-in-folder', async (url) => {
        const target = attachmentDiskPath(shell, url);
        if (!target || !existsSync(target)) return false;
        await revealFile(target);
        return true;
      });
      handleIpc(wire, 'save-file-copy', async (path, suggestedName, { window }) => {
        const source = workspaceFileTarget(shell, path);
        if (!source) return null;
        // The page proposes a name, not a place.
        const start = join(homedir(), 'Downloads', basename(suggestedName));
        const target = await askPath({ want: 'new-file', title: 'Save a copy', start, over: window });
        if (!target) return null;
        await copyFile(source, target);
        await revealFile(target);
        return target;
      });
    },
  };
}
