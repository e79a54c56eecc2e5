// Two devices of one person, each with its own window, workspace and shell, and between them only the account.
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PersonalSettings } from '@corvelane/protocol';
import { startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { createSettingsSync } from '../../../main/account/settings-sync.ts';
import { linkFrom, newDevice } from '../../../main/account/test/device.ts';
import { accountInstalls } from '../account/account-installs.ts';
import type { DeviceState } from '../bridge.ts';
import { openWindow } from '../engine/test/window.ts';
import { settingsExchange } from './settings-exchange.ts';
import { windowSettings } from './window-settings.ts';

/**
 * The windows of all devices follow this workspace, and its id begins the keys of the hosts in the
 * account.
 */
const W = '0198a7d2-0000-7000-8000-000000000001';
let cloud: StandInCloud;
/**
 * Filled in the order things are started and run backwards, so each window closes before its
 * computer is removed, and the cloud closes last.
 */
let ends: (() => unknown)[];
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  cloud = await startCloud();
  ends = [() => cloud.close()];
});
afterEach(async () => {
  for (const end of ends.toReversed()) await end();
  vi.restoreAllMocks();
});

/**
 * Signs a new computer in to the shared account and connects a window to its own engine. The given
 * answers come last, so a test can replace a default one.
 */
async function device(answers: Parameters<typeof openWindow>[0] = {}) {
  const computer = newDevice(cloud);
  const account = computer.start();
  await account.openSignIn();
  await account.finishSignIn(await linkFrom(computer.page));

  const window = await openWindow({
    'external.state': () => ({ agents: [] }),
    'model.catalog': () => ({ catalogs: [] }),
    'assistant.settings': () => ({ settings: { model: '', trusted: false } }),
    'cloud.readMarks': () => ({ changed: false, here: {} }),
    ...answers,
  });
  ends.push(computer.remove, window.close);
  const { engine } = window;
  await engine.connect();
  await engine.settled(); // the plugins are known
  await window.followCloud({ workspaceId: W } as never);

  // Lives outside `open`, so a later start finds what an earlier one left.
  const kept: DeviceState = {
    editorFolds: {},
    closedFolders: [],
    cloudNoticeSeen: [],
    unsavedDrawings: {},
    untoldHosts: {},
  };
  /** Opens the window anew, as another start of the application does. */
  async function open() {
    const sync = createSettingsSync(account.settings, () => void account.refresh(), 0);
    const settings = windowSettings(
      engine,
      {
        workspaceState: {
          // Copies go in and out, so the window can change the kept state only through `patch`.
          get: async () => structuredClone(kept),
          patch: async (patch) => void Object.assign(kept, structuredClone(patch)),
        },
        appState: async () => ({ userName: 'mara' }) as never,
        providerState: async () => ({ canPersist: true, locked: false, profiles: [] }),
      },
      new EventTarget(),
    );
    await settings.load();
    const isSignedIn = () => account.user() !== null;
    const installs = accountInstalls({
      engine,
      themes: () => [],
      isSignedIn,
      send: (changes) => sync.changed(changes),
    });
    const { pull } = settingsExchange({
      bridge: sync,
      engine,
      settings,
      installs,
      isSignedIn,
      // Both devices have this one theme, so another name stands for a theme that is not
      // installed.
      hasTheme: (name) => name === 'night',
    });
    // `sent` asks the account without applying the answer to the window; the tests await it after
    // a change that has to reach the account.
    return { settings, installs, pull, sent: sync.pull };
  }
  return { open, settingsFile: engine.settings };
}

/**
 * Asks the cloud directly, past both devices, to see what the account itself holds.
 */
const account = async (): Promise<PersonalSettings> => {
  const answer = await fetch(`${cloud.address}/api/settings`, { headers: { cookie: cloud.mara.cookie } });
  return ((await answer.json()) as { settings: PersonalSettings }).settings;
};
/**
 * Disturbs the settings requests of both devices until the returned function is called.
 */
const offline = (): (() => void) => cloud.trouble('* /api/settings', { drop: 'before', times: 1000 });

test('theme, favourites and hosts go from one device to the other', async () => {
  const [desk, lap] = [await device(), await device()];
  const [here, there] = [await desk.open(), await lap.open()];
  here.settings.setNamedTheme('night', 'dark');
  here.settings.toggleFavorite('Plan.md');
  await here.pull();
  await here.settings.grantDomain('a.org');
  // The list begins with '*', and granting a host does not remove it, so it is withdrawn
  // separately to leave just 'a.org'.
  await here.settings.revokeDomain('*');
  await here.sent();

  await there.pull();
  const { activeTheme, favorites, approvedDomains } = there.settings;
  expect([activeTheme(), favorites(), approvedDomains()]).toEqual(['night', ['Plan.md'], ['a.org']]);
  // Applied settings show at once but wait in the outbox, so the file is read only after a flush.
  await there.settings.flushNow();
  expect(await lap.settingsFile()).toMatchObject({ ui: { activeTheme: 'night' }, ai: { approvedDomains: ['a.org'] } });

  // Neither device has this theme. The other one keeps 'night', and also 'dark', because a mode is
  // dropped together with the theme it came with.
  there.settings.setNamedTheme('elsewhere', 'light');
  await there.sent();
  await here.pull();
  expect([here.settings.activeTheme(), here.settings.theme()]).toEqual(['night', 'dark']);
});

test('what a device changed offline arrives later, and what one withdrew stays withdrawn', async () => {
  const [desk, lap] = [await device(), await device()];
  const here = await desk.open();
  await here.pull();
  await here.settings.grantDomain('a.org');
  await here.settings.grantDomain('b.org');
  await here.sent();
  await (await lap.open()).pull();

  // The laptop starts without a connection, with the list of last time.
  const online = offline();
  const there = await lap.open();
  await there.settings.grantDomain('c.org');
  there.settings.setEditorFontSize(20);
  // Withdrawn while the connection is still disturbed, so both devices hold changes that the
  // account has not seen.
  await here.settings.revokeDomain('a.org');
  online();

  await here.sent();
  // Another start of the laptop: its offline changes must have outlived the window that made them.
  const again = await lap.open();
  await again.pull();
  // The laptop still listed 'a.org' from last time, yet it must go, while its own 'c.org' stays.
  expect(again.settings.approvedDomains()).toEqual(['*', 'b.org', 'c.org']);
  await again.sent();
  // A withdrawn host stays in the account as false, which tells other devices more than a missing
  // entry would.
  expect((await account()).approvedHosts).toMatchObject({ [`${W}/a.org`]: false, [`${W}/c.org`]: true });
  await here.pull();
  expect([here.settings.approvedDomains(), here.settings.editorFontSize()]).toEqual([['*', 'b.org', 'c.org'], 20]);
});

test('a plugin used on one device is offered on the other, until it is uninstalled', async () => {
  const source = 'local:/nowhere/sunset';
  const fingerprint = 'a'.repeat(64);
  const row = (name: string, code: 'enabled' | 'not-enabled-here') => ({
    name,
    manifest: { name: 'Sunset' } as never,
    approvedFingerprint: fingerprint,
    status: { code, sentence: '' },
  });
  // Both plugins are installed here but only 'sunset' is enabled, so 'other' must not be offered
  // elsewhere.
  const desk = await device({
    'installs.list': () => ({ plugins: ['sunset', 'other'].map((id) => ({ id, source })), themes: [] }),
    'plugins.list': () => ({ plugins: [row('sunset', 'enabled'), row('other', 'not-enabled-here')] }),
  });
  const [here, there] = [await desk.open(), await (await device()).open()];
  await here.pull();
  await here.sent();
  await there.pull();
  const offer = { key: 'sunset', label: 'Sunset', source, sourceLabel: '/nowhere/sunset', fingerprint };
  expect(there.installs.offeredPlugins()).toEqual([{ ...offer, action: 'choose-folder' }]);
  expect(here.installs.offeredPlugins()).toEqual([]);

  // Uninstalling withdraws the offer on the device that never installed the plugin.
  here.installs.forgetPlugin('sunset');
  await here.sent();
  await there.pull();
  expect(there.installs.offeredPlugins()).toEqual([]);
});
