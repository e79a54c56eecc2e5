// Long texts and attached files beside the transcript. What this device lacks comes from the cloud's copy, and stays.
import { stat } from 'node:fs/promises';
import { errorCode } from '@corvelane/protocol';
import { readFileIfPresent, writeFileAtomic } from '@corvelane/storage';
import type { KeptTextKind } from './remote.ts';
import { share, type ThreadState } from './state.ts';

/** A text by its kind and key: a result by its tool call, or an extract by its file. */
interface KeptText {
  threadId: string;
  kind: KeptTextKind;
  /**
   * The tool call's id for a result, the file's id for an extract. ThreadFolders checks each
   * against its own pattern and throws on a bad one.
   */
  key: string;
}

const pathOf = ({ folders }: ThreadState, { threadId, kind, key }: KeptText): string =>
  kind === 'result' ? folders.result(threadId, key) : folders.extract(threadId, key);

/**
 * The path is worked out first, so a bad id fails before anything is shared. The change carries
 * the text itself, while that of writeFile carries only the file's id.
 */
export async function writeText(threads: ThreadState, kept: KeptText, text: string): Promise<void> {
  const { threadId, kind: textKind, key } = kept;
  const path = pathOf(threads, kept);
  await share(threads, { threadId, kind: 'text', textKind, key, text }, () => writeFileAtomic(path, text));
}

/**
 * Looks on the device first. Without a remote the fetch yields undefined, which keep turns into
 * null.
 */
export async function readText(threads: ThreadState, kept: KeptText): Promise<string | null> {
  const path = pathOf(threads, kept);
  const bytes = await readFileIfPresent(path);
  if (bytes) return bytes.toString('utf8');
  return keep(path, await threads.remote?.fetchText(kept.threadId, kept.kind, kept.key));
}

export async function writeFile(
  threads: ThreadState,
  threadId: string,
  fileId: string,
  bytes: Uint8Array,
): Promise<void> {
  const path = threads.folders.file(threadId, fileId);
  await share(threads, { threadId, kind: 'file', fileId }, () => writeFileAtomic(path, bytes));
}

export async function readFile(threads: ThreadState, threadId: string, fileId: string): Promise<Uint8Array | null> {
  const path = threads.folders.file(threadId, fileId);
  return (await readFileIfPresent(path)) ?? keep(path, await threads.remote?.fetchFile(threadId, fileId));
}

/**
 * Asks the file system first, which reads no content. Only a missing file leads to readFile, which
 * fetches all the bytes and stores them, so the next call finds the size on disk. Other errors are
 * passed on.
 */
export async function fileSize(threads: ThreadState, threadId: string, fileId: string): Promise<number | null> {
  try {
    return (await stat(threads.folders.file(threadId, fileId))).size;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return (await readFile(threads, threadId, fileId))?.byteLength ?? null;
  }
}

/**
 * Compares with null and undefined by name, so that content of zero length is stored too. The
 * write is awaited, so a caller gets the content only once it is on disk, and gets the error if
 * that fails.
 */
async function keep<T extends string | Uint8Array>(path: string, fetched: T | null | undefined): Promise<T | null> {
  if (fetched === null || fetched === undefined) return null;
  await writeFileAtomic(path, fetched);
  return fetched;
}
