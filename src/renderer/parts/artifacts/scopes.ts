import { isUnderFolder } from '@corvelane/protocol';

const bare = (scope: string): string => scope.replace(/\/+$/, '');

/** A scope is a page, a folder with all it holds, or, when empty, everything. */
export const withinScopes = (path: string, scopes: readonly string[]): boolean =>
  scopes.map(bare).some((scope) => scope === '' || isUnderFolder(scope, path));

/** An artifact may always reach the top folder that it lies in. */
export const topFolderOf = (path: string): string | null =>
  path.includes('/') ? path.slice(0, path.indexOf('/')) : null;

/** A plugin's view may reach the file that it shows, and nothing else. */
export const fileScopes = (file: string | null): string[] => (file ? [bare(file)] : []);

/** The parts of a prefix that the scopes allow. */
export const scopedParts = (prefix: string, scopes: readonly string[]): string[] =>
  withinScopes(prefix, scopes) ? [prefix] : scopes.map(bare).filter((scope) => withinScopes(scope, [prefix]));
