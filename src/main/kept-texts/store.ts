import { createHash } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { pageBasename } from '@corvelane/protocol/util/names';
import { writeFileAtomic } from '@corvelane/storage/atomic-write';
import { parseJsonAs } from '@corvelane/storage/json-file';
import { KeptTextRecord } from './kept-text.ts';

const AGAIN_MS = 1000;

/**
 * Texts that are in no file of their workspace: the engine is away, the disk is full, the folder is missing. Each is one
 * file in the application's own folder, found by the workspace's id, wherever its folder went. What cannot be written
 * there either stays here, and is tried again.
 */
export class KeptTextStore {
  readonly #folder: string;
  readonly #turns = new Mutex();
  /** By file, the latest of each. */
  readonly #unwritten = new Map<string, KeptTextRecord>();
  #again: NodeJS.Timeout | undefined;

  constructor(folder: string) {
    this.#folder = folder;
  }

  list(workspace: string): Promise<KeptTextRecord[]> {
    return this.#turns.run(async () => {
      const folder = this.#folderOf(workspace);
      const names = await readdir(folder).catch(absent);
      const stored = await Promise.all(
        names.filter((name) => name.endsWith('.json')).map((name) => readKept(join(folder, name))),
      );
      const all = new Map(stored.flatMap((kept) => (kept ? [[kept.id, kept] as const] : [])));
      for (const kept of this.#unwritten.values()) if (kept.workspace === workspace) all.set(kept.id, kept);
      return [...all.values()];
    });
  }

  /** Answers whether the text is on disk. */
  keep(kept: KeptTextRecord): Promise<boolean> {
    const file = this.#fileOf(kept.workspace, kept.id);
    this.#unwritten.set(file, kept);
    return this.#turns.run(() => this.#write(file));
  }

  drop(workspace: string, id: string): Promise<void> {
    const file = this.#fileOf(workspace, id);
    this.#unwritten.delete(file);
    return this.#turns.run(() => rm(file, { force: true }));
  }

  /** What would be lost if the application ended now. */
  nowhere(): string[] {
    return [...new Set(Array.from(this.#unwritten.values(), ({ name }) => pageBasename(name)))];
  }

  /** Writes what still can be. */
  async flush(): Promise<void> {
    clearTimeout(this.#again);
    this.#again = undefined;
    await this.#turns.run(async () => {
      // oxlint-disable-next-line no-await-in-loop -- hardly ever more than one
      for (const file of this.#unwritten.keys()) await this.#write(file);
    });
  }

  async #write(file: string): Promise<boolean> {
    const kept = this.#unwritten.get(file);
    if (!kept) return true;
    try {
      await writeFileAtomic(file, JSON.stringify(kept));
    } catch (error) {
      console.warn('a text could not be kept on this device', error);
      this.#again ??= setTimeout(() => void this.flush(), AGAIN_MS).unref();
      return false;
    }
    // Otherwise a newer one came in the meantime, whose turn follows.
    if (this.#unwritten.get(file) === kept) this.#unwritten.delete(file);
    return true;
  }

  #folderOf(workspace: string): string {
    return join(this.#folder, createHash('sha256').update(workspace).digest('hex'));
  }

  #fileOf(workspace: string, id: string): string {
    return join(this.#folderOf(workspace), `${id}.json`);
  }
}

async function readKept(file: string): Promise<KeptTextRecord | null> {
  const read = parseJsonAs(await readFile(file, 'utf8').catch(() => ''), KeptTextRecord);
  if (!read.ok) console.warn(`${file} holds no text that this application can read; left in place`);
  return read.ok ? read.value : null;
}

function absent(error: unknown): never[] {
  if (errorCode(error) !== 'ENOENT') throw error;
  return [];
}
