import { readFileIfPresentSync, writeFileAtomic, type Parsed } from '@corvelane/storage';
import type { FileRows } from './file-rows.ts';
import { changeFolder, type ThreadFolders } from './folder.ts';
import { ThreadUnreadableError } from './records.ts';
import type { ThreadChange, ThreadRemote } from './remote.ts';

/** What the operations on a workspace's conversations work with. */
export interface ThreadState {
  readonly folders: ThreadFolders;
  readonly rows: FileRows;
  readonly remote: ThreadRemote | null;
}

export const changeThread = <T>(threads: ThreadState, threadId: string, change: () => Promise<T>): Promise<T> =>
  changeFolder(threads.folders.of(threadId), change);

/** Writes a change that the other devices are to have. */
export const share = <T>({ remote }: ThreadState, change: ThreadChange, write: () => Promise<T>): Promise<T> =>
  remote ? remote.share(change, write) : write();

type Parse<T> = (path: string, text: string) => Parsed<T>;

/** A record of a thread, or null when there is none. `file` names it in the error. */
export async function readRecord<T>(
  { rows }: ThreadState,
  { threadId, file, path }: { threadId: string; file: string; path: string },
  parse: Parse<T>,
): Promise<T | null> {
  const record = await rows.get(path, parse, async () => {
    // Records are small, so reading one takes less time than waiting for it.
    const bytes = readFileIfPresentSync(path);
    const parsed = bytes && parse(path, bytes.toString('utf8'));
    if (parsed && !parsed.ok) throw new ThreadUnreadableError(threadId, file);
    return parsed && parsed.value;
  });
  // The reader may change what it gets.
  return structuredClone(record);
}

export const writeRecord = (path: string, record: object): Promise<void> =>
  writeFileAtomic(path, `${JSON.stringify(record, null, 2)}\n`);

export const now = (): string => new Date().toISOString();

/** ISO instants in UTC sort as texts. */
export const byTime = (a: string, b: string): number => (a < b ? -1 : Number(a > b));
