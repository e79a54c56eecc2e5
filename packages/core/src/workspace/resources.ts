import { isUnderFolder, type PluginScope } from '@corvelane/protocol';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';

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
