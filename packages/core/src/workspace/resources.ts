import { isAbsolute } from 'node:path';
import { isMachineryPath, isUnderFolder, type PluginScope } from '@corvelane/protocol';
import { APP_DIR } from './app-folder.ts';

// oxlint-disable-next-line no-control-regex
const NEVER_IN_A_PATH = /[\u0000-\u001f\\]/;

/**
 * The one form of a content path that permissions are decided on. None for anything else that a plugin or an import may
 * name: machinery, the hidden folder, and whatever leads elsewhere.
 */
export function canonicalResource(path: string): string | null {
  if (NEVER_IN_A_PATH.test(path) || isAbsolute(path)) return null;
  const resource = path.replace(/\/$/, '').normalize('NFC');
  if (resource.split('/').some((segment) => ['', '.', '..'].includes(segment))) return null;
  const folded = fold(resource);
  return isMachineryPath(folded) || isUnderFolder(APP_DIR, folded) ? null : resource;
}

/** Paths that differ only in letter case, or in how accents are written, name the same resource. */
const fold = (path: string): string => path.normalize('NFC').toLowerCase();

export function scopeContains(scope: PluginScope, path: string, currentPage: string | null): boolean {
  const resource = canonicalResource(path);
  if (resource === null) return false;
  return scope.kind === 'workspace' || (currentPage !== null && fold(resource) === fold(currentPage));
}

/** Whether the inner path is the outer folder or lies in it. */
export const folderContainsFolder = (outer: string, inner: string): boolean => isUnderFolder(fold(outer), fold(inner));

export const moveAuthorized = (scope: PluginScope, from: string, to: string, currentPage: string | null): boolean =>
  scopeContains(scope, from, currentPage) && scopeContains(scope, to, currentPage);
