/*
 * Keeps one row for each path that sync could not take, and proposes names that could be taken
 * instead. Rows are written whole, read as a list or by path, and removed by path, by reason or
 * with all that lies below. The suggestion touches no table: it works on the name and the siblings
 * it is handed.
 */
import {
  type ResourceKind,
  normalizedResourceName,
  resourceNameProblem,
} from '@corvelane/protocol/model/cloud/cloud-resources';
import { UnsyncedFile, UnsyncedReason } from '@corvelane/protocol/model/cloud/cloud-sync';
import { safeFileName, uniqueFileName } from '@corvelane/protocol';
import { BELOW, below, type Tables } from './tables.ts';

/** What stands here and the cloud would not take. A path has one mark at a time. */
export const unsynced = ({ sql }: Tables): UnsyncedFile[] =>
  sql('SELECT * FROM unsynced ORDER BY path')
    .all()
    .map(({ path, reason, folder, size, suggestion }) =>
      UnsyncedFile.parse({
        path,
        reason,
        folder: folder === 1,
        ...(size !== null && { size }),
        ...(suggestion !== null && { suggestion }),
      }),
    );

export function unsyncedFor({ sql }: Tables, path: string): UnsyncedReason | null {
  const row = sql('SELECT reason FROM unsynced WHERE path = ?').get(path);
  return row ? UnsyncedReason.parse(row['reason']) : null;
}

/**
 * A new mark replaces the old one whole: a size or suggestion not given again becomes null.
 */
export const markUnsynced = ({ sql }: Tables, { path, reason, folder, size, suggestion }: UnsyncedFile): void =>
  void sql('INSERT OR REPLACE INTO unsynced (path, reason, folder, size, suggestion) VALUES (?, ?, ?, ?, ?)').run(
    path,
    reason,
    folder ? 1 : 0,
    size ?? null,
    suggestion ?? null,
  );

/** Of the path and of all below it. Answers whether there were any. */
export const clearUnsynced = ({ sql }: Tables, path: string): boolean =>
  sql(`DELETE FROM unsynced WHERE path = ? OR (${BELOW})`).run(path, ...below(path)).changes !== 0;

/**
 * A mark that has another reason by now stays, and the answer is false.
 */
export const clearUnsyncedFor = ({ sql }: Tables, path: string, reason: UnsyncedReason): boolean =>
  sql('DELETE FROM unsynced WHERE path = ? AND reason = ?').run(path, reason).changes !== 0;

export const clearNameMark = ({ sql }: Tables, path: string): void =>
  void sql("DELETE FROM unsynced WHERE path = ? AND reason IN ('unsafe_name', 'name_clash')").run(path);

/** A free name that the cloud would take, close to the one given. */
export function suggestedName(kind: ResourceKind, name: string, siblings: readonly string[]): string | null {
  let safe: string;
  try {
    safe = safeFileName(normalizedResourceName(name));
  } catch {
    return null; // nothing is left of it
  }
  // A folder's dots belong to its name: "v1.2" stays whole, while a file "a.tar.gz" splits into
  // "a.tar" and ".gz".
  const dot = kind === 'folder' ? -1 : safe.lastIndexOf('.');
  const extension = dot < 0 ? '' : safe.slice(dot);
  // Only siblings with the same ending, in whatever case, can clash. Without an extension all of
  // them count, by their whole names.
  const taken = siblings.filter((sibling) => sibling.toLowerCase().endsWith(extension.toLowerCase()));
  const stem = uniqueFileName(
    safe.slice(0, safe.length - extension.length),
    taken.map((sibling) => sibling.slice(0, sibling.length - extension.length)),
  );
  // Checked once more, because the stem may have changed since the name was made safe.
  return resourceNameProblem(kind, stem + extension) === null ? stem + extension : null;
}
