/*
 * Reads the schema version kept in a database's own `user_version`, and switches a database to
 * write-ahead logging with fewer disk syncs.
 */
import type { DatabaseSync } from 'node:sqlite';

export function readVersion(db: DatabaseSync): number {
  const version = db.prepare('PRAGMA user_version').get()?.['user_version'];
  if (typeof version !== 'number') throw new Error('user_version did not read as a number');
  return version;
}

export function writeAhead(db: DatabaseSync): void {
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
}
