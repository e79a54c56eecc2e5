// Where the files of a thread lie. Ids come from models and from other devices, so each is checked before it names a file.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, SAFE_ID } from '@corvelane/protocol';
import { threadExtractRelativePath, threadFileRelativePath } from '@corvelane/protocol/model/threads/attachments';
import { FILE_ID, THREADS_DIR } from '@corvelane/protocol/model/threads/thread-ids';
import { keyedMutex } from '@corvelane/storage';

export class ThreadFolders {
  readonly #root: string;

  constructor(workspaceRoot: string) {
    this.#root = workspaceRoot;
  }

  get all(): string {
    return join(this.#root, THREADS_DIR);
  }

  of(threadId: string): string {
    return join(this.all, checked(SAFE_ID, 'thread id', threadId));
  }

  /** Outlives the thread's folder. */
  limits(threadId: string): string {
    return `${this.of(threadId)}.limits.json`;
  }

  run(threadId: string, runId: string): string {
    return join(this.of(threadId), 'runs', `${checked(SAFE_ID, 'run id', runId)}.json`);
  }

  unfinished(threadId: string, runId: string): string {
    return join(this.of(threadId), 'unfinished', `${checked(SAFE_ID, 'run id', runId)}.jsonl`);
  }

  result(threadId: string, toolCallId: string): string {
    return join(this.of(threadId), 'results', `${checked(SAFE_ID, 'tool call id', toolCallId)}.txt`);
  }

  file(threadId: string, fileId: string): string {
    return join(this.#root, threadFileRelativePath(...checkedFile(threadId, fileId)));
  }

  extract(threadId: string, fileId: string): string {
    return join(this.#root, threadExtractRelativePath(...checkedFile(threadId, fileId)));
  }
}

function checkedFile(threadId: string, fileId: string): [threadId: string, fileId: string] {
  return [checked(SAFE_ID, 'thread id', threadId), checked(FILE_ID, 'file id', fileId)];
}

function checked(form: RegExp, kind: string, id: string): string {
  if (!form.test(id)) throw new Error(`bad ${kind}: ${id}`);
  return id;
}

/** The names in a folder; none when there is no such folder. */
export async function namesIn(folder: string, kind: 'files' | 'folders' = 'files'): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  // A leftover of an interrupted write begins with a dot.
  return entries
    .filter((entry) => entry.isDirectory() === (kind === 'folders') && !entry.name.startsWith('.'))
    .map((entry) => entry.name);
}

/** The names of a folder's files of one kind, without their extension. */
export async function keysIn(folder: string, extension: string): Promise<string[]> {
  const names = await namesIn(folder);
  return names.filter((name) => name.endsWith(extension)).map((name) => name.slice(0, -extension.length));
}

const changes = keyedMutex();

/**
 * Keeps the short read-and-write changes of one thread folder apart, also those of different stores. It is held only
 * for the change itself, within the thread's lock or without it.
 */
export const changeFolder = <T>(folder: string, change: () => Promise<T>): Promise<T> => changes.run(folder, change);
