import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { WRITTEN_BY_NEWER_APP } from '@corvelane/protocol';
import { readVersion, writeAhead } from './pragmas.ts';
import { transaction } from './transaction.ts';

export interface MigrationList {
  /** The version that the first step reaches. */
  firstVersion: number;
  steps: readonly ((db: DatabaseSync) => void)[];
  /** A query that goes through every row, and so fails for a database that is damaged anywhere in them. */
  readThrough: string;
  failureCode: string;
}

class MigrationError extends Error {
  override readonly name = 'MigrationError';
  readonly code: string;
  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

/** Files that SQLite keeps beside a database. */
export const SIDE_FILE_SUFFIXES = ['-wal', '-shm', '-journal'];
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;
/** Busy, locked, read-only, a failing disk, a full one, and a file that cannot be opened for want of room. */
const PASSING_TROUBLE: ReadonlySet<number> = new Set([5, 6, 8, 10, 13, 14]);

/** Opens a database that holds what exists nowhere else: upgraded step by step, and set aside when unreadable. */
export function openMigratedDb(path: string, list: MigrationList): { db: DatabaseSync; setAside: string | null } {
  mkdirSync(dirname(path), { recursive: true });
  try {
    return { db: openSound(path, list), setAside: null };
  } catch (error) {
    if (!isUnreadable(error)) throw error;
    const aside = setAside(path);
    console.error(`${basename(path)} could not be read and was set aside as ${aside}`);
    return { db: openSound(path, list), setAside: aside };
  }
}

function openSound(path: string, list: MigrationList): DatabaseSync {
  const db = new DatabaseSync(path);
  try {
    migrate(db, basename(path), list);
    // Damage further in shows only when rows are read.
    db.prepare(list.readThrough).get();
    writeAhead(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Whether SQLite failed for a file that is no database, or a damaged one. */
export function isUnreadable(error: unknown): boolean {
  const code = sqliteCode(error);
  return code === SQLITE_NOTADB || code === SQLITE_CORRUPT;
}

/** Whether the database could not be written just now, though nothing is wrong with it. */
export const isBusyOrFull = (error: unknown): boolean => PASSING_TROUBLE.has(sqliteCode(error));

const sqliteCode = (error: unknown): number =>
  error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0;

function migrate(db: DatabaseSync, name: string, { firstVersion, steps, failureCode }: MigrationList): void {
  const applied = readVersion(db);
  const newest = firstVersion + steps.length - 1;
  if (applied > newest) {
    throw new MigrationError(
      WRITTEN_BY_NEWER_APP,
      `${name} is at version ${applied}; this build reads up to version ${newest}`,
    );
  }
  if (applied !== 0 && applied < firstVersion) {
    throw new MigrationError(
      failureCode,
      `${name} is at version ${applied}, which this build cannot bring to version ${newest}`,
    );
  }
  const done = applied === 0 ? 0 : applied - firstVersion + 1;
  steps.slice(done).forEach((step, index) => {
    const version = firstVersion + done + index;
    try {
      transaction(db, () => {
        step(db);
        db.exec(`PRAGMA user_version = ${version}`);
      });
    } catch (error) {
      throw new MigrationError(failureCode, `${name} could not be upgraded to version ${version}`, error);
    }
  });
}

function setAside(path: string): string {
  const stamp = new Date().toISOString().replaceAll(':', '-');
  const target = join(dirname(path), `${basename(path, '.db')}.unreadable-${stamp}.db`);
  for (const suffix of ['', ...SIDE_FILE_SUFFIXES]) {
    if (existsSync(path + suffix)) renameSync(path + suffix, target + suffix);
  }
  return target;
}
