import { readdir, stat } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isSafeFileName } from '@corvelane/protocol';
import type { ImportSource } from '../import-source.ts';

/** Folders that are never part of a package. */
const NEVER_PACKAGED: ReadonlySet<string> = new Set(['node_modules', '.git', '__pycache__']);
/** Plugins ship what was built. */
export const PLUGIN_SKIP_DIRS = NEVER_PACKAGED;
export const SKIP_DIRS: ReadonlySet<string> = new Set([...NEVER_PACKAGED, 'dist', 'build']);
/** How deep below its base a folder may be for the search for bundles to list it. */
const MAX_DEPTH = 4;

/** The regular files below a folder, by their absolute paths. Links are not followed. */
export async function* eachFileUnder(
  folder: string,
  skipped: ReadonlySet<string> = SKIP_DIRS,
): AsyncGenerator<string, void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isFile()) yield path;
    else if (entry.isDirectory() && !skipped.has(entry.name)) yield* eachFileUnder(path, skipped);
  }
}

/** The folders that hold a file of this name, which makes them bundles. Within a bundle there are no others. */
export async function* foldersWith(
  name: string,
  folder: string,
  skipped: ReadonlySet<string> = SKIP_DIRS,
  depth = 0,
): AsyncGenerator<string, void> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (entries.some((entry) => entry.name === name)) {
    yield folder;
    return;
  }
  if (depth > MAX_DEPTH) return;
  for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
    if (!entry.isDirectory() || skipped.has(entry.name)) continue;
    yield* foldersWith(name, join(folder, entry.name), skipped, depth + 1);
  }
}

export async function filesUnder(folder: string): Promise<string[]> {
  const files: string[] = [];
  for await (const file of eachFileUnder(folder)) files.push(file);
  return files;
}

/** Why a bundle's file cannot be kept in a workspace, or null when it can. */
export function unsafeBundlePathReason(path: string, skipped: ReadonlySet<string> = SKIP_DIRS): string | null {
  const folders = path.split('/');
  const name = folders.pop()!;
  for (const folder of folders) {
    if (skipped.has(folder)) return `${folder}/ is not part of a bundle`;
    if (!isSafeFileName(folder)) return `the workspace cannot store the folder \u201c${folder}\u201d`;
  }
  return isSafeFileName(name) ? null : `the workspace cannot store the name \u201c${name}\u201d`;
}

export async function existingLocalSourceFolder({ localPath, url }: ImportSource): Promise<string> {
  const folder = localPath ?? url;
  const found = await stat(folder).catch(() => null);
  if (!found) throw new Error(`There is no folder at ${folder}.`);
  if (!found.isDirectory()) throw new Error('`local:` needs a folder, not a file.');
  return folder;
}

export function resolveSubpath(root: string, subpath?: string): string {
  if (!subpath) return root;
  const folder = resolve(root, subpath);
  const way = relative(root, folder);
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) {
    throw new Error('That path escapes the repository.');
  }
  return folder;
}
