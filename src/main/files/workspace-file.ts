import { join } from 'node:path';
import { recoveryTarget } from '@corvelane/core/trash/recovery';
import { parseAttachmentUrl, threadFileRelativePath } from '@corvelane/protocol/model/threads/attachments';
import { FileStore } from '@corvelane/storage/file-store';
import type { Shell } from '../shell.ts';

/** Where a workspace path lies on disk. Null for one that leads out of its folder, and while no workspace is open. */
export function workspaceFileTarget(
  { workspace, personalRoot }: Pick<Shell, 'workspace' | 'personalRoot'>,
  path: string,
): string | null {
  if (!workspace.path) return null;
  try {
    return recoveryTarget(workspace.path, path) ?? new FileStore(workspace.path, { personalRoot }).abs(path);
  } catch {
    return null; // these paths come from pages and addresses, which may hold anything
  }
}

/** Where the file of a thread lies that an attachment's address names. */
export function attachmentDiskPath({ workspace }: Pick<Shell, 'workspace'>, url: string): string | null {
  const ids = parseAttachmentUrl(url);
  return workspace.path && ids ? join(workspace.path, threadFileRelativePath(ids.threadId, ids.fileId)) : null;
}
