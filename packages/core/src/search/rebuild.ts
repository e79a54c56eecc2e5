import { closeSync, openSync, readFileSync, readSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorCode } from '@corvelane/protocol';
import { decodeText, type Entry, type FileStore } from '@corvelane/storage';
import { isHugePage, startOfHugePage } from '../workspace/huge-pages.ts';

interface ReadDocument {
  path: string;
  text: string;
  mtimeMs: number;
}

/** Large enough to make a transaction pay, small enough to leave the engine responsive between two. */
const BATCH_CHARACTERS = 10_000_000;

/** What differs between the files and the modification times at which they were last read. */
export function changedDocuments(
  documents: readonly Entry[],
  known: ReadonlyMap<string, number>,
): { changed: Entry[]; gone: string[] } {
  const gone = new Map(known);
  const changed = documents.filter(({ path, mtimeMs }) => {
    gone.delete(path);
    return known.get(path) !== mtimeMs;
  });
  return { changed, gone: [...gone.keys()] };
}

/** Nearly every document fits in; asking each for its size first would take a quarter of the time. */
let room: Buffer | undefined;

/** Reads one of many documents: a promise for each file would take most of the time, unless it is yet to be fetched. */
export function readDocument(files: FileStore, path: string): string | Promise<string> {
  if (files.listedOnDemand(path)) return files.read(path);
  room ??= Buffer.allocUnsafe(1_000_000);
  const file = openSync(files.abs(path), 'r');
  try {
    let length = 0;
    for (let read = -1; read !== 0; length += read) read = readSync(file, room, length, room.length - length, null);
    if (length < room.length) return decodeText(room.subarray(0, length));
  } finally {
    closeSync(file);
  }
  return isHugePage(files, path) ? startOfHugePage(files, path) : decodeText(readFileSync(files.abs(path)));
}

/**
 * Reads the documents in batches. One that cannot be read does not keep the others from being read: its failure comes
 * at the end.
 */
export async function* readBatches(files: FileStore, documents: readonly Entry[]): AsyncGenerator<ReadDocument[]> {
  const failures: unknown[] = [];
  let batch: ReadDocument[] = [];
  let characters = 0;
  for (const { path, mtimeMs } of documents) {
    try {
      // oxlint-disable-next-line no-await-in-loop
      const text = await readDocument(files, path);
      characters += text.length;
      batch.push({ path, text, mtimeMs });
    } catch (error) {
      // It went since it was listed, which the next pass will see.
      if (errorCode(error) !== 'ENOENT') failures.push(error);
    }
    if (characters < BATCH_CHARACTERS) continue;
    yield batch;
    batch = [];
    characters = 0;
    await nextTurn();
  }
  if (batch.length > 0) yield batch;
  if (failures.length > 0) throw failures[0];
}
