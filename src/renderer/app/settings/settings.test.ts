/*
 * Drives the window's settings against a test engine and checks the places where a change can
 * land: the signals that screens read, the workspace's file, the device's own state and what the
 * account is told. `settingsOf` gives each test a connected engine with loaded settings. Changes
 * are queued before they are written, so a test flushes or polls before it looks at the file.
 */
import { renameSync } from 'node:fs';
import { type PersonalSettings, type PersonalSettingsChanges, RpcError } from '@corvelane/protocol';
import { afterEach, expect, test, vi } from 'vitest';
import type { DeviceState } from '../bridge.ts';
import { openWindow } from '../engine/test/window.ts';
import { windowSettings } from './window-settings.ts';

const opened: Awaited<ReturnType<typeof openWindow>>[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as it hands the windows over, so none is closed again after the
  // next test.
  for (const window of opened.splice(0)) await window.close();
});

async function settingsOf(answers: Parameters<typeof openWindow>[0] = {}) {
  const window = await openWindow({
    'external.state': () => ({ agents: [] }),
    'model.catalog': () => ({ catalogs: [] }),
    ...answers,
  });
  opened.push(window);
  await window.engine.connect();
  // The bridge hands out this very object and patches it in place, so tests can read from it what
  // the device keeps.
  const device: DeviceState = {
    editorFolds: {},
    closedFolders: [],
    cloudNoticeSeen: [],
    unsavedDrawings: {},
    untoldHosts: {},
  };
  // Both profiles are configured alike; only `account` decides that 'corvelane' counts as the
  // account and 'openai' as a key.
  const profile = { configured: true, source: 'keychain' } as const;
  const bridge = {
    workspaceState: {
      get: async () => device,
      patch: async (patch: Partial<DeviceState>) => void Object.assign(device, patch),
    },
    appState: async () => ({ userName: 'ada' }) as never,
    providerState: async () => ({
      canPersist: true,
      locked: false,
      profiles: [
        { id: 'openai', ...profile },
        { id: 'corvelane', ...profile, account: true as const },
      ],
    }),
  };
  const settings = windowSettings(window.engine, bridge, window.page);
  await settings.load();
  return { ...window, settings, device, file: () => window.engine.settings() };
}

test('changes show at once and reach the file together', async () => {
  const patches: unknown[] = [];
  const { settings, engine, file } = await settingsOf();
  const { patchSettings } = engine;
  // Notes each patch and passes it on, so the number of writes can be checked while the file still
  // changes.
  engine.patchSettings = (patch) => {
    patches.push(patch);
    return patchSettings(patch);
  };
  expect(engine.actorName()).toBe('ada');
  settings.setEditorFontSize(30);
  settings.setNamedTheme('night', 'dark');
  await settings.setProfile({ name: ' Ada ' });
  expect([settings.editorFontSize(), settings.appearance().theme, engine.actorName()]).toEqual([24, 'dark', 'Ada']);
  // One patch is expected, because each queued change restarts the outbox's pause and is laid over
  // those already waiting.
  await vi.waitFor(() => expect(patches).toHaveLength(1), 20_000);
  await settings.flushNow();
  expect((await file()).ui).toMatchObject({ editorFontSize: 24, activeTheme: 'night' });

  // Rounds up to 12, which is also the least size allowed.
  settings.setEditorFontSize(11.6);
  expect(settings.editorFontSize()).toBe(12);
});

test('what the engine could not take is kept, shown, and saved when it is back', async () => {
  const { settings, loseEngine, bringEngineBack, file } = await settingsOf();
  await loseEngine();
  settings.toggleFavorite('a.md');
  // The flush fails, but its patch goes back to the waiting changes instead of being dropped.
  await expect(settings.flushNow()).rejects.toThrow('The workspace engine stopped.');
  settings.setSortOrder('newest');
  await bringEngineBack();
  // The file need not hold the favorite yet; loading lays the waiting changes over what was read,
  // so it does not vanish from the window.
  await settings.load();
  expect([settings.favorites(), settings.sortOrder()]).toEqual([['a.md'], 'newest']);
  await vi.waitFor(
    async () => expect((await file()).ui).toMatchObject({ favorites: ['a.md'], sortOrder: 'newest' }),
    20_000,
  );
});

test('what is changed while the folder is away is in it when it is back', async () => {
  const { settings, root, file } = await settingsOf();
  // Renaming the folder makes the engine answer that the workspace is missing, which the outbox
  // treats as a reason to wait and not as a refusal.
  renameSync(root, `${root} away`);
  settings.toggleFavorite('a.md');
  await expect(settings.flushNow()).rejects.toThrow('is not where it was');
  expect(settings.favorites()).toEqual(['a.md']);
  renameSync(`${root} away`, root);
  // Nothing is changed or flushed by hand after the folder returns, so the waiting patch has to be
  // sent again without the test's help.
  await vi.waitFor(async () => expect((await file()).ui?.favorites).toEqual(['a.md']), 20_000);
});

test('what is changed and saved while the file is being read stays', async () => {
  const { settings, engine } = await settingsOf();
  const { settings: read } = engine;
  const saved = Promise.withResolvers<void>();
  // Reads the old content first and holds it back, so the answer is already out of date when it
  // arrives.
  engine.settings = async () => {
    const before = await read();
    await saved.promise;
    return before;
  };
  // The read has to begin before the change, since the outbox notes changes only for reads that
  // are open.
  const reading = settings.reloadFiles();
  settings.setAttachmentPath('pictures');
  await settings.flushNow();
  saved.resolve();
  await reading;
  // By now the change has been sent and no longer waits, so only the note kept for the open read
  // can lay 'pictures' over the old answer.
  expect(settings.attachmentPath()).toBe('pictures');
});

test('a window that closes saves first', async () => {
  const { settings, page, file, device } = await settingsOf();
  settings.setTasksView('list');
  settings.setEditorFolds('a.md', [3]);
  // Leaving the page has to start the saving; the test itself never flushes.
  page.dispatchEvent(new Event('pagehide'));
  await vi.waitFor(async () => expect((await file()).ui.tasksView).toBe('list'), 20_000);
  // Folds belong to the device, so they are looked for in its state and not in the workspace's
  // file.
  expect(device.editorFolds).toEqual({ 'a.md': [3] });
});

test('a refused file setting returns to what holds, with the reason', async () => {
  const refusal = new RpcError('no', 'permission_denied');
  const { settings } = await settingsOf({ 'settings.patch': () => Promise.reject(refusal) });
  settings.setDeleteBehaviour('permanent');
  // Does not reject: a refused file setting is handled by reading the section again and keeping
  // the error in `filesRefused`.
  await settings.flushNow();
  expect([settings.deleteBehaviour(), settings.filesRefused()]).toMatchObject(['trash', { code: 'permission_denied' }]);
  // A patch without file settings has no such place for its error, so the same refusal reaches the
  // caller of the flush.
  settings.setSortOrder('newest');
  await expect(settings.flushNow()).rejects.toMatchObject({ code: 'permission_denied' });
});

test('folds, closed folders and favorites follow moves', async () => {
  const { settings, engine, device } = await settingsOf();
  settings.setEditorFolds('A/x.md', [1, 2]);
  settings.setEditorFolds('B.md', []);
  settings.toggleFavorite('A/x.md');
  settings.toggleFavorite('AB/y.md');
  settings.setClosedFolders(['A/B', 'AB']);
  // 'A/B' becomes 'C/B', but 'AB' stays, because it merely begins with the same letter and does
  // not lie in the folder.
  engine.notifyPathMoved('A', 'C', 'folder');
  expect(device.closedFolders).toEqual(['C/B', 'AB']);
  expect([settings.favorites(), settings.editorFolds('C/x.md')]).toEqual([
    ['C/x.md', 'AB/y.md'],
    [1, 2],
  ]);

  // With 'C/x.md' these make 201 pages with folds, one more than is kept, so the oldest, 'C/x.md',
  // falls out.
  for (let page = 0; page < 200; page++) settings.setEditorFolds(`${page}.md`, [1]);
  // Setting '0.md' again makes it the newest, so 'new.md' pushes out '1.md' instead.
  settings.setEditorFolds('0.md', [2]);
  settings.setEditorFolds('new.md', [1]);
  await settings.flushNow();
  expect(Object.keys(device.editorFolds)).toHaveLength(200);
  expect([settings.editorFolds('C/x.md'), settings.editorFolds('0.md'), settings.editorFolds('1.md')]).toEqual([
    [],
    [2],
    [],
  ]);
  // A page without folds loses its entry rather than keeping an empty list.
  settings.setEditorFolds('0.md', []);
  expect(Object.keys(settings.foldsByPath())).not.toContain('0.md');
});

test('a provider that is switched off does not count', async () => {
  const { settings } = await settingsOf();
  await settings.refreshProviderConfigured();
  expect([settings.keyConnected(), settings.corvelaneAiConnected(), settings.planConnected()]).toEqual([
    true,
    true,
    false,
  ]);
  // No second refresh follows: the flags react to the disabled list alone. The account's provider
  // is still on, so a provider remains configured.
  settings.setProviderEnabled('openai', false);
  expect([settings.keyConnected(), settings.providerConfigured(), settings.providerChecked()]).toEqual([
    false,
    true,
    true,
  ]);
});

test('hosts are approved one after the other, and none is lost', async () => {
  const { settings, file } = await settingsOf();
  // Started together, so each change must build on the result of the one before. The first host is
  // trimmed and put in lower case, and the empty one adds nothing.
  await Promise.all([settings.grantDomain(' A.org '), settings.grantDomain('b.org'), settings.grantDomain('')]);
  await settings.revokeDomain('*');
  await settings.flushNow();
  expect((await file()).ai.approvedDomains).toEqual(['a.org', 'b.org']);
});

const synced = {
  workspaceId: 'W',
  workspaceName: 'W',
  userId: 'u',
  syncedAt: null,
  failure: null,
  pending: 0,
  attention: 0,
};
const status = { ...synced, syncing: false, paused: false, unsynced: [], maxFileBytes: null } as never;

test('the account learns what follows the person, and of this workspace only what it lacks', async () => {
  const { settings, followCloud } = await settingsOf();
  const told: PersonalSettingsChanges[] = [];
  settings.toggleFavorite('a.md');
  settings.setSystemTheme();
  // It comes after the first page, when somebody may have changed something already.
  settings.onSyncedChange((changes) => told.push(changes));
  settings.setThemeVar('night', '--card', 'red');
  settings.setThemeVar('night', '--card', null);
  settings.setProviderModels('openai', null);
  // The theme chosen before anybody listened is handed over on registration. The favorite is not,
  // because no workspace id is known yet to file it under.
  expect(told.splice(0)).toEqual([
    { theme: 'system' },
    { themeVars: { night: { '--card': 'red' } } },
    { themeVars: { night: {} } },
    { aiModels: { openai: null } },
  ]);

  await followCloud(status);
  // An account that holds nothing yet is told the favorites, now that the workspace has an id.
  settings.publishUnheld({ schemaVersion: 1 });
  await settings.grantDomain('a.org');
  await settings.grantDomain('b.org');
  await settings.revokeDomain('a.org');
  settings.toggleFavorite('b.md');
  // The first grant also carries '*', which the list already held and the account did not; later
  // ones name just the host that changed.
  expect(told).toEqual([
    { favorites: { W: ['a.md'] } },
    { approvedHosts: { 'W/*': true, 'W/a.org': true } },
    { approvedHosts: { 'W/b.org': true } },
    { approvedHosts: { 'W/a.org': false } },
    { favorites: { W: ['a.md', 'b.md'] } },
  ]);
});

test('what comes from the account goes into the workspace, and not back', async () => {
  const { settings, engine, followCloud, file } = await settingsOf();
  const told = vi.fn();
  settings.onSyncedChange(told);
  await followCloud(status);
  // Gives the account's empty map for 'night' something to remove; the call it causes is cleared
  // so that it does not count below.
  settings.setThemeVar('night', '--card', 'red');
  told.mockClear();
  // 'X/b.org' belongs to another workspace and must not show up here, while the empty 'night'
  // stands for a theme whose variables were all given back.
  const account: PersonalSettings = {
    schemaVersion: 1,
    editorFontSize: 20,
    aiDefaultModel: 'a:b',
    themeVars: { night: {}, paper: { '--card': 'tan' } },
    approvedHosts: { 'W/a.org': false, 'X/b.org': true },
    pluginCaps: { W: { notes: 3 } },
  };
  settings.applySynced(account);
  expect([settings.approvedDomains(), settings.themeVars()]).toEqual([[], { paper: { '--card': 'tan' } }]);
  await settings.flushNow();
  expect(await file()).toMatchObject({
    ui: { editorFontSize: 20 },
    ai: { defaultModel: 'a:b', approvedDomains: [] },
    plugins: { monthlyBudgetUsd: { notes: 3 } },
  });
  // Watched only from here on: applying the same account a second time must neither write to the
  // file nor tell the account anything.
  const queue = vi.spyOn(engine, 'patchSettings');
  settings.applySynced(account);
  await settings.flushNow();
  expect([queue.mock.calls, told.mock.calls]).toEqual([[], []]);
});
