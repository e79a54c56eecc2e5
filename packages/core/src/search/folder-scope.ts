import { withoutTrailingSlash } from '@corvelane/protocol';

/** Where a search looks, and whether anybody still waits for it. */
export interface SearchOptions {
  /** Absent: everywhere. An empty list: nowhere. */
  folders?: readonly string[] | undefined;
  signal?: AbortSignal | undefined;
}

/** A query for the rows that lie in some folders, with the value that it binds. */
export interface FolderScope {
  sql: string;
  value: string;
}

const ROW_IDS = { pages: 'pages.rowid', chunks: 'chunks.id' } as const;

/**
 * Selects the rows of a table that the folders hold. Paths are compared by exact prefix and never by pattern, so "_" and
 * "%" in a name mean themselves. Without folders there is no query: nothing is in scope then, which is for the caller to
 * answer.
 */
export function folderScopeSql(table: keyof typeof ROW_IDS, folders: readonly string[]): FolderScope | null {
  if (folders.length === 0) return null;
  // "0" follows "/", so the range holds just what lies in the folder, and the index on the path serves it. The folders
  // are bound as one list, because a chain of conditions would reach the limit on nested expressions.
  return {
    sql: `SELECT ${ROW_IDS[table]} FROM json_each(?) AS folder CROSS JOIN ${table}
      ON ${table}.path = folder.value OR (${table}.path > folder.value || '/' AND ${table}.path < folder.value || '0')`,
    value: JSON.stringify(folders.map(withoutTrailingSlash)),
  };
}
