import type { FileHead } from '@corvelane/protocol/model/cloud/cloud-feed';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { FileIdentity } from '@corvelane/storage';
import type { SQLInputValue } from 'node:sqlite';
import { type Entry, type HeldBytes, resourceOf, type ResourceRecord, type TextWaiting } from './resource-record.ts';
import { BELOW, below, now, type Tables } from './tables.ts';
import { clearNameMark } from './unsynced.ts';

const many = ({ sql }: Tables, where: string, ...values: SQLInputValue[]): ResourceRecord[] =>
  sql(`SELECT * FROM resource ${where}`)
    .all(...values)
    .map(resourceOf);

const one = ({ sql }: Tables, where: string, ...values: SQLInputValue[]): ResourceRecord | null => {
  const row = sql(`SELECT * FROM resource ${where} LIMIT 1`).get(...values);
  return row ? resourceOf(row) : null;
};

/** All that this folder knows, deleted ones too, by path. */
export const resources = (tables: Tables): ResourceRecord[] => many(tables, 'ORDER BY path');
export const resource = (tables: Tables, id: ResourceId): ResourceRecord | null => one(tables, 'WHERE id = ?', id);
export const live = (tables: Tables, path: string): ResourceRecord | null =>
  one(tables, 'WHERE path = ? AND deleted_at IS NULL', path);

/** Whose file has this inode. */
export const heldAs = (tables: Tables, ino: string): ResourceRecord | null =>
  one(tables, 'WHERE local_ino = ? AND deleted_at IS NULL', ino);

/** As much of a resource with a file in the folder as a look at that file needs. */
export interface HeldFile extends Pick<ResourceRecord, 'id' | 'kind' | 'path' | 'textWaiting' | 'local'> {
  /** When the bytes that the cloud has too were written, and how many they are. */
  heldMs: number | null;
  heldSize: number | null;
}

/**
 * All that should have a file here, by path. Every round looks at every one of them, so these rows of our own are taken as
 * they are.
 */
export const heldFiles = ({ sql }: Tables): HeldFile[] =>
  sql(
    `SELECT id, kind, path, text_waiting, local_ino, local_size, local_mtime, file_mtime, file_size FROM resource
     WHERE deleted_at IS NULL AND (local_ino IS NOT NULL OR kind = 'file') ORDER BY path`,
  )
    .all()
    .map((row) => ({
      id: row['id'] as ResourceId,
      kind: row['kind'] as HeldFile['kind'],
      path: row['path'] as string,
      textWaiting: row['text_waiting'] as HeldFile['textWaiting'],
      local: row['local_ino'] === null ? null : localOf(row),
      heldMs: row['file_mtime'] as number | null,
      heldSize: row['file_size'] as number | null,
    }));

const localOf = (row: Record<string, unknown>): FileIdentity => ({
  ino: row['local_ino'] as string,
  size: row['local_size'] as number,
  mtimeNs: row['local_mtime'] as string,
});

/** Every path at which something stands, and whether that is a folder. */
export const livePaths = ({ sql }: Tables): Map<string, boolean> =>
  new Map(
    sql("SELECT path, kind = 'folder' AS isFolder FROM resource WHERE deleted_at IS NULL")
      .all()
      .map(({ path, isFolder }) => [String(path), isFolder === 1]),
  );

/** Of those deleted at the path, the latest. */
export const trashed = (tables: Tables, path: string): ResourceRecord | null =>
  one(tables, 'WHERE path = ? AND deleted_at IS NOT NULL ORDER BY deleted_at DESC', path);

export const liveBelow = (tables: Tables, folder: string): ResourceRecord[] =>
  many(tables, `WHERE ${BELOW} AND deleted_at IS NULL ORDER BY path`, ...below(folder));

export const children = (tables: Tables, parentId: ResourceId): ResourceRecord[] =>
  many(tables, 'WHERE parent_id = ? AND deleted_at IS NULL ORDER BY path', parentId);

export const childNames = ({ sql }: Tables, parentId: ResourceId): string[] =>
  sql('SELECT name FROM resource WHERE parent_id = ? AND deleted_at IS NULL')
    .all(parentId)
    .map(({ name }) => String(name));

export const waitingTexts = (tables: Tables): ResourceRecord[] =>
  many(tables, 'WHERE text_waiting IS NOT NULL AND deleted_at IS NULL ORDER BY path');

/** Files whose newest bytes are not here. */
export const unfetched = (tables: Tables): ResourceRecord[] =>
  many(
    tables,
    `WHERE kind = 'file' AND deleted_at IS NULL AND head_version IS NOT NULL
       AND (file_checksum IS NULL OR head_version > file_version) ORDER BY path`,
  );

/** What the cloud has, and whose own file here is not known yet. */
export const unheld = (tables: Tables): ResourceRecord[] =>
  many(tables, 'WHERE local_ino IS NULL AND deleted_at IS NULL AND metadata_revision > 0');

export const wanted = (tables: Tables): ResourceRecord[] =>
  many(tables, 'WHERE wanted_version IS NOT NULL AND deleted_at IS NULL ORDER BY path');

/** Records an entry at its path. What this device holds of it, and has still to fetch or send, stays as it is. */
export function place(tables: Tables, entry: Entry, path: string): void {
  const before = resource(tables, entry.id);
  if (before && before.deletedAt === null && before.path !== path) clearNameMark(tables, before.path);
  store(tables, entry, path, null);
  if (before?.kind === 'folder' && before.path !== path) {
    takeAlong(tables, 'unsynced', before.path, path);
    takeAlong(tables, 'resource', before.path, path);
  }
}

/** Records an entry whose folder, or which itself, is in the trash. */
export const placeTrashed = (tables: Tables, entry: Entry, path: string, deletedAt: string): void =>
  store(tables, entry, path, deletedAt);

function store({ sql }: Tables, entry: Entry, path: string, deletedAt: string | null): void {
  const { id, parentId, kind, name, metadataRevision, contentEpoch } = entry;
  sql(
    `INSERT INTO resource (id, parent_id, kind, name, path, metadata_revision, content_epoch, deleted_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET parent_id = excluded.parent_id, kind = excluded.kind, name = excluded.name,
       path = excluded.path, metadata_revision = excluded.metadata_revision,
       content_epoch = excluded.content_epoch, deleted_at = excluded.deleted_at`,
  ).run(id, parentId, kind, name, path, metadataRevision, contentEpoch, deletedAt);
}

/** A folder may take the name of the one it was in. So that none meets another on the way, all leave before any arrives. */
function takeAlong({ sql }: Tables, table: 'unsynced' | 'resource', from: string, to: string): void {
  const onTheWay = '\u0001';
  const rebase = sql(`UPDATE OR ${table === 'unsynced' ? 'REPLACE' : 'ABORT'} ${table}
    SET path = ? || substr(path, length(?) + 1) WHERE ${BELOW}`);
  rebase.run(onTheWay, from, ...below(from));
  rebase.run(to, onTheWay, ...below(onTheWay));
}

export const accepted = ({ sql }: Tables, id: ResourceId, metadataRevision: number): void =>
  void sql('UPDATE resource SET metadata_revision = ? WHERE id = ?').run(metadataRevision, id);

/** This device has the version's bytes, or keeps its own against it. */
export function holdVersion({ sql }: Tables, id: ResourceId, fileVersion: number | null, held: HeldBytes): void {
  sql(
    `UPDATE resource SET file_version = ?1, file_checksum = ?2, file_size = ?3, file_mtime = ?4,
       wanted_at = CASE WHEN wanted_version <= ?1 THEN NULL ELSE wanted_at END,
       wanted_version = CASE WHEN wanted_version <= ?1 THEN NULL ELSE wanted_version END
     WHERE id = ?5`,
  ).run(fileVersion, held.checksum, held.size, held.mtimeMs, id);
}

export const recordHead = ({ sql }: Tables, id: ResourceId, { version, size, modifiedAt }: FileHead): void =>
  void sql(
    `UPDATE resource SET head_version = ?1, head_size = ?2, head_modified_at = ?3
     WHERE id = ?4 AND ?1 >= coalesce(head_version, 0)`,
  ).run(version, size, modifiedAt, id);

export const wantVersion = ({ sql }: Tables, id: ResourceId, fileVersion: number): void =>
  void sql(
    `UPDATE resource SET wanted_version = max(coalesce(wanted_version, 0), ?), wanted_at = coalesce(wanted_at, ?)
     WHERE id = ?`,
  ).run(fileVersion, now(), id);

export const textWaits = ({ sql }: Tables, id: ResourceId, waiting: TextWaiting): void =>
  void sql('UPDATE resource SET text_waiting = ? WHERE id = ?').run(waiting, id);

export const textSettled = ({ sql }: Tables, id: ResourceId): void =>
  void sql('UPDATE resource SET text_waiting = NULL WHERE id = ?').run(id);

export const historyFetched = ({ sql }: Tables, id: ResourceId, version: number): void =>
  void sql('UPDATE resource SET history_version = ? WHERE id = ?').run(version, id);

/** The file counts as not held, and its newest version is fetched again. */
export const forgetHeld = ({ sql }: Tables, id: ResourceId): void =>
  void sql(
    'UPDATE resource SET file_version = NULL, file_checksum = NULL, file_size = NULL, file_mtime = NULL WHERE id = ?',
  ).run(id);

const HOLD_LOCAL = 'UPDATE resource SET local_ino = ?1, local_size = ?2, local_mtime = ?3';

/**
 * What is known of a file's bytes belongs to the file that they were in. Another one at its path may have the same size,
 * and the same time too: many systems note it no more exactly than to some milliseconds.
 */
export const holdLocal = ({ sql }: Tables, id: ResourceId, { ino, size, mtimeNs }: FileIdentity): void =>
  void sql(
    `${HOLD_LOCAL}, file_mtime = CASE WHEN file_mtime IS NOT NULL AND local_ino <> ?1 THEN -1 ELSE file_mtime END
     WHERE id = ?4`,
  ).run(ino, size, mtimeNs, id);

/**
 * Another program wrote the page or canvas. That its text is to be sent is stored with the new file's identity: known
 * first by itself, the file would pass for one that was sent already.
 */
export const holdEdited = ({ sql }: Tables, id: ResourceId, { ino, size, mtimeNs }: FileIdentity): void =>
  void sql(
    `${HOLD_LOCAL}, text_waiting = CASE WHEN text_waiting IN ('clash', 'rejoin') THEN text_waiting ELSE 'send' END
     WHERE id = ?4`,
  ).run(ino, size, mtimeNs, id);

const DROP_LOCAL = 'UPDATE resource SET local_ino = NULL, local_size = NULL, local_mtime = NULL';

export function dropLocalOf({ sql }: Tables, ids: readonly ResourceId[]): void {
  for (const id of ids) sql(`${DROP_LOCAL} WHERE id = ?`).run(id);
}

/** With a folder, what is below it. Below a deleted one only what went with it: the rest belongs to a new folder. */
export function dropLocal(tables: Tables, { id, kind, path, deletedAt }: ResourceRecord): void {
  dropLocalOf(tables, [id]);
  if (kind === 'folder') tables.sql(`${DROP_LOCAL} WHERE ${BELOW}${onlyDeleted(deletedAt)}`).run(...below(path));
}

const onlyDeleted = (deletedAt: string | null): string => (deletedAt === null ? '' : ' AND deleted_at IS NOT NULL');

/** With a folder goes everything below it, at the same time, by which it is known later. */
export function markDeleted(tables: Tables, id: ResourceId, at: string): void {
  const { sql } = tables;
  const found = resource(tables, id);
  if (!found) return;
  dropLocal(tables, found);
  if (found.deletedAt !== null) return;
  clearNameMark(tables, found.path);
  const leave = 'UPDATE resource SET deleted_at = ?, wanted_version = NULL, wanted_at = NULL WHERE';
  if (found.kind === 'folder') {
    sql(`${leave} ${BELOW} AND deleted_at IS NULL`).run(at, ...below(found.path));
    sql(`DELETE FROM unsynced WHERE ${BELOW}`).run(...below(found.path));
  }
  sql(`${leave} id = ?`).run(at, id);
}

/** Forgets a resource and, for a folder, what is below it. */
export function remove(tables: Tables, id: ResourceId): void {
  const found = resource(tables, id);
  if (!found) return;
  dropLocal(tables, found);
  if (found.kind === 'folder') {
    tables.sql(`DELETE FROM resource WHERE ${BELOW}${onlyDeleted(found.deletedAt)}`).run(...below(found.path));
  }
  forget(tables, id);
}

export const forget = ({ sql }: Tables, id: ResourceId): void => void sql('DELETE FROM resource WHERE id = ?').run(id);
