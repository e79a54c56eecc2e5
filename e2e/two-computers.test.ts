import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PersonalSettings } from '@corvelane/protocol/model/settings/personal-settings';
import type { Bridge } from '@corvelane/shared/bridge';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { openApp, type RunningApp } from './running-app.ts';
import { keptFor } from './stand-ins/cloud/state.ts';
import { type CloudWorkspace, startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';
import { hasKeychain, type Keychain, startKeychain } from './stand-ins/keychain.ts';

// One person with two computers, both signed in. Each test goes on where the one before it ended.

declare const corvelane: Pick<Bridge, 'account' | 'cloud'>;

/**
 * The folders are fresh and separate, so whatever the two apps agree on has to travel through the
 * cloud.
 */
const [deskFolder = '', lapFolder = ''] = ['desk', 'lap'].map((name) =>
  mkdtempSync(join(tmpdir(), `corvelane-${name}-`)),
);
let cloud: StandInCloud;
let studio: CloudWorkspace;
let keychain: Keychain | null;
let desk: RunningApp;
let lap: RunningApp;
/**
 * Uncaught errors from both windows land here, including those of a laptop window that is opened
 * again later.
 */
const problems: string[] = [];

async function start(folder: string, env?: NodeJS.ProcessEnv): Promise<RunningApp> {
  const cloudEnv = { CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site };
  // The cloud's addresses are spread last, so nothing a caller passes in `env` can point the app
  // at another cloud.
  const app = await openApp({ folder, env: { ...cloud.browser.env, ...env, ...cloudEnv } });
  app.page.on('pageerror', (error) => problems.push(error.message));
  return app;
}

beforeAll(async () => {
  // The cloud has to run before `start` is called, because `start` reads its addresses.
  cloud = await startCloud();
  keychain = hasKeychain ? await startKeychain() : null;
  // The laptop begins with nothing.
  mkdirSync(join(lapFolder, 'user-data'));
  mkdirSync(join(lapFolder, 'Acme'));
  const completed = { onboarding: { completedAt: '2026-01-01T00:00:00Z' } };
  writeFileSync(join(lapFolder, 'user-data/app.json'), JSON.stringify(completed));
  // The keychain goes to the laptop alone, which is the app that a later test closes and opens
  // again.
  [desk, lap] = await Promise.all([start(deskFolder), start(lapFolder, keychain?.env)]);
  studio = await cloud.workspace();
  for (const { page } of [desk, lap]) {
    await page.evaluate(() => corvelane.account.signIn());
    // The engine hears of it a moment after the window.
    await vi.waitFor(() => askEngine(page, 'cloud.preview', { workspaceId: studio.id }), 20_000);
    // Reached once a preview has succeeded, which shows that the engine already knows of the
    // sign-in.
    await askEngine(page, 'cloud.connect', { workspaceId: studio.id, name: 'Studio' });
  }
});
afterAll(async () => {
  // The optional calls let the cleanup go on when the setup failed halfway and some of these were
  // never assigned.
  await Promise.all([desk?.close(), lap?.close()]);
  await cloud?.close();
  keychain?.close();
  for (const folder of [deskFolder, lapFolder]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
// `splice(0)` empties the list as it reads it, so an error fails the test it happened in and not
// the ones after.
afterEach(() => expect(problems.splice(0)).toEqual([]));

const sidebar = ({ page }: RunningApp) => page.locator('cvl-sidebar');
/**
 * The button also tells whether a host is approved: tests wait for it to appear after an approval
 * and to be detached after a withdrawal.
 */
const withdraw = ({ page }: RunningApp, host: string) =>
  page.getByRole('button', { name: `Remove ${host}`, exact: true });
/**
 * A function and not a value, because the polls below have to read the cloud's record afresh.
 */
const inAccount = (): PersonalSettings => keptFor(cloud.state, cloud.mara).settings.settings;

/** As whoever comes back to a window does. */
const turnTo = ({ page }: RunningApp): Promise<unknown> => page.evaluate(() => dispatchEvent(new Event('focus')));

async function openSettings({ page }: RunningApp, section: string): Promise<void> {
  await page.evaluate(() => (location.hash = '#/settings'));
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: section, exact: true }).click();
}
async function approve(app: RunningApp, host: string): Promise<void> {
  await app.page.getByLabel('Domain', { exact: true }).fill(host);
  await app.page.keyboard.press('Enter');
  // Waiting for the new entry keeps a second call from filling the field before the first host was
  // taken.
  await withdraw(app, host).waitFor();
}
async function favorite(app: RunningApp, page: string, entry: 'Add to favorites' | 'Remove from favorites') {
  // A favorite stands in the sidebar twice, so `last()` takes the later entry; for other pages
  // there is one match.
  await sidebar(app).getByText(page, { exact: true }).last().click({ button: 'right' });
  await app.page.getByRole('menuitem', { name: entry }).click();
}

test('theme, favorites and approved hosts are the same on both', async () => {
  // These she had before the folder followed the account.
  await vi.waitFor(() => expect(inAccount().favorites).toBeDefined(), 20_000);
  // Focus comes after the account holds favorites; any sooner, the laptop could find nothing new.
  await turnTo(lap);
  for (const page of ['Roadmap', 'Weekly notes']) await sidebar(lap).getByText(page, { exact: true }).nth(1).waitFor();

  await openSettings(desk, 'Appearance');
  await desk.page.getByText('Midnight', { exact: true }).click();
  await favorite(desk, 'Lamp', 'Add to favorites');
  await openSettings(desk, 'AI providers');
  await withdraw(desk, '*').click();
  for (const host of ['a.org', 'b.org']) await approve(desk, host);
  // Three keys, although two hosts were approved: the withdrawn `*` stays as an entry beside a.org
  // and b.org.
  await vi.waitFor(() => expect(Object.keys(inAccount().approvedHosts ?? {})).toHaveLength(3), 20_000);

  await openSettings(lap, 'AI providers');
  await turnTo(lap);
  for (const host of ['a.org', 'b.org']) await withdraw(lap, host).waitFor();
  await withdraw(lap, '*').waitFor({ state: 'detached' });
  await sidebar(lap).getByText('Lamp', { exact: true }).nth(1).waitFor();
  await openSettings(lap, 'Appearance');
  expect(await lap.page.getByRole('radio', { name: /^Midnight/ }).isChecked()).toBe(true);
});

test.runIf(hasKeychain)('what one withdrew while the other was off and offline stays withdrawn on both', async () => {
  // Closed before the desk changes anything, so the laptop's folder still has a.org approved and
  // Roadmap as a favorite.
  await lap.close();
  await withdraw(desk, 'a.org').click();
  await favorite(desk, 'Roadmap', 'Remove from favorites');
  await vi.waitFor(() => {
    const { favorites, approvedHosts } = inAccount();
    // A withdrawn host is kept as `false` and not dropped, which sets it apart from a host the
    // account never heard of.
    expect([favorites?.[studio.id], approvedHosts?.[`${studio.id}/a.org`]]).toEqual([
      ['Weekly notes.md', 'Product/Lamp.md'],
      false,
    ]);
  }, 20_000);

  // The high count keeps the requests failing through any retries until `online()` lifts the
  // trouble.
  const online = cloud.trouble('* /api/settings', { drop: 'before', times: 1000 });
  lap = await start(lapFolder, keychain?.env);
  await openSettings(lap, 'AI providers');
  // Still listed, which shows that the laptop starts from its old copy; approving c.org next gives
  // both sides a change to bring together.
  await withdraw(lap, 'a.org').waitFor();
  await approve(lap, 'c.org');
  // The trouble has to end before the event is sent, or the requests that follow it would be
  // dropped too.
  online();
  await lap.page.evaluate(() => dispatchEvent(new Event('online')));
  await withdraw(lap, 'a.org').waitFor({ state: 'detached' });
  await vi.waitFor(() => expect(inAccount().approvedHosts).toHaveProperty([`${studio.id}/c.org`], true), 20_000);
  await turnTo(desk);
  await withdraw(desk, 'c.org').waitFor();
  for (const app of [desk, lap]) {
    // Two remain: b.org from the first test and c.org, which was approved offline.
    expect(await app.page.getByRole('button', { name: /^Remove \S+$/ }).count()).toBe(2);
    expect(await sidebar(app).getByText('Roadmap', { exact: true }).count()).toBe(1);
  }
});

test('a workspace that one deleted from the cloud says so on the other, which keeps its files', async () => {
  const { page } = lap;
  // The laptop lets go of the workspace first, so the desk is the one still connected when it is
  // deleted.
  await askEngine(page, 'cloud.disconnect', {});
  expect(await page.evaluate((id) => corvelane.cloud.deleteWorkspace(id), studio.id)).toBeNull();
  await openSettings(desk, 'Sync');
  await desk.page.getByRole('button', { name: 'Sync now', exact: true }).click();
  await desk.page.getByText(/^This workspace was deleted from the cloud/).waitFor();
  await desk.page.getByRole('button', { name: 'Disconnect', exact: true }).click();
  // The button in the dialog has the same name as the one that opened it, hence the search inside
  // the dialog.
  await desk.page.getByRole('dialog').getByRole('button', { name: 'Disconnect', exact: true }).click();
  await desk.page.getByText('Only on this device.').waitFor();
  expect(existsSync(join(desk.workspace, 'Data/Roadmap.md'))).toBe(true);
});
