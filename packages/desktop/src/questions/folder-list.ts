import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { compareNames } from '@corvelane/protocol';

export interface Folder {
  path: string;
  /** Null at the top of the disk. */
  parent: string | null;
  entries: FolderEntry[];
}

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
}

/** What a person finds in a folder: no hidden entries, folders first, and of the files only those of the given kinds. */
export async function listFolder(path: string, extensions: readonly string[] | null): Promise<Folder> {
  const folder = resolve(path);
  const found = await readdir(folder, { withFileTypes: true }).catch(() => {
    throw new Error('This folder cannot be opened.');
  });
  const entries = await Promise.all(
    found
      .filter(({ name }) => !name.startsWith('.'))
      .map(async (entry): Promise<FolderEntry> => {
        const own = join(folder, entry.name);
        const isFolder = entry.isSymbolicLink() ? await leadsToFolder(own) : entry.isDirectory();
        return { name: entry.name, path: own, isFolder };
      }),
  );
  return {
    path: folder,
    parent: dirname(folder) === folder ? null : dirname(folder),
    entries: entries
      .filter((entry) => isOffered(entry, extensions))
      .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || compareNames(a.name, b.name)),
  };
}

/** What stands at a path that a person typed while they were in a folder: another folder, or a file to be chosen. */
export async function findTyped(
  typed: string,
  folder: string,
  extensions: readonly string[] | null,
): Promise<FolderEntry> {
  const path = resolve(folder, typed.trim().replace(/^~(?=\/|$)/, homedir()));
  const found = await stat(path).catch(() => {
    throw new Error(`There is no ${path}.`);
  });
  const entry = { name: basename(path), path, isFolder: found.isDirectory() };
  if (!isOffered(entry, extensions)) throw new Error(`${entry.name} cannot be chosen here.`);
  return entry;
}

const isOffered = ({ name, isFolder }: FolderEntry, extensions: readonly string[] | null): boolean =>
  isFolder || extensions === null || extensions.some((one) => name.toLowerCase().endsWith(one));

/** The folder to begin in: the given one, or the nearest above it that is there. */
export async function nearestFolder(path: string): Promise<string> {
  for (let folder = resolve(path); ; folder = dirname(folder)) {
    if (dirname(folder) === folder || (await leadsToFolder(folder))) return folder;
  }
}

/** Makes a folder inside another; a name with a slash would lead elsewhere. */
export async function makeFolder(parent: string, name: string): Promise<string> {
  if (!name.trim() || name !== basename(name) || name === '..') throw new Error('A folder cannot have this name.');
  const folder = join(parent, name);
  await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
    throw new Error(error.code === 'EEXIST' ? `${name} is already there.` : 'No folder can be made here.');
  });
  return folder;
}

async function leadsToFolder(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isDirectory();
  } catch {
    return false;
  }
}
