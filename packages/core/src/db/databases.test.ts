/*
 * Checks on real files how the workspace folder and its two databases come through reopening,
 * damage and other versions. The index may be thrown away, since the pages can fill it again,
 * while the history has to be upgraded, set aside or refused without losing anything. Each test
 * works in a fresh temporary root made before it.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { beforeEach, expect, test, vi } from 'vitest';
import { prepareWorkspace } from '../workspace/workspace.ts';
import { openHistoryDb, setAsideHistoryTarget } from './history-db.ts';
import { openIndexDb } from './index-db.ts';
import { readVersion } from './pragmas.ts';

let root: string;
const app = (name: string) => join(root, '.corvelane', name);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'workspace-'));
});

test('a folder gets its hidden folder and keeps its identity', async () => {
  const first = await prepareWorkspace(root);
  const written = readFileSync(app('workspace.json'), 'utf8');
  // The second call has to read the identity back; the same text in the file shows that no new one
  // was written.
  expect(await prepareWorkspace(root)).toEqual(first);
  expect(readFileSync(app('workspace.json'), 'utf8')).toBe(written);
  expect(readdirSync(app(''))).toEqual(['.gitignore', 'plugin-data', 'plugins', 'shadow', 'themes', 'workspace.json']);

  // A newer schema is refused, while text that is no JSON gives way to a new identity, with the
  // broken file kept beside it.
  writeFileSync(app('workspace.json'), '{"schemaVersion": 2}');
  await expect(prepareWorkspace(root)).rejects.toMatchObject({ code: 'written-by-newer-app' });
  writeFileSync(app('workspace.json'), '{');
  expect((await prepareWorkspace(root)).workspaceId).not.toBe(first.workspaceId);
  expect(existsSync(app('workspace.json.bad'))).toBe(true);
});

test('the index is built anew for another version or an unreadable file', () => {
  const add = (db: DatabaseSync) =>
    db.exec("INSERT INTO pages (path, title, body, mtime_ms) VALUES ('a.md', 'a', 'roses', 1)");
  const count = (db: DatabaseSync) => db.prepare('SELECT count(*) AS n FROM pages').get()?.['n'];
  // Adds one page, spoils the file and opens it again: a count of 1 means the file was kept, 0
  // that it was built anew. The rows are deleted at the end because the path is unique, and the
  // next round inserts a.md again.
  const reopen = (spoil: (db: DatabaseSync) => void) => {
    const db = openIndexDb(root);
    add(db);
    spoil(db);
    // `spoil` may have closed the database already, and closing it twice throws.
    if (db.isOpen) db.close();
    const again = openIndexDb(root);
    const found = count(again);
    again.exec('DELETE FROM pages');
    again.close();
    return found;
  };
  expect(reopen(() => undefined)).toBe(1);
  // One below the version the index is stamped with, so the file no longer fits and is replaced.
  expect(reopen((db) => db.exec('PRAGMA user_version = 22'))).toBe(0);
  expect(reopen((db) => (db.close(), writeFileSync(app('index.db'), 'garbage'.repeat(999))))).toBe(0);
});

test('the history is upgraded, set aside when unreadable, and refused when newer', () => {
  const quiet = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const { db } = openHistoryDb(root);
  // Equals the number of migration steps, so a new step raises it here and below, and the newer
  // version set on the next line with it.
  expect(readVersion(db)).toBe(4);
  db.exec('PRAGMA user_version = 5');
  db.close();
  // The bytes are compared after the refusal to show that a newer history is left untouched.
  const newer = readFileSync(app('history.db'));
  expect(() => openHistoryDb(root)).toThrow(expect.objectContaining({ code: 'written-by-newer-app' }));
  expect(readFileSync(app('history.db'))).toEqual(newer);

  writeFileSync(app('history.db'), 'garbage'.repeat(999));
  const { db: fresh, setAside } = openHistoryDb(root);
  expect(readVersion(fresh)).toBe(4);
  expect(setAside).toMatch(/^\.corvelane\/history\.unreadable-.*\.db$/);
  expect(readFileSync(setAsideHistoryTarget(root, setAside!)!, 'utf8')).toContain('garbage');
  // The live history lies in the same folder but does not bear a set-aside name, so it is not
  // given out.
  expect(setAsideHistoryTarget(root, '.corvelane/history.db')).toBeNull();
  quiet.mockRestore();
});

test('rows of an older history keep their data', () => {
  const old = openHistoryDb(root).db;
  // Puts the table back to where the second step leaves it, with `edit` but without the later
  // columns. Version 2 then makes only the third and fourth steps run. Dropping the table drops
  // its indexes too, so the third step can create them again.
  old.exec(`
    DROP TABLE checkpoints;
    CREATE TABLE checkpoints (id TEXT PRIMARY KEY, page_path TEXT NOT NULL, actor_kind TEXT NOT NULL, actor_id TEXT NOT NULL,
      actor_name TEXT, status TEXT NOT NULL, started_at TEXT NOT NULL, ended_at TEXT NOT NULL, before_text TEXT NOT NULL,
      after_text TEXT NOT NULL, run_id TEXT, thread_id TEXT, tool_call_id TEXT, intent TEXT NOT NULL DEFAULT 'write', via TEXT,
      trash_id TEXT, finalized INTEGER NOT NULL DEFAULT 1, write_witness TEXT, edit TEXT);
    INSERT INTO checkpoints (id, page_path, actor_kind, actor_id, status, started_at, ended_at, before_text, after_text, edit)
      VALUES ('c', 'a.md', 'user', 'u', 'pending', 't', 't', 'old', 'new', 'e');
    PRAGMA user_version = 2`);
  old.close();
  const { db } = openHistoryDb(root);
  // Old values are carried over, while the columns of the later steps hold their defaults.
  expect(db.prepare('SELECT * FROM checkpoints').get()).toMatchObject({
    before_text: 'old',
    edit: 'e',
    resource_id: null,
    received: 0,
    sent: 0,
    refused: null,
  });
});
