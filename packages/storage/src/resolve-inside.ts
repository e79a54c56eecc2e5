import { join, normalize, resolve, sep } from 'node:path';

/** The absolute path of a relative one, which must stay below the root. Judged by text alone; links are followed on purpose. */
export function resolveInside(root: string, path: string): string {
  const base = resolve(root);
  const target = normalize(join(base, ...path.split('/')));
  const inside = target === base || target.startsWith(withSeparator(base));
  if (!inside) throw new Error(`path escapes workspace: ${path}`);
  return target.length > base.length && target.endsWith(sep) ? target.slice(0, -1) : target;
}

export function toPosixRelative(root: string, path: string): string {
  const base = withSeparator(resolve(root));
  if (!path.startsWith(base)) throw new Error(`path outside workspace: ${path}`);
  return path.slice(base.length).split(sep).join('/');
}

function withSeparator(folder: string): string {
  return folder.endsWith(sep) ? folder : folder + sep;
}
