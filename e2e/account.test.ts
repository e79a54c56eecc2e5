import { spawn } from 'node:child_process';
import { globSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { EMPTY_PERSONAL_SETTINGS, mergePersonalSettings } from '@corvelane/protocol/model/settings/personal-settings';
import type { Bridge } from '@corvelane/shared/bridge';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { barriers } from './barriers.ts';
import { openApp, type RunningApp } from './running-app.ts';
import { writeSlowPlugin } from './sample-plugins.ts';
import { writeThemes } from './sample-themes.ts';
import { startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';
import { keptFor } from './stand-ins/cloud/state.ts';
import { hasKeychain, type Keychain, startKeychain } from './stand-ins/keychain.ts';
import { type ModelServer, startModelServer } from './stand-ins/model-server.ts';

// A person with an account, on a computer with a keychain. Each test goes on where the one before it ended.

declare const corvelane: Bridge;
const PATIENCE = { timeout: 20_000 };
const folder = mkdtempSync(join(tmpdir(), 'corvelane-account-'));
let models: ModelServer;
let cloud: StandInCloud;
let keychain: Keychain | null;
let app: RunningApp;
let page: Page;
/**
 * Uncaught errors of the page gather here until the check after each test.
 */
const problems: string[] = [];

/**
 * Needs a running `cloud`, whose addresses and browser folder go into the environment and the
 * profile. It can be called again once the application is closed: the same home then gives the new
 * run what the last one left, and `app` and `page` are replaced.
 */
async function start(place = folder): Promise<void> {
  // The application finds programs as the person's login shell does.
  writeFileSync(join(folder, '.profile'), `PATH='${cloud.browser.folder}':"$PATH"\n`);
  const env = {
    ...keychain?.env,
    HOME: folder,
    CORVELANE_CLOUD_API: cloud.address,
    CORVELANE_CLOUD_SITE: cloud.site,
    ANTHROPIC_API_KEY: '',
    OPENAI_API_KEY: '',
  };
  app = await openApp({ folder: place, env });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
}

beforeAll(async () => {
  // The models start first because the cloud is given their address, and the application starts
  // last because its environment names the cloud.
  models = await startModelServer({ models: [{ id: 'auto' }], replies: [{ text: 'Three pages wait for you.' }] });
  cloud = await startCloud({ models: models.baseUrl });
  keychain = hasKeychain ? await startKeychain() : null;
  await start();
  // A theme and a plugin that the person uses elsewhere, and a key that only this device has.
  writeThemes(join(folder, 'themes'));
  const [mara] = cloud.state.people;
  const firstLight = { label: 'First light', source: `local:${join(folder, 'themes')}` };
  const source = `local:${writeSlowPlugin(app.workspace)}`;
  // The engine works out the fingerprint from the plugin as it lies on disk, so the account's
  // entry and the files agree. The later check that nothing is marked as "Differs" rests on this.
  const { entries } = await askEngine(page, 'plugin.importPreview', { source });
  const slowHands = { name: 'Slow hands', source, fingerprint: entries[0]!.fingerprint! };
  const settings = mergePersonalSettings(EMPTY_PERSONAL_SETTINGS, {
    themes: { 'first-light': firstLight },
    plugins: { 'slow-hands': slowHands },
  });
  // Written straight into the cloud's state while nobody is signed in, so the application meets
  // these settings at sign-in.
  keptFor(cloud.state, mara!).settings = { revision: 1, settings };
  const till = { id: 'till', name: 'Till', transport: 'http', url: 'http://127.0.0.1:9/mcp' } as const;
  const catalog = { ...till, auth: 'api-key' as const, secrets: ['KEY'] };
  const { ids } = await askEngine(page, 'connector.create', { catalog });
  // The connector has to exist first, as its id comes from the answer to `connector.create`. The
  // key is set before there is an account to hold it, which lets a later test watch it move.
  await page.evaluate(([id, url]) => corvelane.connectorSetSecret(id!, 'KEY', 'sesame', url), [ids[0]!, till.url]);
});
afterAll(async () => {
  // If the setup failed halfway, some of these were never assigned; the question marks let the
  // rest still be closed.
  await app?.close();
  await cloud?.close();
  await models?.close();
  keychain?.close();
  // Comes last, when the programs that use the folder have been closed.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
// `splice` empties the list as it reads it, so an error fails the test it happened in and not the
// ones after it.
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * The default is read at each call, so the helper follows `page` to the window of a second start.
 */
const button = (name: string, within: Page | Locator = page): Locator =>
  within.getByRole('button', { name, exact: true });
const settings = (): Locator => page.locator('cvl-account-settings');
const openSettings = (): Promise<string> => page.evaluate(() => (location.hash = '#/settings'));

/** What the system starts when a page opens one of our links. */
function openLink(link: string): void {
  // Looks up the program in the desktop entry under the test's home. From a line `Exec=/x/app %u`
  // the match takes `/x/app`, which is started with the link as its one argument. No shell is
  // involved, so the match is used as a single path.
  const [entry = ''] = globSync(join(folder, 'data/applications/*.desktop'));
  const program = /^Exec=(.+) %u$/m.exec(readFileSync(entry, 'utf8'))![1]!;
  spawn(program, [link], { stdio: 'ignore' });
}

test('only the browser’s answer to this sign-in signs somebody in', async () => {
  await openSettings();
  await settings().getByText('You are not signed in.').waitFor();
  // The browser opens the page but leaves it unanswered, so the sign-in is still pending when the
  // foreign link arrives.
  cloud.browser.person = 'waits';
  await button('Sign in', settings()).click();
  await expect.poll(() => cloud.browser.visited.length, PATIENCE).toBe(1);

  openLink('corvelane-dev://sign-in?state=theirs&code=theirs');
  // That nothing happens cannot be waited for. The log line shows that the link has been dealt
  // with, and only then does it mean something that no code was sent to the cloud.
  await expect.poll(() => app.log(), PATIENCE).toContain('a sign-in link was ignored');
  expect(cloud.asked('POST /api/auth/desktop')).toEqual([]);
  await settings().getByText('You are not signed in.').waitFor();

  // Nobody presses the button again: the sign-in begun above has to have survived the foreign
  // link.
  cloud.browser.person = 'agrees';
  await settings().getByText('mara@example.org').waitFor();
  await expect.poll(() => settings().getByLabel('Role').inputValue()).toBe('Founder');
});

test('keys made here move into the account, and what it lists is offered here once', async () => {
  await expect.poll(() => cloud.asked('PUT /api/settings/connectors/*').length, PATIENCE).toBe(1);
  const offers = page.getByRole('dialog', { name: 'Install your plugins and themes here?' });
  await offers.getByText('First light').waitFor();
  expect(await barriers(page)).toEqual([]);
  await button('Review and install', offers).click();

  const plugin = page.getByRole('dialog', { name: 'Install a plugin' });
  await plugin.getByRole('heading', { name: 'Install Slow hands?' }).waitFor();
  expect(await plugin.getByText('Differs', { exact: true }).count()).toBe(0);
  await button('Install', plugin).click();
  await page.getByText('Installed Slow hands.').waitFor();
  // No dialog is answered for the theme; it turns up in the engine's list in its own time, hence
  // the polling.
  await expect.poll(async () => (await askEngine(page, 'themes.list', {})).themes.length, PATIENCE).toBe(1);
  // Read from disk anew at each try, because the application writes the file when it is ready to.
  const stored = () => JSON.parse(readFileSync(join(app.workspace, '.corvelane/settings.json'), 'utf8')).account;
  const asked = { askedPlugins: ['slow-hands'], askedThemes: ['first-light'] };
  await expect.poll(stored, PATIENCE).toMatchObject(asked);
});

test('an agent answers without a key of one’s own', async () => {
  await page.evaluate(() => (location.hash = '#/'));
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('What waits for me?');
  await page.keyboard.press('Enter');
  await page.getByText('Three pages wait for you.', { exact: true }).waitFor();
  // The reply could come from nowhere but the model server; the cookie shows that the request went
  // through the cloud with the person's session.
  expect(cloud.asked('POST /v1/*')[0]!.headers['cookie']).toContain('corvelane.session=');
});

test('the session is in no file, log or command line that others may read', async () => {
  const tokens = Array.from(cloud.state.sessions.keys());
  // Keys come in the order they were added, so the last one is the newest session.
  const token = tokens.at(-1)!;
  // Guards the search below, which would find nothing and pass if the token were missing or of
  // another form.
  expect(token).toMatch(/^[0-9a-f-]{36}$/);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name));
  // Latin-1 turns each byte into one character, so databases and other binary files can be
  // searched for the token too. A file may vanish between the listing and this look, which counts
  // as not holding it.
  const holding = files.filter(
    (file) => statSync(file, { throwIfNoEntry: false })?.isFile() && readFileSync(file, 'latin1').includes(token),
  );
  const commands = globSync('/proc/[0-9]*/{cmdline,environ}').filter((file) => {
    try {
      return readFileSync(file, 'latin1').includes(token);
    } catch {
      return false; // it has ended, or is none of ours
    }
  });
  expect([holding, commands, app.log().includes(token)]).toEqual([[], [], false]);
});

test.runIf(hasKeychain)('the next start knows the person, also without a connection', async () => {
  await app.close();
  // Set before the start, so that the application's first requests already fail and the person
  // must be known from what this computer kept.
  const address = cloud.trouble('* /api/*', { drop: 'before', times: 1000 });
  await start();
  await openSettings();
  await settings().getByText('mara@example.org').waitFor();
  address();
  await button('Log out', settings()).click();
  await page.getByText('You are logged out.').waitFor();
  await settings().getByText('You are not signed in.').waitFor();
});
