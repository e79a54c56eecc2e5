import { withoutTrailingSlash } from '@corvelane/protocol';

/** A condition on a path column, with the value that it binds. */
export interface FolderScope {
  sql: string;
  value: string;
}

/**
 * Admits what the folders hold, compared by exact prefix and never by pattern, so "_" and "%" in a name mean themselves.
 * Without folders there is no condition: nothing is in scope then, which is for the caller to answer.
 */
export function folderScopeSql(column: string, folders: readonly string[]): FolderScope | null {
  if (folders.length === 0) return null;
  // One bound list, whatever its length: a chain of conditions would reach the limit on nested expressions.
  return {
    sql: `EXISTS (SELECT 1 FROM json_each(?) AS folder WHERE ${column} = folder.value
      OR substr(${column}, 1, length(folder.value) + 1) = folder.value || '/')`,
    value: JSON.stringify(folders.map(withoutTrailingSlash)),
  };
}
