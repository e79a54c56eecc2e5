/*
 * Defines the SQLite schema for what a folder knows of its cloud workspace, and opens the database
 * that holds it. The workspace root becomes a file path through appFolder, openMigratedDb gets
 * that path with the migration list, and only the open handle is passed on. Resource rows are read
 * back by column name, so renaming a column here means changing the SQL and the row schema that
 * use it.
 */
import { REPLICA_MIGRATION_FAILED } from '@corvelane/protocol';
import type { DatabaseSync } from 'node:sqlite';
import { openMigratedDb, type MigrationList } from '../../db/migrations.ts';
import { appFolder } from '../../workspace/app-folder.ts';

export const REPLICA_DB = 'replica.db';

/**
 * The CHECK on `only` limits binding to one row. resource_live_path covers live rows alone:
 * several deleted resources may share "notes/a.md" with one live one, but a second live row there
 * fails. The text_waiting list must match the TextWaiting enum, or storing a new value fails.
 * local_mtime is TEXT because nanoseconds since 1970, about 1.7e18, exceed the 9.0e15 up to which
 * a JavaScript number is exact. AUTOINCREMENT never gives a deleted seq out again, so a late
 * settle cannot hit a newer write.
 */
const TABLES = `
  CREATE TABLE binding (
    only INTEGER PRIMARY KEY CHECK (only = 1),
    workspace_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    replica_id TEXT NOT NULL,
    name TEXT NOT NULL,
    relay_url TEXT NOT NULL,
    cursor TEXT,
    paused INTEGER NOT NULL DEFAULT 0,
    synced_at TEXT,
    max_file_bytes INTEGER,
    selection TEXT,
    threads_synced_at TEXT
  );

  CREATE TABLE resource (
    id TEXT PRIMARY KEY,
    parent_id TEXT,
    kind TEXT NOT NULL,
    name TEXT NOT NULL,
    path TEXT NOT NULL,
    metadata_revision INTEGER NOT NULL,
    content_epoch INTEGER NOT NULL,
    file_version INTEGER,
    head_version INTEGER,
    head_size INTEGER,
    head_modified_at TEXT,
    file_checksum TEXT,
    file_size INTEGER,
    file_mtime REAL,
    wanted_version INTEGER,
    wanted_at TEXT,
    text_waiting TEXT CHECK (text_waiting IN ('send', 'fetch', 'clash', 'rejoin')),
    history_version INTEGER NOT NULL DEFAULT 0,
    local_ino TEXT,
    local_size INTEGER,
    local_mtime TEXT,
    deleted_at TEXT
  );
  CREATE UNIQUE INDEX resource_live_path ON resource (path) WHERE deleted_at IS NULL;
  CREATE INDEX idx_resource_path ON resource (path);
  CREATE INDEX idx_resource_parent ON resource (parent_id);
  CREATE INDEX idx_resource_local_ino ON resource (local_ino);

  CREATE TABLE outbox (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    version INTEGER NOT NULL,
    kind TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    body TEXT NOT NULL,
    refused_code TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX idx_outbox_resource ON outbox (resource_id);

  CREATE TABLE gave_way (
    taken_id TEXT PRIMARY KEY,
    moved_id TEXT NOT NULL,
    commands TEXT NOT NULL,
    changed INTEGER NOT NULL DEFAULT 0
  );

  CREATE TABLE thread_outbox (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    version INTEGER NOT NULL,
    thread_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    key TEXT,
    body TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE INDEX idx_thread_outbox_thread ON thread_outbox (thread_id, kind, key);

  CREATE TABLE thread_revision (thread_id TEXT PRIMARY KEY, revision INTEGER NOT NULL);
  CREATE TABLE device_hold (subject_id TEXT PRIMARY KEY, hold TEXT NOT NULL);
  CREATE TABLE sent_occurrence (occurrence_id TEXT PRIMARY KEY, digest TEXT NOT NULL);
  CREATE TABLE pulled_ended_run (run_id TEXT PRIMARY KEY);
  CREATE TABLE occurrence_take_back (
    workspace_id TEXT NOT NULL,
    replica_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    PRIMARY KEY (workspace_id, replica_id)
  );

  CREATE TABLE unsynced (
    path TEXT PRIMARY KEY,
    reason TEXT NOT NULL CHECK (reason IN ('too_large', 'unsafe_name', 'name_clash', 'unreadable')),
    folder INTEGER NOT NULL,
    size INTEGER,
    suggestion TEXT
  );`;

/**
 * The step's CREATE statements lack IF NOT EXISTS, so running it over existing tables fails. It
 * needs exec, since a prepared statement would run only the first of them. No index covers
 * metadata_revision, so the readThrough count has to go through the resource table itself.
 */
const REPLICA_MIGRATIONS: MigrationList = {
  firstVersion: 23,
  failureCode: REPLICA_MIGRATION_FAILED,
  readThrough: 'SELECT count(*) FROM resource WHERE metadata_revision = 0',
  steps: [(db) => db.exec(TABLES)],
};

/** Opens what a folder knows of the cloud. One that cannot be read is set aside, and the folder follows nothing again. */
export const openReplicaDb = (root: string): DatabaseSync =>
  openMigratedDb(appFolder(root, REPLICA_DB), REPLICA_MIGRATIONS).db;
