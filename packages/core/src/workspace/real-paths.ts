// Confines paths to a folder by where they really lead, symbolic links followed.
import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep } from 'node:path';
import type { FileStore } from '@corvelane/storage';

export const containedBy = (root: string, target: string): boolean =>
  target === root || target.startsWith(root.endsWith(sep) ? root : root + sep);

const realPathIfAny = (path: string): Promise<string | null> => realpath(path).catch(() => null);

/** The absolute path of something below a root; none when it is not there or leads out. */
export async function resolveInsideRoot(root: string, path: string): Promise<string | null> {
  const realRoot = await realpath(root);
  // Joined as text: an absolute path counts from the root, too.
  const target = resolve(realRoot + sep + path);
  if (!containedBy(realRoot, target)) return null;
  const real = await realPathIfAny(target);
  return real !== null && containedBy(realRoot, real) ? target : null;
}

export async function isInsideRoot(root: string, path: string): Promise<boolean> {
  if (!isAbsolute(path)) return false;
  const [realRoot, real] = await Promise.all([realPathIfAny(root), realPathIfAny(path)]);
  return realRoot !== null && real !== null && containedBy(realRoot, real);
}

/** The workspace path to which a path leads, also where nothing stands yet; null when a link leads out, or to nothing. */
export async function realWorkspacePath(files: FileStore, path: string): Promise<string | null> {
  const place = await placeOnDisk(files.abs(path));
  if (place === null) return null;
  for (const scheme of files.schemes) {
    const root = await placeOnDisk(files.abs(scheme));
    if (root !== null && containedBy(root, place)) return scheme + relative(root, place).split(sep).join('/');
  }
  return null;
}

/** Whether a link has made something else of a path. Case and the composition of letters are up to the disk. */
export async function leadsElsewhere(files: FileStore, path: string): Promise<boolean> {
  const asOnDisk = (text: string): string => posix.normalize(text).replace(/\/$/, '').normalize('NFC').toLowerCase();
  const place = await realWorkspacePath(files, path);
  return place === null || asOnDisk(place) !== asOnDisk(path);
}

async function placeOnDisk(path: string): Promise<string | null> {
  const real = await realPathIfAny(path);
  if (real !== null) return real;
  const isThere = await lstat(path).catch(() => null);
  const parent = dirname(path);
  if (isThere?.isSymbolicLink() || parent === path) return null;
  const folder = await placeOnDisk(parent);
  return folder && join(folder, basename(path));
}

type FolderPick = { kind: 'ok'; path: string } | { kind: 'is-root' } | { kind: 'outside' };

/** Where a folder picked in the system's dialog lies in the open workspace. */
export async function resolveWorkspaceFolderPick(workspace: string, picked: string): Promise<FolderPick> {
  const root = await realpath(resolve(workspace));
  const folder = await realPathIfAny(resolve(picked));
  if (folder === root) return { kind: 'is-root' };
  if (folder === null || !containedBy(root, folder)) return { kind: 'outside' };
  return { kind: 'ok', path: relative(root, folder).split(sep).join('/') };
}
