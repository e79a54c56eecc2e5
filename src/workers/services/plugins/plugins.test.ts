/*
 * Drives a running engine through the life of a plugin: import, approval, work within limits,
 * update, restart, overload and removal. The tests play the shell by posting grants, secrets and
 * watches to the engine's child process, and play the person by asking through a window. Posted
 * messages have no reply, so their effect is polled for before a test goes on. Each test gets a
 * fresh engine and its own copy of the sample plugin, both held in variables that the helpers read
 * when called.
 */
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type EngineClient, type EngineEvent, PROTOCOL_VERSION, type RpcError } from '@corvelane/protocol';
import { stdioCommandHash } from '@corvelane/protocol/model/connectors/command-hash';
import { PluginRebindNotice } from '@corvelane/protocol/ipc/plugin-notices';
import type { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import { grantedCapabilitiesOf } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { openInEditor } from '../../../../e2e/endure/second-editor.ts';
import { startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { newFolder, noSecrets, type RunningEngine, startEngine } from '../../test/running-engine.ts';

const SAMPLE = join(import.meta.dirname, '../../../../packages/plugin-host/sample/reading-list');
const ID = 'reading-list';

/**
 * Replaced by the test that restarts the engine; afterEach then stops whichever one is current.
 */
let engine: RunningEngine;
let ask: EngineClient;
let events: EngineEvent[];
/** A copy of the sample plugin, to be imported from and changed. */
let source: string;

beforeEach(async () => {
  source = join(newFolder(), ID);
  cpSync(SAMPLE, source, { recursive: true });
  engine = startEngine();
  // The parentheses are needed, because a statement that begins with a brace would be read as a
  // block.
  ({ ask, events } = await engine.window());
});
afterEach(async () => {
  await engine.stop();
});

/**
 * Counts on through all tests of this file and across an engine restart, so each message has a
 * higher number than the one before.
 */
let seq = 0;
/** What the shell says once the person has decided. */
function tellGrants(grants: PluginGrantEntry[], disabled: string[] = []): void {
  seq += 1;
  engine.child.post({ type: 'pluginGrants', grants, disabled, seq });
}

/**
 * Takes the first plugin, which is enough because these tests install just one. It is asked for
 * anew on each call, so the status is current.
 */
const installed = async () => (await ask['plugins.list']({})).plugins[0]!;

/** As it is once the engine has heard what the shell said. */
const hasStatus = (code: string) => expect.poll(async () => (await installed()).status).toMatchObject({ code });

/**
 * Plays the person saying yes: builds a grant from the manifest and fingerprint that the engine
 * reports, tells it and waits until the plugin is enabled. The entry is returned so that tests can
 * change single fields and tell it again.
 */
async function allow(): Promise<PluginGrantEntry> {
  const { name, manifest, fingerprint } = await installed();
  const { permissions = {}, extension } = manifest!;
  // Asked for the workspace id, which is part of the grant; with another id the same grant does
  // not enable the plugin.
  const { workspaceId } = await ask['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION });
  const entry: PluginGrantEntry = {
    grant: {
      pluginId: name,
      fingerprint: fingerprint!,
      userId: 'ada',
      workspaceId,
      environment: 'device:here',
      capabilities: grantedCapabilitiesOf(permissions),
      formatVersion: 1,
    },
    approvedPermissions: permissions,
    ...(extension?.editor && { editsWhileTyping: true }),
  };
  // The list replaces what was told before, so this one entry is all that is allowed.
  tellGrants([entry]);
  await hasStatus('enabled');
  return entry;
}

/** In the copy that is imported from. */
function changeManifest(change: (manifest: PluginManifest) => Partial<PluginManifest>): void {
  const file = join(source, 'manifest.json');
  const manifest = JSON.parse(readFileSync(file, 'utf8')) as PluginManifest;
  writeFileSync(file, JSON.stringify({ ...manifest, ...change(manifest) }));
}

const read = (path: string): string => readFileSync(join(engine.root, 'Data', path), 'utf8');

test('a plugin is imported, allowed, does its work within its limits, and is removed without a trace', async () => {
  // Collects the path of each request, so that the test can compare the full list and notice one
  // too many.
  const asked: string[] = [];
  const catalogue = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.end(JSON.stringify({ docs: [{ title: 'Solaris', author_name: ['Lem'], first_publish_year: 1961 }] }));
  });
  // The model has a price, so that a call costs something and the spending can be checked.
  const models = await startModelServer({ models: [{ id: 'auto', pricing: { prompt: 0.0001, completion: 0.0001 } }] });
  onTestFinished(async () => {
    catalogue.close();
    await models.close();
  });
  // Port 0 lets the system choose a free one. The port can be read only after the server is
  // listening.
  await once(catalogue.listen(0, '127.0.0.1'), 'listening');
  const host = `127.0.0.1:${(catalogue.address() as AddressInfo).port}`;
  // Has to come before the preview, since the allowed host appears in the sheet that the person is
  // shown.
  changeManifest(({ permissions }) => ({ permissions: { ...permissions, network: { localAddresses: [host] } } }));

  const { id, entries } = await ask['plugin.importPreview']({ source: `local:${source}` });
  expect(entries[0]!.sheet).toEqual({
    can: [
      'Can read pages in this workspace',
      `Can connect to ${host} on your computer or local network`,
      'Can create and edit pages in this workspace',
      'Can change text as you type, in the page you’re editing',
      'Can use AI, billed to this workspace',
      'Can keep its own data in this workspace',
      'Runs a connector as a program on your computer, which these limits do not cover',
    ],
    cannot: ['Cannot reach other websites', 'Cannot delete pages'],
    adds: [
      '3 commands',
      'a panel view',
      'a full-pane view',
      'a skill',
      'a connector',
      'a theme',
      'the /book slash command',
    ],
  });
  expect(await ask['plugin.import']({ id, pluginIds: [ID] })).toEqual({ count: 1 });
  const run = async (commandId: string, currentPage: string | null = null, text?: string) =>
    (await ask['plugins.invokeCommand']({ pluginId: ID, commandId, currentPage, args: { text } })).value;
  // Being installed is not enough: without a grant, commands and views are both refused.
  await expect(run('look-up')).rejects.toThrow('plugin "reading-list" has no grant on this computer');
  const view = { pluginId: ID, viewId: 'shelf' };
  await expect(ask['plugins.viewSource'](view)).rejects.toThrow('is not running: Not enabled on this computer');
  const entry = await allow();
  expect((await ask['plugins.viewSource'](view)).html).toContain('<ul id="books">');

  // Pages, and the one host.
  await ask['plugins.saveSettings']({ pluginId: ID, values: { catalogue: `http://${host}`, other: 'x' } });
  // The unknown `other` was dropped when saving, and `arrows`, which was not given, comes back
  // with its default.
  expect(await ask['plugins.getSettings']({ pluginId: ID })).toEqual({
    values: { catalogue: `http://${host}`, arrows: true },
  });
  expect(await run('look-up', null, 'solaris')).toBe('Reading/Solaris.md');
  expect(asked).toEqual(['/search.json?limit=1&q=solaris']);
  expect(read('Reading list.md')).toBe('# Reading list\n\n- [[Solaris]]\n');
  const { checkpoints } = await ask['checkpoint.list']({ path: 'Reading/Solaris.md' });
  expect(checkpoints[0]).toMatchObject({ actor: { kind: 'plugin', id: ID }, via: 'Ada' });
  // Points the plugin at an address other than the one host and port it was granted. Saving such a
  // setting works; the request is what gets refused.
  await ask['plugins.saveSettings']({ pluginId: ID, values: { catalogue: models.baseUrl } });
  await expect(run('look-up', null, 'solaris')).rejects.toMatchObject({ code: 'network-denied' });

  // What another program does in the folder.
  writeFileSync(join(engine.root, 'Data/Reading/Dune.md'), '# Dune\n');
  // The page was written past the engine, so the plugin learns of it through its watch. Dune
  // stands before Solaris although it came later, as the list is sorted.
  await expect.poll(() => read('Reading list.md')).toBe('# Reading list\n\n- [[Dune]]\n- [[Solaris]]\n');

  // A model, which the account pays.
  engine.child.post({
    ...noSecrets,
    type: 'secrets',
    cloudSession: { api: new URL(models.baseUrl).origin, userId: 'ada', cookie: 'cookie', appVersion: '1' },
  });
  models.reply({ to: 'Sum this page up', text: '{"summary":"A sea that thinks."}' });
  // The session in the message above sets off a discovery that nobody awaits here, so the test
  // waits for its catalog to turn up.
  await expect.poll(async () => (await ask['model.catalog']({})).catalogs.length).toBe(1);
  expect(await run('sum-up', 'Reading/Solaris.md')).toBe('A sea that thinks.');
  expect(read('Reading/Solaris.md')).toContain('\n> A sea that thinks.\n');
  const { spentUsd, capUsd } = await ask['plugins.spend']({ pluginId: ID });
  expect([spentUsd > 0, capUsd]).toEqual([true, 5]);
  // Sets the budget to exactly what has been spent. Reaching the limit already blocks the next
  // call; it need not be exceeded.
  await ask['settings.patch']({ patch: { plugins: { monthlyBudgetUsd: { [ID]: spentUsd } } } });
  await expect(run('sum-up', 'Reading/Solaris.md')).rejects.toMatchObject({ code: 'budget-exceeded' });

  // What it ships for agents.
  expect((await ask['skill.list']({})).skills).toMatchObject([{ key: 'reading-list-reading-notes', pluginId: ID }]);
  const connector = (await ask['connector.list']({})).connectors[0]!.connector!;
  // Computed from the connector as the engine lists it, so it matches the command that would be
  // started.
  const commandHash = stdioCommandHash(connector.command!, connector.args, connector.env);
  // The plugin is enabled at this point, yet its program does not run: that takes a consent of its
  // own for the exact command.
  expect(await ask['connector.test']({ id: connector.id })).toMatchObject({ ok: false });
  engine.child.post({
    ...noSecrets,
    type: 'secrets',
    consentedCommands: [{ connectorId: connector.id, commandHash }],
  });
  await expect.poll(() => ask['connector.test']({ id: connector.id })).toMatchObject({ ok: true });

  // An empty list withdraws the grant. The package and its data stay, as the next two checks show.
  tellGrants([]);
  await hasStatus('not-enabled-here');
  expect(await ask['plugins.hasData']({ id: ID })).toEqual({ hasData: true });
  await ask['plugins.remove']({ id: ID, deleteData: true });
  const left = readdirSync(join(engine.root, '.corvelane'), { recursive: true, encoding: 'utf8' });
  const ofPlugins = left.filter((path) => path.startsWith('plugin'));
  // The listing is recursive, so a leftover inside one of these folders would appear as a further
  // entry. What remains is two empty folders and the record of spending.
  expect(ofPlugins.toSorted()).toEqual(['plugin-data', 'plugin-spend.json', 'plugins']);
  expect(await ask['installs.list']({})).toEqual({ plugins: [], themes: [] });
  expect((await ask['skill.list']({})).skills).toEqual([]);
  expect((await ask['connector.list']({})).connectors).toEqual([]);
  // Messages to the shell come on a way of their own.
  await expect.poll(() => engine.notices.at(-1)).toEqual({ type: 'plugin.watch.sync', pluginId: ID, records: [] });
  // The sample has an editor part, so allow() added this flag to the entry.
  expect(entry.editsWhileTyping).toBe(true);
});

/**
 * To which files the engine asked the shell to carry approvals over. Files that change one after the other make it ask more
 * than once, and the shell does it once.
 */
const rebinds = (): string[] => {
  // Notices of another kind fail to parse and give no data, so they fall away in the flattening.
  const asked = engine.notices.flatMap((notice) => PluginRebindNotice.safeParse(notice).data ?? []);
  return [...new Set(asked.map(({ fingerprint }) => fingerprint))];
};

/**
 * Reads `source` when called, so a test can point it at another folder between two imports.
 */
async function importSample(): Promise<void> {
  const { id } = await ask['plugin.importPreview']({ source: `local:${source}` });
  await ask['plugin.import']({ id, pluginIds: [ID] });
}

test('a changed package goes on when it asks for nothing more, and waits for the person when it does', async () => {
  // Leaves the connector out, because a changed program needs a new approval, as the end of this
  // test shows, and would hide the case meant here.
  changeManifest(() => ({ connectors: [] }));
  await importSample();
  const entry = await allow();
  const greet = () => ask['plugins.invokeExport']({ pluginId: ID, exportName: 'greet' });
  // The sample has no such export, so a later answer from it proves that the new files are
  // running.
  await expect(greet()).rejects.toThrow('has no exported function "greet"');

  writeFileSync(join(source, 'main.js'), `export const greet = () => 'hello';`);
  await importSample();
  // The files differ but the permissions do not: the plugin stops until its approval is carried
  // over to the new fingerprint.
  await hasStatus('stopped-files-changed');
  await expect.poll(() => greet().catch((error: RpcError) => error.code)).toBe('permission-denied');
  await expect.poll(rebinds).toHaveLength(1);
  // Plays the shell's answer: the same grant with the fingerprint that the engine asked for, and
  // nothing else changed.
  tellGrants([{ ...entry, grant: { ...entry.grant, fingerprint: rebinds()[0]! } }]);
  await hasStatus('enabled');
  expect(await greet()).toEqual({ value: 'hello' });

  changeManifest(({ permissions }) => ({ permissions: { ...permissions, delete: 'workspace' } }));
  await importSample();
  await hasStatus('update-needs-approval');
  // Lists what is new compared with the approved permissions, not all that the plugin may do.
  expect((await installed()).status!.added).toEqual(['Can delete pages in this workspace']);
  await allow();
  // The same plugin, as it comes from the repository, brings a program.
  source = SAMPLE;
  await importSample();
  await hasStatus('update-needs-approval');
  const again = 'Runs a connector as a program on your computer, which these limits do not cover';
  // The sample lacks the delete permission approved a moment ago, and asking for less is not
  // listed. What remains is the connector.
  expect((await installed()).status!.added).toEqual([again]);
  await allow();
  source = join(newFolder(), ID);
  cpSync(SAMPLE, source, { recursive: true });
  // The manifest stays the same and just the program's file changes. The same sentence is still
  // due for approval again.
  writeFileSync(join(source, 'connectors/reading-time.mjs'), 'console.log("something else")');
  await importSample();
  await hasStatus('update-needs-approval');
  // Still the one request from the first update, so none of the later changes was offered for
  // carrying over without the person.
  expect(rebinds()).toHaveLength(1);
});

test('the script beside the editor hears from the main one, also what the person has set since', async () => {
  await importSample();
  await allow();
  const heard = () => events.flatMap((event) => (event.type === 'plugin.editorContext' ? [event.value] : []));
  await ask['plugins.editorMain']({ pluginId: ID });
  // Event values are JSON text, hence the quotes. This first one matches the default of `arrows`.
  await expect.poll(heard).toEqual(['true']);
  await ask['plugins.saveSettings']({ pluginId: ID, values: { arrows: false } });
  // A call that comes at that very moment is answered all the same.
  expect(await ask['plugins.invokeExport']({ pluginId: ID, exportName: 'shelf' })).toEqual({
    value: { books: [], seen: 0 },
  });
  // Compares the whole list, so an event that was lost or sent twice would make it fail.
  await expect.poll(heard).toEqual(['true', 'false']);
  // A window that opens now was not there to hear it.
  await ask['plugins.editorMain']({ pluginId: ID });
  // The last value is the earlier one repeated for whoever asks now; the setting has not changed
  // in between.
  await expect.poll(heard).toEqual(['true', 'false', 'false']);
});

test('a package in a stranger’s folder inherits nothing from one of the same name', async () => {
  await importSample();
  const entry = await allow();
  // Changes the installed files, so the fingerprint no longer fits the grant either.
  writeFileSync(join(engine.root, `.corvelane/plugins/${ID}/main.js`), '');
  tellGrants([{ ...entry, grant: { ...entry.grant, workspaceId: 'elsewhere' } }]);
  // The foreign workspace id decides. With the right one, changed files would have led to
  // `stopped-files-changed`, as in the test above.
  await hasStatus('not-enabled-here');
  expect(await installed()).not.toHaveProperty('approvedFingerprint');
  await expect(ask['plugins.editorMain']({ pluginId: ID })).rejects.toMatchObject({ code: 'permission-denied' });
  expect(rebinds()).toEqual([]);
});

test('watches last from one start to the next, and call a plugin that nobody has used yet', async () => {
  await importSample();
  const entry = await allow();
  // A call makes the plugin run, and running it registers its watch, which the engine then reports
  // to the shell.
  await ask['plugins.invokeExport']({ pluginId: ID, exportName: 'shelf' });
  const watches = [{ pluginId: ID, watchId: 'reading', spec: { pattern: 'Reading', events: ['create', 'delete'] } }];
  await expect.poll(() => engine.notices).toContainEqual({ type: 'plugin.watch.sync', pluginId: ID, records: watches });
  engine.child.post({ type: 'shutdown' });
  // The first engine must have ended before a second one opens the same folder.
  await engine.child.ended;

  engine = startEngine({ root: engine.root });
  // Only `ask` is renewed; `events` still belongs to the window of the first engine and is not
  // used from here on.
  ({ ask } = await engine.window());
  tellGrants([entry]);
  // Hands back the records that the first engine reported, as the shell does after a restart.
  engine.child.post({ type: 'pluginWatches', watches });
  await hasStatus('enabled');
  mkdirSync(join(engine.root, 'Data/Reading'));
  // No command or export was called since the restart, so a list that appears now comes from the
  // restored watch.
  writeFileSync(join(engine.root, 'Data/Reading/Dune.md'), '# Dune\n');
  // Waits for the file first, because reading one that does not exist throws.
  await expect.poll(() => existsSync(join(engine.root, 'Data/Reading list.md'))).toBe(true);
  await expect.poll(() => read('Reading list.md')).toBe('# Reading list\n\n- [[Dune]]\n');
});

/**
 * Function bodies that do not end by themselves: one keeps its own thread busy, one sends 50
 * searches at a time, one creates page after page.
 */
const BURNING = {
  'loops for ever': 'for (;;);',
  'floods the engine': `for (;;) await Promise.all(Array.from({ length: 50 }, () => cvl.workspace.search('words')));`,
  'writes without end': `for (let n = 0; ; n += 1) await cvl.workspace.create('many/' + n + '.md', 'words');`,
};

test.each(Object.entries(BURNING))('while a plugin %s, people go on typing and lose no word', async (_, code) => {
  changeManifest(() => ({ connectors: [] }));
  // The toast comes before the endless part, so the test can tell that the function has begun.
  writeFileSync(join(source, 'main.js'), `export async function burn() { await cvl.ui.toast('It begins'); ${code} }`);
  await importSample();
  await allow();
  await ask['doc.open']({ path: 'Plan.md', seed: { text: '' } });
  const [here, there] = await Promise.all(
    [await engine.window(), await engine.window()].map((window) => openInEditor(window, 'Plan.md')),
  );
  // Not awaited yet, since it does not return until it is stopped. The catch is attached at once
  // and turns the rejection into a value to look at later.
  const burning = ask['plugins.invokeExport']({ pluginId: ID, exportName: 'burn' }).catch((error: Error) => error);
  await expect.poll(() => events.some(({ type }) => type === 'plugin.toast')).toBe(true);
  // Gives `word0 ` to `word199 `, all different, so a lost or swapped word shows in the text.
  const words = Array.from({ length: 200 }, (_word, at) => `word${at} `);
  for (const word of words) {
    // The next word waits until the other window shows this one, so each change must get through
    // while the plugin is burning.
    here!.type(word);
    // oxlint-disable-next-line no-await-in-loop -- as fast as the other window sees it
    await expect.poll(() => there!.text(), { interval: 1 }).toBe(here!.text());
  }
  // With no grant left and the id among the disabled ones, the endless call is cut off with an
  // error instead of going on.
  tellGrants([], [ID]);
  expect(await burning).toMatchObject({ message: expect.stringContaining('is suspended') });
  // The file is written after the windows have agreed, so it is polled until it holds all 200
  // words in order.
  await expect.poll(() => read('Plan.md')).toBe(words.join(''));
});
