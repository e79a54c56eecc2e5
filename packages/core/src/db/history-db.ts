/*
 * Describes the checkpoint history as a list of migration steps and opens the database through
 * them. An unreadable history is set aside, not deleted, and `openHistoryDb` reports it as a path
 * within the workspace. `setAsideHistoryTarget` takes such a path back and turns it into a file
 * path, but only for names of that form.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { HISTORY_MIGRATION_FAILED } from '@corvelane/protocol';
import { APP_DIR, appFolder } from '../workspace/app-folder.ts';
import { openMigratedDb, type MigrationList } from './migrations.ts';

/**
 * Used by the first step and again by the third, which swaps in a wider check by looking for the
 * quoted word 'rejected'. Only the first occurrence is replaced, so that word must stay in the
 * status check and not appear before it.
 */
const FIRST_COLUMNS = `
  id TEXT PRIMARY KEY,
  page_path TEXT NOT NULL,
  actor_kind TEXT NOT NULL,
  actor_id TEXT NOT NULL,
  actor_name TEXT,
  status TEXT NOT NULL CHECK (status IN ('applied', 'pending', 'rejected')),
  started_at TEXT NOT NULL,
  ended_at TEXT NOT NULL,
  before_text TEXT NOT NULL,
  after_text TEXT NOT NULL,
  run_id TEXT,
  thread_id TEXT,
  tool_call_id TEXT,
  intent TEXT NOT NULL DEFAULT 'write' CHECK (intent IN ('write', 'delete', 'move', 'create_folder')),
  via TEXT,
  trash_id TEXT,
  finalized INTEGER NOT NULL DEFAULT 1,
  write_witness TEXT`;

/**
 * Run again when the table is remade: the indexes went with the dropped table, so their names are
 * free.
 */
const INDEXES = `
  CREATE INDEX idx_checkpoints_page ON checkpoints (page_path, ended_at DESC);
  CREATE INDEX idx_checkpoints_status ON checkpoints (status);
  CREATE INDEX idx_checkpoints_thread ON checkpoints (thread_id);
  CREATE INDEX idx_checkpoints_actor ON checkpoints (actor_kind, ended_at);`;

/**
 * Named one by one because the new table has more columns, which take their defaults. The list has
 * `edit` from the second step but not `refused`, which does not exist yet when the copy is made.
 */
const COPIED = `id, page_path, actor_kind, actor_id, actor_name, status, started_at, ended_at, before_text, after_text,
  run_id, thread_id, tool_call_id, intent, via, trash_id, finalized, write_witness, edit`;

/**
 * A step's place in the list is the version it leads to, so new steps go at the end: a history at
 * version 2 still needs the third and fourth.
 */
const HISTORY_MIGRATIONS: MigrationList = {
  firstVersion: 1,
  failureCode: HISTORY_MIGRATION_FAILED,
  readThrough: 'SELECT count(*) FROM checkpoints WHERE finalized = 0',
  steps: [
    (db) => db.exec(`CREATE TABLE checkpoints (${FIRST_COLUMNS}); ${INDEXES}`),
    (db) => db.exec('ALTER TABLE checkpoints ADD COLUMN edit TEXT'),
    // SQLite cannot widen a check in place, so the table is made anew.
    (db) =>
      db.exec(`
        CREATE TABLE checkpoints_next (
          ${FIRST_COLUMNS.replace("'rejected'", "'rejected', 'withdrawn'")},
          edit TEXT,
          resource_id TEXT,
          received INTEGER NOT NULL DEFAULT 0,
          sent INTEGER NOT NULL DEFAULT 0
        );
        INSERT INTO checkpoints_next (${COPIED}) SELECT ${COPIED} FROM checkpoints;
        DROP TABLE checkpoints;
        ALTER TABLE checkpoints_next RENAME TO checkpoints;
        ${INDEXES}`),
    (db) => db.exec('ALTER TABLE checkpoints ADD COLUMN refused TEXT'),
  ],
};

/** Opens the checkpoint history; `setAside` names an unreadable one within the workspace. */
export function openHistoryDb(root: string): { db: DatabaseSync; setAside: string | null } {
  const { db, setAside } = openMigratedDb(appFolder(root, 'history.db'), HISTORY_MIGRATIONS);
  // Null stays null; otherwise only the file name is kept and put behind the app folder's name.
  return { db, setAside: setAside && `${APP_DIR}/${basename(setAside)}` };
}

/**
 * Allows no slash, so a matching name cannot point into another folder.
 */
const SET_ASIDE_NAME = /^history\.unreadable-[0-9TZ.-]+\.db$/;

export function isSetAsideHistoryPath(path: string): boolean {
  // Exactly two segments are needed: a deeper path fails on the count, and the live history.db on
  // the name.
  const segments = path.split('/');
  return segments.length === 2 && segments[0] === APP_DIR && SET_ASIDE_NAME.test(segments[1] ?? '');
}

/** Where a set-aside history lies, while it is still there. */
export function setAsideHistoryTarget(root: string, path: string): string | null {
  if (!isSetAsideHistoryPath(path)) return null;
  // Made absolute like the target, so that the two folders can be compared as text below.
  const folder = resolve(appFolder(root, ''));
  const target = resolve(folder, basename(path));
  return dirname(target) === folder && existsSync(target) ? target : null;
}
