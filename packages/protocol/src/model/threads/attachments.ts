// Where a thread's attached files lie, and the URLs that name them in transcripts.
import { WORKSPACE_ASSET_ORIGIN } from '../paths/asset-urls.ts';
import { FILE_ID, THREADS_DIR, type ThreadFileId, type ThreadId } from './thread-ids.ts';
import { SAFE_ID } from '../vocabulary.ts';

export const ATTACHMENT_SCHEME = 'cvl-attachment:';
const ATTACHMENT_PREFIX = `${ATTACHMENT_SCHEME}//`;

export function cvlAttachmentUrl(threadId: ThreadId, fileId: ThreadFileId): string {
  return `${ATTACHMENT_PREFIX}${threadId}/${fileId}`;
}

export function parseAttachmentUrl(url: string): { threadId: ThreadId; fileId: ThreadFileId } | null {
  if (!url.startsWith(ATTACHMENT_PREFIX)) return null;
  const [threadId = '', fileId = '', ...more] = url.slice(ATTACHMENT_PREFIX.length).split('/');
  return SAFE_ID.test(threadId) && FILE_ID.test(fileId) && more.length === 0 ? { threadId, fileId } : null;
}

// The paths are relative to the workspace's root, and only as safe as the ids: check those first.

export function threadFileRelativePath(threadId: ThreadId, fileId: ThreadFileId): string {
  return `${THREADS_DIR}/${threadId}/files/${fileId}`;
}

/** The text extract of an attached file. */
export function threadExtractRelativePath(threadId: ThreadId, fileId: ThreadFileId): string {
  return `${THREADS_DIR}/${threadId}/extracts/${fileId}.txt`;
}

/** A fresh id for an uploaded file, which keeps what is safe of its extension. */
export function newFileId(name: string): ThreadFileId {
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 ? name.slice(dot + 1) : '';
  const safe = extension
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')
    .slice(0, 12);
  return crypto.randomUUID() + (safe && `.${safe}`);
}

export const ASSET_PREFIX = `${WORKSPACE_ASSET_ORIGIN}/`;

/** The path that an asset URL names. It is outside input: check it like any other path before using it. */
export function workspacePathOf(url: string): string | null {
  if (!url.startsWith(ASSET_PREFIX)) return null;
  try {
    return url.slice(ASSET_PREFIX.length).split('/').map(decodeURIComponent).join('/');
  } catch {
    // A malformed escape names no file.
    return null;
  }
}
