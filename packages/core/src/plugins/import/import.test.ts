/*
 * Follows plugin packages from a source folder into the plugins folder and out again: preview,
 * install, removal and settling after a crash. The tests work on real files in a temporary folder
 * and cause failures by replacing single methods of the store. `folder`, `source` and `store` are
 * shared but made anew before each test, so a patched store does not outlast its test.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { FolderStore } from '@corvelane/storage';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fingerprintFolder } from '../packages/fingerprint.ts';
import { testManifest } from '../test/manifest.ts';
import { installPlugins } from './install-plugins.ts';
import { removePackage, settleInterrupted } from './interrupted.ts';
import { previewPlugins } from './preview-plugins.ts';

let folder: string;
let source: string;
let store: FolderStore;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'plugins-'));
  source = join(folder, 'source');
  store = new FolderStore(join(folder, 'plugins'));
  // The root has to exist, since `listed` reads it with readdir(), which throws for an absent
  // folder.
  await store.mkdirp('');
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

const manifest = (...of: Parameters<typeof testManifest>): string => JSON.stringify(testManifest(...of));

/**
 * The default root is looked up at each call, so it is the source of the running test. Files that
 * exist are overwritten, which is how a later step offers a new version.
 */
async function put(files: Record<string, string>, root = source): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
}

const preview = () => previewPlugins(`local:${source}`, (name) => store.exists(name));
/**
 * Previews afresh at each call, so it sees what was put into the source since the last one.
 */
const install = async (...ids: string[]) => installPlugins(await preview(), ids, store);
/** What a person would find in the plugins folder, hidden folders included. */
const listed = async (): Promise<string[]> => (await readdir(store.root)).toSorted();

// Much of this source must be passed over: "hidden" in node_modules, the name with a colon, and
// "six", which lies one folder deeper than "five". "inner" is no package of its own but stays part
// of "one".
test('packages are found, described and installed as they were shown', async () => {
  await put({
    'one/manifest.json': manifest('one', { connectors: ['server.json'], permissions: { read: 'workspace' } }),
    'one/server.json': '{ "transport": "stdio" }',
    'one/node_modules/x/manifest.json': manifest('hidden'),
    'one/lib/a:b.js': 'no name for a file everywhere',
    'one/inner/manifest.json': manifest('inner'),
    'broken/manifest.json': '[]',
    'twin/manifest.json': manifest('one'),
    '1/2/3/4/five/manifest.json': manifest('five'),
    '1/2/3/4/5/six/manifest.json': manifest('six'),
  });
  // A link is no part of a package. Had it been copied, fingerprintFolder() at the end would
  // throw.
  await symlink('/etc/passwd', join(source, 'one/link'));
  // This older package makes `replaces` true for both entries with the id "one", and its old.js
  // must be gone afterwards.
  await put({ 'one/old.js': '' }, store.root);
  const { packages } = await preview();
  // The order follows the folders "1", "broken", "one" and "twin", not the ids.
  expect(packages.map(({ entry: { id, name, replaces, error } }) => [id, name, replaces, error])).toEqual([
    ['five', 'FIVE', false, undefined],
    ['broken', 'broken', false, 'the file must contain a JSON object'],
    ['one', 'ONE', true, undefined],
    ['one', 'ONE', true, undefined],
  ]);
  const [, , one] = packages;
  expect(one!.entry.sheet!.can).toEqual([
    'Can read pages in this workspace',
    'Runs a connector as a program on your computer, which these limits do not cover',
  ]);

  // Two packages have the id "one": the first is installed and the second skipped. "broken" has an
  // error, and "none" matches nothing.
  expect(await install('one', 'broken', 'none')).toEqual(['one']);
  expect(await listed()).toEqual(['one']);
  expect((await store.walk('one')).map(({ path }) => path)).toEqual([
    'one/inner',
    'one/inner/manifest.json',
    'one/manifest.json',
    'one/server.json',
  ]);
  // The preview hashed the files it meant to copy, this call hashes what really lies there; an
  // extra or altered file would make them differ.
  expect(await fingerprintFolder(store.abs('one'))).toBe(one!.entry.fingerprint);
});

test('what is too large or goes away while it is copied installs nothing', async () => {
  // b/big alone is 25 × 1024 × 1024 bytes, and the manifests counted by the same guard bring the
  // total above that. "a" was finished before and stays.
  await put({ 'a/manifest.json': manifest('a'), 'b/manifest.json': manifest('b'), 'b/big': 'x'.repeat(26_214_400) });
  await expect(install('a', 'b')).rejects.toThrow('That folder holds more than 25 MiB.');
  expect(await listed()).toEqual(['a']);

  const write = store.writeBinary.bind(store);
  // The first part of the path is the staging folder. It vanishes after a write that succeeded, so
  // the next renewal of the claim fails.
  store.writeBinary = async (path, data) => {
    await write(path, data);
    await rm(store.abs(path.split('/')[0]!), { recursive: true });
  };
  await put({ 'a/manifest.json': manifest('a', { version: '2.0.0' }) });
  await expect(install('a')).rejects.toMatchObject({ code: 'staging-lost' });
  // Drops the first byte, so the file is one byte shorter than the size noted while staging.
  store.writeBinary = async (path, data) => write(path, data.subarray(1));
  await expect(install('a')).rejects.toMatchObject({
    code: 'install-incomplete',
    message: expect.stringMatching(/^a did not install completely: manifest.json is \d+ bytes, not the \d+ that were/),
  });
  // Both failures came before the swap, so the first version is untouched and no staging folder is
  // left.
  expect(await listed()).toEqual(['a']);
  expect(await readFile(store.abs('a/manifest.json'), 'utf8')).toBe(manifest('a'));
});

test('a crash between any two renames loses no package, and nothing old comes back', async () => {
  await put({ 'manifest.json': manifest('a'), 'new.js': '' });
  // Its manifest names another plugin: the folder is what counts.
  await put({ 'a/manifest.json': manifest('b'), 'a/old.js': '', 'kept/manifest.json': manifest('kept') }, store.root);
  const files = async (): Promise<string[]> =>
    (await store.walk()).filter(({ kind }) => kind === 'file').map(({ path }) => path);
  const old = await files();

  const realRename = store.replaceTree.bind(store);
  const crashed = new Error('crash');
  // As far as the old package has left its place and the new one is still aside.
  store.replaceTree = async (from, to) => {
    // For "a" this gives ".a.0123456789ab.replaced", from which settling reads the place to put it
    // back.
    await rename(store.abs(to), store.abs(`.${to}.0123456789ab.replaced`));
    // Moved out of the staging folder, which the `finally` of the install deletes; a real crash
    // would have left it.
    await rename(store.abs(from), store.abs('.installing-crashed'));
    throw crashed;
  };
  await expect(install('a')).rejects.toBe(crashed);
  expect(await files()).toEqual(['kept/manifest.json']);
  await settleInterrupted(store, 60_000);
  expect(await files()).toEqual(old);
  // The old package is back because its place was free. The staging folder is younger than a
  // minute, so it could belong to a running install and stays until its time is set back.
  expect(await listed()).toEqual(['.installing-crashed', 'a', 'kept']);
  await utimes(store.abs('.installing-crashed'), 0, 0);
  await settleInterrupted(store, 60_000);
  expect(await listed()).toEqual(['a', 'kept']);

  store.replaceTree = realRename;
  await install('a');
  // The older one could not be deleted.
  await put({ '.a.0123456789ab.replaced/manifest.json': manifest('b') }, store.root);
  const deleteTree = store.deleteTree.bind(store);
  // Just the last deletion of a removal fails; removePackage() warns and still resolves.
  store.deleteTree = async (path) => (path.startsWith('.removing-') ? Promise.reject(crashed) : deleteTree(path));
  await removePackage(store, 'a');
  store.deleteTree = deleteTree;
  expect(await files()).toEqual(['kept/manifest.json']);
  // The leftover of "a" had to go before "a" itself, or settling would now find the place free and
  // move it back.
  await settleInterrupted(store, 60_000);
  expect(await listed()).toEqual(['kept']);
});
