import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { appFolder } from '../workspace/app-folder.ts';
import { readVersion, writeAhead } from './pragmas.ts';

const SCHEMA_VERSION = 23;
/** Where the body stands among the full-text columns, for snippets. */
export const BODY_COLUMN_INDEX = 1;

/** Opens the index, which holds only what the workspace's files can give again. */
export function openIndexDb(root: string): DatabaseSync {
  return openStampedDb(appFolder(root, 'index.db'), SCHEMA_VERSION, createSchema);
}

/** Everything in it comes back from the files. */
export const removeIndexDb = (root: string): void => removeDb(appFolder(root, 'index.db'));

function removeDb(path: string): void {
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true });
}

/** Opens a database that is thrown away and built anew when another version, or nobody readable, stamped it. */
function openStampedDb(path: string, version: number, create: (db: DatabaseSync) => void): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true });
  if (stampOf(path) !== version) removeDb(path);
  const db = new DatabaseSync(path, { allowExtension: true });
  writeAhead(db);
  create(db);
  db.exec(`PRAGMA user_version = ${version}`);
  return db;
}

function stampOf(path: string): number | null {
  try {
    const db = new DatabaseSync(path, { readOnly: true });
    try {
      return readVersion(db);
    } finally {
      db.close();
    }
  } catch {
    return null;
  }
}

/** The tree, the memory list, folder notes and the projects list are read from the derived columns, never from page files. */
export function createSchema(db: DatabaseSync): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS pages (
      rowid INTEGER PRIMARY KEY,
      path TEXT NOT NULL UNIQUE,
      title TEXT NOT NULL,
      body TEXT NOT NULL,
      mtime_ms REAL NOT NULL,
      icon TEXT,
      description TEXT,
      memory_type TEXT,
      origin_run_id TEXT,
      memory_sources TEXT,
      agent_notes TEXT,
      project_id TEXT
    );
    CREATE VIRTUAL TABLE IF NOT EXISTS pages_fts USING fts5(
      title, body, content='pages', content_rowid='rowid', tokenize='unicode61 remove_diacritics 2'
    );
    CREATE TRIGGER IF NOT EXISTS pages_ai AFTER INSERT ON pages BEGIN
      INSERT INTO pages_fts (rowid, title, body) VALUES (new.rowid, new.title, new.body);
    END;
    CREATE TRIGGER IF NOT EXISTS pages_ad AFTER DELETE ON pages BEGIN
      INSERT INTO pages_fts (pages_fts, rowid, title, body) VALUES ('delete', old.rowid, old.title, old.body);
    END;
    CREATE TRIGGER IF NOT EXISTS pages_au AFTER UPDATE ON pages BEGIN
      INSERT INTO pages_fts (pages_fts, rowid, title, body) VALUES ('delete', old.rowid, old.title, old.body);
      INSERT INTO pages_fts (rowid, title, body) VALUES (new.rowid, new.title, new.body);
    END;
    CREATE TABLE IF NOT EXISTS links (from_path TEXT NOT NULL, target TEXT NOT NULL, line INTEGER NOT NULL);
    CREATE INDEX IF NOT EXISTS idx_links_from ON links (from_path);
    CREATE INDEX IF NOT EXISTS idx_links_target ON links (target);
    CREATE TABLE IF NOT EXISTS tags (page_path TEXT NOT NULL, tag TEXT NOT NULL, UNIQUE (page_path, tag));
    CREATE INDEX IF NOT EXISTS idx_tags_tag ON tags (tag);
  `);
}
