/*
 * Tests the settings file and the record of package sources on real files. Each test gets a new
 * temporary workspace, so the store that settings.ts keeps for a root is never shared between
 * tests. What is on disk is read back directly, to tell what was stored from what was merely
 * answered.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FolderStore } from '@corvelane/storage';
import { beforeEach, expect, test } from 'vitest';
import { appFolder } from './app-folder.ts';
import { installSourceStore } from './install-sources.ts';
import { approveDomain, DEFAULT_SETTINGS, loadSettings, updateSettings } from './settings.ts';

let root: string;
let file: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'settings-'));
  mkdirSync(join(root, '.corvelane'));
  file = appFolder(root, 'settings.json');
});

const stored = (): unknown => JSON.parse(readFileSync(file, 'utf8'));

test('defaults stand in for a missing file and for missing members', async () => {
  expect(await loadSettings(root)).toEqual(DEFAULT_SETTINGS);
  // Reading fills in defaults but does not write them.
  expect(existsSync(file)).toBe(false);
  writeFileSync(file, '{"ui": {"theme": "dark"}}');
  expect(await loadSettings(root)).toEqual({ ...DEFAULT_SETTINGS, ui: { ...DEFAULT_SETTINGS.ui, theme: 'dark' } });
});

test('an unusable file is set aside whole, a newer one left alone', async () => {
  // Only the width is wrong, yet the valid profile name is not rescued either: both loads answer
  // plain defaults.
  writeFileSync(file, '{"ui": {"sidebarWidth": "wide"}, "profile": {"name": "Ada"}}');
  expect(await Promise.all([loadSettings(root), loadSettings(root)])).toEqual([DEFAULT_SETTINGS, DEFAULT_SETTINGS]);
  expect(existsSync(`${file}.bad`)).toBe(true);
  // One above the version that settings.ts writes. Even an empty change is refused then, and the
  // file keeps its content.
  writeFileSync(file, '{"schemaVersion": 3}');
  await expect(updateSettings(root, {})).rejects.toMatchObject({ code: 'written-by-newer-app' });
  expect(stored()).toEqual({ schemaVersion: 3 });
});

test('a change replaces single members, and templates one by one', async () => {
  const template = {
    id: 'a',
    version: '1.0.0',
    folder: 'A',
    installedAt: '',
    by: '',
    firstRun: 'pending',
    firstRunAgent: '',
    firstRunMessage: '',
    wrote: [],
    grants: [],
  };
  await updateSettings(root, { ai: { defaultModel: 'a:b' }, templates: { a: template } });
  const settings = await updateSettings(root, {
    ai: { approvedDomains: ['x.org'] },
    templates: { b: { ...template, id: 'b' } },
  });
  // The default model comes from the first change and the domains from the second, since a patch
  // is merged within its section.
  expect(settings.ai).toEqual({ ...DEFAULT_SETTINGS.ai, defaultModel: 'a:b', approvedDomains: ['x.org'] });
  expect(Object.keys(settings.templates)).toEqual(['a', 'b']);
  expect(stored()).toEqual(settings);
  // Compared as arrays, so the order of the sections counts as well.
  expect(Object.keys(settings)).toEqual(Object.keys(DEFAULT_SETTINGS));
  // The check comes before the write, so a refused size leaves the stored settings as they were.
  await expect(updateSettings(root, { ui: { editorFontSize: 30 } })).rejects.toThrow('ui.editorFontSize');
  expect(stored()).toEqual(settings);
});

test('domains approved at the same time are all kept', async () => {
  // ".A.org " is stored as "a.org", and the blank one comes down to nothing and adds nothing.
  await Promise.all([approveDomain(root, '.A.org '), approveDomain(root, 'b.org'), approveDomain(root, ' ')]);
  const { mtimeMs } = statSync(file);
  // "a.org" is approved already, so no write happens and the file's time stays the same. The "*"
  // was there from the defaults.
  expect(await approveDomain(root, 'a.org')).toEqual(['*', 'a.org', 'b.org']);
  expect(statSync(file).mtimeMs).toBe(mtimeMs);
});

test('the source of a package is listed while the package is there', async () => {
  const packages = new FolderStore(root);
  const installs = appFolder(root, 'installs.json');
  // One folder store serves both kinds. No folder "Dusk" is ever made, so that theme is recorded
  // but not listed.
  const sources = installSourceStore(installs, { plugins: packages, themes: packages });
  await sources.recordPlugin('notes', 'https://example.org/notes');
  await sources.recordTheme('Dusk', '/themes/dusk');
  await packages.mkdir('notes');
  const listed = { plugins: [{ id: 'notes', source: 'https://example.org/notes' }], themes: [] };
  expect(await sources.list()).toEqual(listed);
  await rm(join(root, 'notes'), { recursive: true });
  expect((await sources.list()).plugins).toEqual([]);
  await packages.mkdir('notes');
  expect(await sources.list()).toEqual(listed);

  // Neither forgetting a name that was never recorded nor a refused record may change the file.
  const before = readFileSync(installs, 'utf8');
  await sources.forgetTheme('constructor');
  await expect(sources.recordPlugin('../notes', 'x')).rejects.toMatchObject({ code: 'invalid_store_file' });
  expect(readFileSync(installs, 'utf8')).toBe(before);
  await sources.forgetPlugin('notes');
  expect(await sources.list()).toEqual({ plugins: [], themes: [] });
});
