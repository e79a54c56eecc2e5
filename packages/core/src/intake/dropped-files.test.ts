/*
 * Runs `copyDroppedFiles` against real files in a temporary directory. Sources are created under
 * `outside`, and a `FileStore` in the neighbouring `workspace` receives the copies. Each test gets
 * a new directory and target, and the directory is deleted afterwards, so names taken in one test
 * do not affect the next.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { FileStore } from '@corvelane/storage';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { copyDroppedFiles, type DropTarget } from './dropped-files.ts';

let root: string;
let outside: string;
let target: DropTarget;
let documents: string[];

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'dropped-'));
  outside = join(root, 'outside');
  const files = new FileStore(join(root, 'workspace'));
  await files.ensureLayout();
  documents = [];
  target = {
    files,
    async writeDocument(path, text) {
      await files.writeNew(path, text);
      // Recorded only after the write succeeds, so a refused name does not show up in `documents`.
      documents.push(path);
    },
    copyFile: (source, path) => files.copyIn(source, path),
    makeFolder: (path) => files.mkdir(path),
  };
});
afterEach(() => rm(root, { recursive: true, force: true }));

/**
 * The content defaults to the path, so a copied file tells which source it came from.
 */
async function put(path: string, content: string | Uint8Array = path): Promise<string> {
  const file = join(outside, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content);
  return file;
}
/**
 * Sorted, because the order of a directory listing is not guaranteed.
 */
const listed = async (path = ''): Promise<string[]> => (await readdir(target.files.abs(path))).toSorted();

it('gives every copy a name of its own', async () => {
  await writeFile(target.files.abs('Report.pdf'), 'mine');
  await mkdir(target.files.abs('photos'));
  const sources = [await put('report.pdf'), await put('a/a.txt'), await put('b/a.txt'), await put('.env')];
  await put('Photos/inner/x.png');
  const { imported, failed } = await copyDroppedFiles(target, [...sources, join(outside, 'Photos')], '');
  // Taken names are matched without regard to case: `report.pdf` gives way to `Report.pdf`, and
  // `Photos` to `photos`. The second `a.txt` gets a number, and `.env` loses its dot. Files come
  // before folders in the result.
  expect(imported).toEqual(['report 2.pdf', 'a.txt', 'a 2.txt', 'env', 'Photos 2/inner/x.png']);
  expect(failed).toEqual([]);
  expect(await readFile(target.files.abs('Report.pdf'), 'utf8')).toBe('mine');
  expect(await readFile(target.files.abs('a 2.txt'), 'utf8')).toBe('b/a.txt');
});

it('takes the next name when somebody else was faster', async () => {
  const { copyFile } = target;
  target.copyFile = async (source, path) => {
    // The free names were read before copying began, so `a.txt` still looks free. Creating it just
    // before the copy forces the refusal that leads to `a 2.txt`.
    if (path === 'a.txt') await writeFile(target.files.abs(path), 'other');
    await copyFile(source, path);
  };
  expect((await copyDroppedFiles(target, [await put('a.txt')], '')).imported).toEqual(['a 2.txt']);
});

it('writes pages and canvases as documents, in whatever encoding they come', async () => {
  // The first text is not valid UTF-8, and the second begins with the byte order mark of
  // little-endian UTF-16, so reading either as plain UTF-8 would fail the expectations below.
  const sources = [
    await put('Notes.markdown', Uint8Array.of(0x63, 0x61, 0x66, 0xe9)),
    await put('Wide.md', Uint8Array.of(0xff, 0xfe, 0x41, 0, 0xac, 0x20)),
    await put('Board.excalidraw', '{}'),
  ];
  await copyDroppedFiles(target, sources, 'team:');
  // Files are copied side by side and may finish in any order, hence the sorting.
  expect(documents.toSorted()).toEqual(['team:Board.excalidraw', 'team:Notes.md', 'team:Wide.md']);
  expect(await readFile(target.files.abs('team:Notes.md'), 'utf8')).toBe('café');
  expect(await readFile(target.files.abs('team:Wide.md'), 'utf8')).toBe('A€');
});

it('leaves out what a folder hides, and links', async () => {
  for (const path of ['.git/config', '.DS_Store', 'node_modules/x/index.js', 'kept.txt']) await put(`folder/${path}`);
  await symlink('/etc/hostname', join(outside, 'folder/link'));
  // `failed` stays empty because hidden entries and links inside a dropped folder are skipped
  // silently; the next test drops such things directly and expects a report.
  const { failed } = await copyDroppedFiles(target, [join(outside, 'folder')], '');
  expect([failed, await listed('folder')]).toEqual([[], ['kept.txt']]);
});

it('says why something was not copied, and copies the rest', async () => {
  const link = join(outside, 'link');
  const fine = await put('fine.txt');
  await symlink(fine, link);
  const gone = join(outside, 'gone');
  const nameless = await put('...');
  const hidden = await put('node_modules/x');
  // Sources are examined one after another, so failures keep the order given here. `root` and `/`
  // both contain the workspace, and copying either would copy the target into itself. That check
  // comes before the naming, which is why `/` reports a cycle.
  const result = await copyDroppedFiles(target, [link, gone, nameless, dirname(hidden), root, '/', fine], '');
  expect(result.failed).toEqual([
    { path: link, code: 'not_a_file' },
    { path: gone, code: 'file_not_found' },
    { path: nameless, code: 'unsafe_file_name' },
    { path: dirname(hidden), code: 'unsafe_file_name' },
    { path: root, code: 'folder_cycle' },
    { path: '/', code: 'folder_cycle' },
  ]);
  expect(await listed()).toEqual(['fine.txt']);
});
