/*
 * Lists the visible files and folders of a workspace folder, with paths built from a prefix and
 * "/" whatever the platform. The walk is a synchronous generator, and the collector drains it
 * while pausing now and then so that other work can run. Because the walk is lazy, the disk is
 * read only as entries are asked for. Folders that cannot be read count as empty, so one of them
 * does not end the pass.
 */
import { readdirSync, statSync, type Dirent } from 'node:fs';
import { sep } from 'node:path';
import { turns } from './turns.ts';

export interface Entry {
  path: string;
  kind: 'file' | 'directory';
  mtimeMs: number;
  /** Bytes; 0 for a folder. */
  size: number;
}

export type Outlined = Omit<Entry, 'size'>;

export const IGNORED_DIRS: ReadonlySet<string> = new Set(['.corvelane', 'node_modules', '.git', '.obsidian']);

/** Names that no listing shows. */
export function hiddenFromListing(name: string): boolean {
  return name.startsWith('.') || IGNORED_DIRS.has(name);
}

/** A pass over a whole workspace would spend most of its time on a promise for each file, so this has none. */
export function* entriesIn(
  folder: string,
  prefix: string,
  deep: boolean,
  timeOf?: (path: string) => number | undefined,
): Generator<Entry> {
  for (const entry of readableEntries(folder)) {
    const directory = entry.isDirectory();
    // A symbolic link is neither file nor directory to a `Dirent`, so links are skipped and the
    // walk cannot circle through them.
    if (hiddenFromListing(entry.name) || !(directory || entry.isFile())) continue;
    const [file, path] = [folder + sep + entry.name, prefix + entry.name];
    const mtimeMs = directory ? undefined : timeOf?.(path);
    // A time already known to the caller saves the stat call; the size is then reported as 0. A
    // file deleted since the folder was read gives undefined here and is passed over.
    const found = mtimeMs === undefined ? statSync(file, { throwIfNoEntry: false }) : { mtimeMs, size: 0 };
    if (!found) continue;
    yield { path, kind: directory ? 'directory' : 'file', mtimeMs: found.mtimeMs, size: directory ? 0 : found.size };
    if (directory && deep) yield* entriesIn(file, `${path}/`, deep, timeOf);
  }
}

export async function inTurns(entries: Iterable<Entry>): Promise<Entry[]> {
  const all: Entry[] = [];
  const othersWait = turns();
  for (const entry of entries) {
    all.push(entry);
    const turn = othersWait();
    if (turn) await turn;
  }
  return all;
}

export function readableEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

/**
 * "notes" and "notes/" both give "notes/", while an empty path stays empty, so top-level names get
 * no leading slash.
 */
export function prefixOf(path: string): string {
  const folder = path.endsWith('/') ? path.slice(0, -1) : path;
  return folder && `${folder}/`;
}
