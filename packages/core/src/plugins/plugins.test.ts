/*
 * Runs plugins against a real engine in a temporary workspace, from the files on the disk to what
 * handlers, mounts and themes answer. Each test installs packages as plain files, then grants some
 * of them by their present fingerprints, and checks both what is reached and what is refused. The
 * engine, the open plugins and the collected events are shared variables that are set anew before
 * each test. A package that is edited after its grant no longer matches it, which several tests
 * use on purpose.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { EngineEvent, PluginNotice } from '@corvelane/protocol';
import { grantedCapabilitiesOf } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { Engine } from '../engine/engine.ts';
import { pluginHandlers } from './handlers.ts';
import { themeCss, themeRow } from '../themes/theme-package.ts';
import { findPluginTheme, pluginThemes } from './plugin-themes.ts';
import { closePlugins, openPlugins, type Plugins } from './plugins.ts';
import { pluginSkills } from './skills/skill-bundles.ts';
import { skillFetch, skillMounts } from './skills/skill-mounts.ts';
import { testManifest } from './test/manifest.ts';
import { takeGrants } from './trust/changes.ts';

const ada = { kind: 'user', id: 'ada', displayName: 'Ada' } as const;
let root: string;
let engine: Engine;
let plugins: Plugins;
let ask: ReturnType<typeof pluginHandlers>;
let events: EngineEvent[];
let notices: PluginNotice[];
let seq: number;

// The handlers need the opened plugins, and those need the engine, so the order is fixed. Events
// are collected only from here on; what opening itself emitted is not among them.
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'plugins-'));
  engine = await Engine.open(root, { userActor: ada });
  notices = [];
  plugins = openPlugins({
    engine,
    driver: ada,
    decisionFolder: '',
    secretSetting: () => undefined,
    ai: { model: () => Promise.reject(new Error('none')), prompt: () => Promise.reject(new Error('none')) },
    closeConnectors: () => undefined,
    tellShell: (notice) => void notices.push(notice),
  });
  ask = pluginHandlers(plugins);
  events = [];
  engine.events.on((event) => void events.push(event));
  seq = 0;
  // Keeps the output quiet and lets a test check that nothing was warned about.
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
});
// Plugins close before the engine that they work on, and the folder goes last, when both have
// finished with it.
afterEach(async () => {
  await closePlugins(plugins);
  await engine.shutdown();
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

const place = (...path: string[]): string => join(root, '.corvelane/plugins', ...path);

/**
 * Puts the files on the disk and grants nothing. The manifest is spread last, so it wins over a
 * "manifest.json" among the files.
 */
function install(id: string, more: Partial<PluginManifest>, files: Record<string, string> = {}): void {
  for (const [path, text] of Object.entries({ ...files, 'manifest.json': JSON.stringify(testManifest(id, more)) })) {
    mkdirSync(dirname(place(id, path)), { recursive: true });
    writeFileSync(place(id, path), text);
  }
}

/** Allows these plugins, as they are installed now, all that they ask for, and no others. */
async function allow(...ids: string[]): Promise<void> {
  // The trusted store computes the fingerprints from the files as they are now, so a file written
  // after this call makes the grant outdated.
  const found = (await plugins.trusted.list()).filter(({ name }) => ids.includes(name));
  seq += 1;
  // The list of grants stands for the whole state: a plugin that is left out loses what an earlier
  // call gave it, and a call without ids takes everything back.
  takeGrants(plugins, {
    seq,
    disabled: [],
    grants: found.map(({ name, fingerprint, manifest }) => ({
      grant: {
        pluginId: name,
        fingerprint: fingerprint!,
        userId: 'ada',
        workspaceId: engine.meta.workspaceId,
        environment: 'device:here',
        capabilities: grantedCapabilitiesOf(manifest?.permissions ?? {}),
        formatVersion: 1,
      },
      editsWhileTyping: true,
    })),
  });
}

// Follows one mount from before the grant to after its loss, with a reader, a writer and a plugin
// that may only edit the current page.
test('the scripts of a plugin’s skills reach the files that it was granted, and replace nothing for good', async () => {
  install(
    'reads',
    { permissions: { read: 'workspace' }, skills: ['skills/Deep Notes'] },
    { 'skills/Deep Notes/SKILL.md': 'How' },
  );
  install('writes', { permissions: { read: 'workspace', edit: 'workspace' } });
  // Names one skill that does not exist and one in another plugin's folder. Neither may turn up
  // below, where only the skill of "reads" is listed.
  install('page', { permissions: { edit: 'current-page' }, skills: ['none', '../reads/skills/Deep Notes'] });
  const mounts = (...pluginIds: string[]) => skillMounts(plugins, { pluginIds, runId: 'r', threadId: 't' });
  expect(await mounts('reads', 'writes')).toEqual([]);
  await allow('reads', 'writes', 'page');
  expect(await pluginSkills(plugins)).toEqual([
    {
      pluginId: 'reads',
      key: 'reads-deep-notes',
      path: 'reads/skills/Deep Notes/SKILL.md',
      files: ['reads/skills/Deep Notes/SKILL.md'],
      markdown: 'How',
    },
  ]);
  // Holds a zero and a byte above 0x7f, so a detour through text would show.
  const photo = Uint8Array.of(0x89, 0x50, 0);
  await engine.fileWriteBinary('photo.png', photo, ada);
  await engine.pageWrite('team:Agents/a.md', 'secret', ada);
  // The right to the current page alone gives a script no mount.
  expect(await mounts('page')).toEqual([]);
  const [reader] = await mounts('page', 'reads');
  // The team page was written as well, yet the mount lists only the photo.
  expect(reader).toMatchObject({ name: 'workspace', pluginId: 'reads', writable: false, paths: ['photo.png'] });
  await expect(reader!.write({ path: 'a.md', text: 'x', propose: false })).rejects.toThrow('may not edit "a.md"');

  // With a reader and a writer together, the mount belongs to the plugin that may write.
  const [mount] = await mounts('reads', 'writes');
  expect(mount).toMatchObject({ pluginId: 'writes', writable: true });
  expect(new Uint8Array(await mount!.read('photo.png'))).toEqual(photo);
  await expect(mount!.read('team:Agents/a.md')).rejects.toMatchObject({ code: 'permission-denied' });
  await mount!.write({ path: 'a.md', text: 'words', propose: false });
  // A link inside the data folder that leads out of it; writing through it must fail just as
  // writing to ".git" does, for text and for bytes.
  symlinkSync('/tmp', join(root, 'Data/out'));
  for (const path of ['out/a.md', '.git/config']) {
    const refused = { code: 'permission-denied' };
    await expect(mount!.write({ path, text: 'x', propose: false })).rejects.toMatchObject(refused);
    await expect(mount!.writeBinary({ path, bytes: photo, propose: false })).rejects.toMatchObject(refused);
  }
  // The page holds "words" by now, so a write that is based on "old" must not go through.
  await expect(mount!.write({ path: 'a.md', text: 'x', propose: false, basedOn: 'old' })).rejects.toThrow();
  // Replacing bytes keeps the former file in the trash, which is how nothing is lost for good.
  await mount!.writeBinary({ path: 'photo.png', bytes: Uint8Array.of(0, 1), propose: false });
  expect(await engine.trashList()).toMatchObject([{ originalPath: 'photo.png' }]);
  await expect(mount!.writeBinary({ path: 'b', bytes: photo, propose: true })).rejects.toThrow('cannot propose');
  // Takes the grant from "writes" while its mount is still held. The next read fails, so a mount
  // asks for the grant at each use and not only when it is made.
  await allow('reads');
  await expect(mount!.read('a.md')).rejects.toMatchObject({ code: 'permission-denied' });
});

// The server sends back what it gets, so the answer shows whether the request's body arrived
// unchanged.
test('a skill’s script reaches the one address that its plugin was granted', async () => {
  const server = createServer((request, response) => request.pipe(response));
  onTestFinished(() => void server.close());
  // The port is chosen by the system and known only once the server listens, so the manifest that
  // names the address has to be written after this.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  install('p', { permissions: { network: { localAddresses: [host] } } });
  install('q', {});
  await allow('p', 'q');
  // No network permission among the plugins means no fetch function at all, rather than one that
  // refuses.
  expect(skillFetch(plugins, ['q'])).toBeUndefined();
  const fetch = skillFetch(plugins, ['p', 'q'])!;
  // 0xff never occurs in valid UTF-8, so reading the body as text would change it.
  const body = Uint8Array.of(0xff, 0, 1);
  const answer = await fetch(`http://${host}/`, { method: 'POST', body });
  expect([answer.status, new Uint8Array(answer.body)]).toEqual([200, body]);
  await expect(fetch('http://localhost:1/', {})).rejects.toMatchObject({ code: 'network-denied' });
});

// Invoking the command is what starts the script, so its syntax error comes out there.
test('a script that cannot start says so by its name and line', async () => {
  const extension = { main: 'main.js' };
  const commands = [{ id: 'go', title: 'Go' }];
  install(
    'halves',
    { extension, contributes: { commands } },
    { 'main.js': '\nexport const commands = {\n  go: () => {{\n' },
  );
  await allow('halves');
  await expect(
    ask['plugins.invokeCommand']({ pluginId: 'halves', commandId: 'go', currentPage: null }),
  ).rejects.toThrow(/^The plugin “halves” could not start: .+ \(main\.js, line [34]\)$/);
});

test('a plugin writes no text over other bytes', async () => {
  const { workspace } = plugins.neighbours;
  const bytes = Uint8Array.of(0x50, 0x4b, 3, 4, 0);
  // The refusal must hold for an unknown ending as well as for a document, and the file on the
  // disk must keep its bytes.
  for (const path of ['photo.dat', 'report.docx']) {
    await engine.fileWriteBinary(path, bytes, ada);
    await expect(workspace.write('p', path, 'words')).rejects.toMatchObject({ code: 'plugin-error' });
    expect(new Uint8Array(readFileSync(join(root, 'Data', path)))).toEqual(bytes);
  }
  await workspace.write('p', 'list.csv', 'a,b');
  await workspace.write('p', 'list.csv', 'a,c');
  // Text over text is allowed, and the checkpoint keeps what was there before. It names Ada,
  // because plugins act on behalf of the driver.
  expect(engine.checkpoints.list({ pagePath: 'list.csv' })[0]).toMatchObject({ before: 'a,b', via: 'Ada' });
});

// The last argument of `write` is the text that the plugin had seen, and the change is worked out
// against it.
test('a plugin that changes a page leaves what others have written there since it looked', async () => {
  const { workspace } = plugins.neighbours;
  const text = async () => (await engine.pageRead('a.md')).markdown;
  await engine.pageWrite('a.md', 'One.\n\nTwo.\n', ada);
  await engine.docOpen('a.md');
  const { shadow } = engine.liveDoc(engine.docHandle('a.md'))!;
  // Somebody types into the open page after the plugin looked. The emoji takes two UTF-16 units,
  // so offsets that were counted differently would break the result.
  shadow.setText('One, \u{1F600} typed.\n\nTwo.\n', 'typing', engine.stamp());
  // The plugin adds only the last paragraph to what it saw. The typed first line therefore stays,
  // although the plugin's text still has the old one.
  await workspace.write('p', 'a.md', 'One.\n\nTwo.\n\n> Summed up.\n', 'One.\n\nTwo.\n');
  expect(await text()).toBe('One, \u{1F600} typed.\n\nTwo.\n\n> Summed up.\n');
  // Based on the present text, a write replaces all of it.
  await workspace.write('p', 'a.md', 'All of it.', await text());
  expect(await text()).toBe('All of it.');
  // This page does not exist, so there is nothing to merge with and the new text is taken as it
  // is.
  await workspace.write('p', 'gone.md', 'new', 'old');
  expect((await engine.pageRead('gone.md')).markdown).toBe('new');
});

// The main script sets a context value as soon as it runs, so the event proves that the plugin
// started.
test('saving the settings of a plugin starts it only where it may run', async () => {
  const extension = { main: 'main.js', editor: 'editor.js' };
  const files = { 'main.js': 'cvl.editor.setContext("a", 1);', 'editor.js': '' };
  install('off', { extension }, files);
  install('on', { extension }, files);
  await allow('on');
  // The plugin without a grant comes first; saving its settings must succeed without starting it.
  for (const pluginId of ['off', 'on']) await ask['plugins.saveSettings']({ pluginId, values: {} });
  const told = { type: 'plugin.editorContext', pluginId: 'on', key: 'a', value: '1' };
  // Starting takes a while and is not awaited by the handler, hence the long limit.
  await vi.waitFor(() => expect(events).toContainEqual(told), 20_000);
  expect(console.warn).not.toHaveBeenCalled();
});

// Five plugins are allowed, and each fault is reported under its own plugin while "good" and
// "plain" still contribute.
test('what plugins add to the editor is read anew, and one broken file harms no other plugin', async () => {
  const editor = { snippets: 's.json', decorations: 'd.json' };
  const snippet = { trigger: 'hi', snippet: 'Hello' };
  const rule = { match: { pattern: 'p+' }, style: { bold: true } };
  const files = { 's.json': JSON.stringify([snippet]), 'd.json': JSON.stringify([rule]) };
  install('good', { contributes: { editor } }, files);
  install('plain', { contributes: { editor: { suggest: true } } });
  // The text ends inside an array, so parsing fails.
  install('json', { contributes: { editor } }, { ...files, 's.json': '[' });
  install(
    'regex',
    { contributes: { editor } },
    { ...files, 'd.json': '[{"match":{"pattern":"("},"style":{"bold":true}}]' },
  );
  // Declares both files and brings neither; the sentence names the first that is missing.
  install('none', { contributes: { editor } });
  // Its files are fine, but it gets no grant and so appears neither among the plugins nor among
  // the broken ones.
  install('off', { contributes: { editor } }, files);
  await allow('good', 'plain', 'json', 'regex', 'none');
  expect(await ask['plugins.editorContributes']()).toEqual({
    plugins: [
      { pluginId: 'good', snippets: [snippet], decorations: [rule], suggest: false },
      { pluginId: 'plain', snippets: [], decorations: [], suggest: true },
    ],
    broken: [
      { pluginId: 'json', sentence: '“s.json” is not valid JSON' },
      { pluginId: 'none', sentence: '“s.json” is not a file in this plugin' },
      {
        pluginId: 'regex',
        sentence: expect.stringContaining('“d.json” is not valid: 0.match pattern must be a valid'),
      },
    ],
  });
});

test('editor scripts work on the page that is edited now, and on none when they may not run', async () => {
  install('on', { extension: { editor: 'e.js' } }, { 'e.js': 'typed' });
  install('off', { extension: { editor: 'e.js' } }, { 'e.js': '' });
  await allow('on');
  // Takes the events out while reading them, so each call sees only what came since the last one.
  const leases = () =>
    events
      .splice(0)
      .flatMap((event) => (event.type === 'plugin.editorLease' ? [[event.pluginId, event.lease?.page]] : []));
  // The name is sent as "e" with a combining accent and comes back with the single composed
  // character, which is also what the lease carries.
  expect(await ask['plugins.requestEditorLease']({ page: 'e\u0301.md' })).toEqual({ page: '\u00e9.md' });
  // The plugin without a grant is told as well, but of no page.
  expect(leases()).toEqual([
    ['off', undefined],
    ['on', '\u00e9.md'],
  ]);
  // A path that leaves the workspace gives no page, and the lease of "on" ends with it.
  expect(await ask['plugins.requestEditorLease']({ page: '../a.md' })).toEqual({ page: null });
  expect(leases()).toEqual([
    ['off', undefined],
    ['on', undefined],
  ]);
  expect(await ask['plugins.editorMain']({ pluginId: 'on' })).toEqual({ source: 'typed' });
  await expect(ask['plugins.editorMain']({ pluginId: 'off' })).rejects.toThrow('has no grant on this computer');
  // One changed file is enough to make the fingerprint differ from the granted one.
  writeFileSync(place('on/e.js'), 'another');
  await expect(ask['plugins.editorMain']({ pluginId: 'on' })).rejects.toThrow(
    'its files changed since it was approved',
  );
  // Grants nothing to anybody, so the plugin that had been allowed is told that its lease is over.
  await allow();
  expect(leases()).toEqual([['on', undefined]]);
});

// Nothing is granted here: reading a package's file does not depend on approval, only on the path
// staying within the package.
test('the files of a package are its own, whatever links it holds', async () => {
  install('p', {}, { 'a.txt': 'own' });
  symlinkSync('/etc/passwd', place('p/link'));
  const file = (path: string) => ask['plugin.fileRead']({ pluginId: 'p', path });
  expect(Buffer.from((await file('p/a.txt')).bytes).toString()).toBe('own');
  // A link, a way out through "..", another plugin's folder and a missing file all get the same
  // answer.
  for (const path of ['p/link', 'p/../q/a.txt', 'q/a.txt', 'p/none']) {
    await expect(file(path)).rejects.toMatchObject({ code: 'not_found' });
  }
  // The link also keeps the package from getting a fingerprint, so the whole package is listed as
  // broken.
  expect((await ask['plugins.list']()).plugins).toMatchObject([
    { name: 'p', status: { code: 'broken-package', sentence: 'Some of its files could not be read.' } },
  ]);
  // The async wrapper turns an error that is thrown at once into a rejection, which `rejects`
  // needs.
  await expect(async () => ask['plugins.remove']({ id: '..', deleteData: true })).rejects.toThrow('unsafe plugin id');
  const view = { pluginId: 'p', viewId: '../x' };
  // Reading under an unsafe view id answers with an empty state, while writing under it fails.
  expect(await ask['plugins.viewStateRead'](view)).toEqual({ state: '' });
  await expect(ask['plugins.viewStateWrite']({ ...view, state: 'a' })).rejects.toThrow('unsafe plugin view: p/../x');
});

// Checks the list, the lookup by name and the addresses in the style sheet, before and after the
// approval.
test('a plugin lends its theme while it is enabled with the files that were approved', async () => {
  const manifest = { name: 'night', label: 'Night', type: 'dark', swatches: ['a', 'b', 'c'], vars: {} } as const;
  // The slash at the end of the theme's path does not show up in its name below.
  install(
    'shelf',
    { theme: 'themes/night/' },
    {
      'themes/night/manifest.json': JSON.stringify(manifest),
      'themes/night/theme.css': 'b { background: url(a.png) }',
    },
  );
  writeFileSync(place('shelf/themes/night/a.png'), '');
  // Points into another plugin's folder, so it brings no theme even when it is allowed.
  install('out', { theme: '../shelf/themes/night' });
  const list = async () => Promise.all((await pluginThemes(plugins)).map(themeRow));
  expect(await list()).toEqual([]);
  await allow('shelf', 'out');
  const name = 'plugin:shelf/themes/night';
  expect(await list()).toEqual([{ name, manifest, plugin: { id: 'shelf', name: 'SHELF' } }]);
  const { css } = (await themeCss((await findPluginTheme(plugins, name))!))!;
  expect(css).toContain('url("cvl-asset://plugin/shelf/themes/night/a.png")');
  // In turn: only part of the theme's path, an empty id, no slash after the id, and a plugin that
  // is not installed.
  for (const other of ['plugin:shelf/themes', 'plugin:/themes/night', 'plugin:shelf', 'plugin:none/x']) {
    expect(await findPluginTheme(plugins, other)).toBeNull();
  }
  // The package is no longer the approved one, so its theme is gone without any change to the
  // grants.
  writeFileSync(place('shelf/themes/night/theme.css'), 'b { top: 0 }');
  expect(await findPluginTheme(plugins, name)).toBeNull();
});
