// Confines paths to a folder by where they really lead, symbolic links followed.
import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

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

export type FolderPick = { kind: 'ok'; path: string } | { kind: 'is-root' } | { kind: 'outside' };

/** Where a folder picked in the system's dialog lies in the open workspace. */
export async function resolveWorkspaceFolderPick(workspace: string, picked: string): Promise<FolderPick> {
  const root = await realpath(resolve(workspace));
  const folder = await realPathIfAny(resolve(picked));
  if (folder === root) return { kind: 'is-root' };
  if (folder === null || !containedBy(root, folder)) return { kind: 'outside' };
  return { kind: 'ok', path: relative(root, folder).split(sep).join('/') };
}
