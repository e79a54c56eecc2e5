/*
 * Runs backupWorkspace and snapshotDatabase on real files in a new temporary folder for each test.
 * The tests cover what a copy must contain, files that vanish while it is made, and failures that
 * must reach the caller.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { beforeEach, expect, test } from 'vitest';
import { backupWorkspace, snapshotDatabase } from './backup.ts';

let root: string;
let target: string;
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'));
  root = join(folder, 'Notes');
  // Neither this folder nor "copies" above it is made here: the backup has to create both.
  target = join(folder, 'copies/Notes');
  mkdirSync(root);
});

function write(path: string, text: string): void {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), text);
}

test('every file is copied as it is, and databases with what was just committed', async () => {
  write('Data/Plan.md', 'plan');
  // Times are given in seconds here but read back in milliseconds, so 200 becomes 200_000.
  utimesSync(join(root, 'Data/Plan.md'), 100, 200);
  symlinkSync('Data/Plan.md', join(root, 'link'));
  mkdirSync(join(root, 'Empty'));
  // A named pipe has no content to copy, and reading one without a writer would block. It must be
  // missing from the copy.
  if (process.platform !== 'win32') execFileSync('mkfifo', [join(root, 'pipe')]);
  write('.corvelane/notes-wal', 'no side file');
  write('.corvelane/plugins/x/data.db', 'no database of ours');
  write('.corvelane/broken.db', 'no database at all, but long enough to be read as the header of one: '.repeat(20));
  write('.corvelane/broken.db-wal', 'beside it');
  const db = new DatabaseSync(join(root, '.corvelane/index.db'));
  try {
    db.exec('PRAGMA journal_mode = WAL; CREATE TABLE t (n); INSERT INTO t VALUES (7)');
    // While the connection is open the new row is still in this side file. The copy has no such
    // file, so its index.db must hold the 7 itself.
    expect(existsSync(join(root, '.corvelane/index.db-wal'))).toBe(true);
    await backupWorkspace(root, target);
  } finally {
    db.close();
  }

  const names = readdirSync(target, { recursive: true }).map(String).toSorted();
  expect(names).toEqual([
    '.corvelane',
    '.corvelane/broken.db',
    '.corvelane/broken.db-wal',
    '.corvelane/index.db',
    '.corvelane/notes-wal',
    '.corvelane/plugins',
    '.corvelane/plugins/x',
    '.corvelane/plugins/x/data.db',
    'Data',
    'Data/Plan.md',
    'Empty',
    'link',
  ]);
  for (const same of ['Data/Plan.md', 'link', '.corvelane/broken.db', '.corvelane/broken.db-wal']) {
    expect(readFileSync(join(target, same))).toEqual(readFileSync(join(root, same)));
  }
  expect(statSync(join(target, 'Data/Plan.md')).mtimeMs).toBe(200_000);
  const copy = new DatabaseSync(join(target, '.corvelane/index.db'), { readOnly: true });
  expect(copy.prepare('SELECT n FROM t').get()).toEqual({ n: 7 });
  copy.close();
});

test('files that vanish meanwhile do not stop it', async () => {
  for (let i = 0; i < 300; i++) write(`Data/${i % 30}/${i}.md`, 'text');
  let isDone = false;
  const copying = backupWorkspace(root, target).finally(() => (isDone = true));
  // Each await lets the copying go on in between. From 270 on whole folders go, beginning with
  // Data/0, whose 0.md must have been copied by then.
  for (let i = 0; i < 300 && !isDone; i++) {
    await writeFile(join(root, `Data/${i % 30}/${i}.md.tmp`), 'new');
    await rm(join(root, `Data/${i % 30}/${i}.md.tmp`));
    if (i >= 270) await rm(join(root, `Data/${i % 30}`), { recursive: true });
  }
  await copying;
  expect(readFileSync(join(target, 'Data/0/0.md'), 'utf8')).toBe('text');
});

test('whatever else fails ends it', async () => {
  await expect(backupWorkspace(join(root, 'none'), target)).rejects.toMatchObject({ code: 'ENOENT' });
  // A missing database must be an error and not be created empty.
  await expect(snapshotDatabase(join(root, 'none.db'), join(root, 'copy.db'))).rejects.toThrow('unable to open');
  write('Data/Plan.md', 'plan');
  // A file now has the name "copies", so no folder can be made below it. This write also needs the
  // first failed backup to have left no folder there.
  writeFileSync(dirname(target), 'in the way');
  await expect(backupWorkspace(root, target)).rejects.toMatchObject({ code: 'ENOTDIR' });
});
