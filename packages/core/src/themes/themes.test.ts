/*
 * Runs import, listing and style sheets of themes against real folders on disk. Every test gets
 * its own temporary folder, with the store in one subfolder and the import source in another, and
 * the helpers read these variables when called. Files are put there directly with Node, so a test
 * can also create what the store itself would not be asked to write.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { FolderStore } from '@corvelane/storage';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { installThemes, previewThemes } from './import-themes.ts';
import { findInstalledTheme, installedThemes } from './installed-themes.ts';
import { themeCss, themeRow } from './theme-package.ts';

let folder: string;
let store: FolderStore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'themes-'));
  store = new FolderStore(join(folder, 'themes'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * `more` is spread last, so it can replace a default: `{ type: 'light' }` wins over dark, and two
 * swatches make the manifest faulty.
 */
const manifest = (name: string, more: object = {}): string =>
  JSON.stringify({
    name,
    label: name.toUpperCase(),
    type: 'dark',
    swatches: ['#000', '#111', '#f80'],
    vars: {},
    ...more,
  });

/**
 * The default root is evaluated at each call and so follows the store that beforeEach has just
 * made.
 */
function put(files: Record<string, string>, root = store.root): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
}

const source = (): string => join(folder, 'source');
/**
 * A theme counts as replaced when the store already has something under its name.
 */
const preview = () => previewThemes(`local:${source()}`, (name) => store.exists(name));
const filesOf = async (name: string): Promise<string[]> =>
  (await store.walk(name)).flatMap(({ path, kind }) => (kind === 'file' ? [path] : []));

test('themes are found, described, and installed over those of the same name', async () => {
  // An older dawn is in place before the import, to show what becomes of its files.
  put({ 'dawn/manifest.json': manifest('dawn'), 'dawn/old.png': '' });
  put(
    {
      'sunset/manifest.json': manifest('dawn'),
      'sunset/theme.css': '',
      'sunset/img/a.png': 'a',
      'sunset/node_modules/x.js': '',
      'dist/built/manifest.json': manifest('built'),
      'plain/manifest.json': manifest('plain', { type: 'light' }),
      'odd/manifest.json': manifest('odd', { variables: [{ name: '--a', title: 'A', type: 'select', default: 'x' }] }),
    },
    source(),
  );
  const found = await preview();
  const problem = 'variables.0 options belong to select variables only, and select requires them';
  // `dist/built` is missing because its parent folder is skipped. `odd` has a faulty manifest and
  // falls back to its folder's name and the light type, while the folder `sunset` goes by its
  // manifest's name, dawn.
  expect(found.packages.map(({ entry }) => entry)).toEqual([
    { name: 'odd', label: 'odd', type: 'light', hasCss: false, replaces: false, error: problem },
    { name: 'plain', label: 'PLAIN', type: 'light', hasCss: false, replaces: false },
    { name: 'dawn', label: 'DAWN', type: 'dark', hasCss: true, replaces: true },
  ]);
  // `odd` is chosen but has an error, and `none` matches no package, so neither is installed.
  expect(await installThemes(found, ['dawn', 'odd', 'none'], store)).toEqual(['dawn']);
  // `old.png` is still there, as installing writes files and deletes none. The file under
  // node_modules was not listed and so not copied.
  expect((await filesOf('')).toSorted()).toEqual([
    'dawn/img/a.png',
    'dawn/manifest.json',
    'dawn/old.png',
    'dawn/theme.css',
  ]);
});

test('folders with a manifest are listed under their own name, with what is wrong about them', async () => {
  put({
    'sunset/manifest.json': manifest('dawn'),
    'Two tones/manifest.json': manifest('two', { swatches: ['a', 'b'] }),
    'none/theme.css': '',
    'plugin:x/manifest.json': manifest('x'),
    '.hidden/manifest.json': manifest('hidden'),
  });
  const rows = await Promise.all((await installedThemes(store)).map(themeRow));
  // The capital T sorts before the small s, because names are compared by code unit. `none` lacks
  // a manifest, and `plugin:x` has the prefix kept for plugins.
  expect(rows).toEqual([
    { name: 'Two tones', error: expect.stringContaining('swatches') },
    { name: 'sunset', manifest: expect.objectContaining({ name: 'dawn' }) },
  ]);
});

test('a style sheet reaches the files of its own theme alone', async () => {
  const css = `a { background: url(it/1.png) } b { background: url(../other/2.png) } c { background: url(out.png) }`;
  put({ "it's/theme.css": css, "it's/it/1.png": '', 'other/2.png': '' });
  // The link lies inside the theme but leads out of it, so a check of the path's spelling alone
  // would let it pass.
  symlinkSync(join(store.root, 'other/2.png'), join(store.root, "it's/out.png"));
  const served = await themeCss(findInstalledTheme(store, "it's")!);
  // Only declarations are removed; the emptied rules `b { }` and `c { }` stay.
  expect(served).toEqual({
    css: expect.stringContaining(`a { background: url("cvl-asset://theme/it's/it/1.png") } b { } c { }`),
    dropped: ['dropped url(../other/2.png)', 'dropped url(out.png)'],
  });
  // `other` has a folder but no sheet, `gone` has no folder, and `../plugins` already fails as a
  // name.
  expect(await themeCss(findInstalledTheme(store, 'other')!)).toBeNull();
  expect(await themeCss(findInstalledTheme(store, 'gone')!)).toBeNull();
  expect(findInstalledTheme(store, '../plugins')).toBeNull();
});
