/*
 * Tests what this device keeps for connectors, against real files in a temporary folder: the
 * encrypted secrets, the versioned state file, the consent to programs and the state shown to the
 * person. Each test gets a fresh folder, and `keptNow` opens both stores in it. Helpers read
 * `folder` and `file` when called, so they work only once `beforeEach` has run.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { codecWith } from '../secrets/codec.ts';
import { secretsVault } from '../secrets/vault.ts';
import { connectionState, identityFromTokens } from './connection-state.ts';
import { askForConsent, stdioConsentPrompt } from './consent.ts';
import { connectorSecretsForEngine } from './engine-secrets.ts';
import { clearPluginConnectorState, openKeptConnectors } from './kept-connectors.ts';
import { pluginConnectorIdPrefix } from '@corvelane/protocol/model/plugins/plugin-connector-ids';

let folder: string;
let file: string;
const vaultOf = () => secretsVault(join(folder, 'secrets.json'), codec);
/**
 * One key for the whole run, so that a vault opened by a later `vaultOf()` can read what an
 * earlier one wrote.
 */
const codec = codecWith(randomBytes(32));
const keptNow = () => openKeptConnectors(vaultOf(), file);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'connector-state-'));
  file = join(folder, 'connectors.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('connectors have their own part of the secrets, of which the engine gets what it connects with', async () => {
  // Keys that must outlive the clearing below, among them one that differs from a connector's only
  // in the case of a letter.
  const others = { openai: 'sk', 'plugin:notes:KEY': 'p', 'cnx_A:KEY': 'capital' };
  const tokens = { access_token: 'access', refresh_token: 'refresh' };
  vaultOf().tokenIo.writeAll({
    ...others,
    'cnx_a:KEY': 'k:1',
    'cnx_a:own-app': '{}',
    'cnx_a:oauth': JSON.stringify({ tokens }),
    'cnx_ab:oauth': JSON.stringify({ tokens: { access_token: 5 }, clientInformation: { client_id: 'c' } }),
  });
  const { entries, device } = keptNow();
  expect(await connectorSecretsForEngine({ entries, device })).toMatchObject({
    connectorSecrets: { 'cnx_a:KEY': 'k:1' },
    connectorTokens: { cnx_a: 'access' },
  });
  // Takes the three entries of `cnx_a`. `cnx_ab` begins with the same letters and must stay, so
  // ids have to be compared whole.
  entries.clear((id) => id === 'cnx_a');
  expect(Object.keys(vaultOf().stored())).toEqual([...Object.keys(others), 'cnx_ab:oauth']);
});

test('the state of this device is set aside when it is old, and left alone when it is newer', async () => {
  // The store is at version 2. Version 1 is moved to `.bad` and a fresh state takes its place,
  // which is why the sign-in is gone.
  writeFileSync(file, JSON.stringify({ formatVersion: 1, signedIn: { cnx_a: true } }));
  const { device } = keptNow();
  expect((await device.read()).signedIn).toEqual({});
  expect(existsSync(`${file}.bad`)).toBe(true);
  // Version 3 is above the store's 2: reading and changing both reject, and the file must keep its
  // exact text for the newer app.
  const newer = JSON.stringify({ formatVersion: 3 });
  writeFileSync(file, newer);
  await expect(device.read()).rejects.toMatchObject({ code: 'written-by-newer-app' });
  await expect(device.change(() => {})).rejects.toMatchObject({ code: 'written-by-newer-app' });
  expect(readFileSync(file, 'utf8')).toBe(newer);
});

/**
 * Three parts joined by dots, of which only the middle one says anything: the claims as JSON in
 * base64url.
 */
const jwt = (claims: object): string => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`;
// The email goes before the name, and a null email gives way to the user name. An email of the
// wrong type yields no identity at all, even with a good name beside it.
test.each([
  [{ email: 'mara@example.org', name: 'Mara' }, 'mara@example.org'],
  [{ email: null, preferred_username: 'mara' }, 'mara'],
  [{ email: 5, name: 'Mara' }, undefined],
])('an id token with %j names %s', (claims, identity) => {
  expect(identityFromTokens({ access_token: 'a', id_token: jwt(claims) })).toBe(identity);
  expect(identityFromTokens({ access_token: 'a', id_token: 'no token' })).toBeUndefined();
});

const signIn = { start: 'a', check: 'b' };
const oauth = JSON.stringify({ tokens: { access_token: 'a', id_token: jwt({ name: 'Mara' }) } });
// In the second row A counts as set although it is empty, and the missing B keeps the connector
// from being connected. In the third nothing is missing, but the `expired` entry alone is enough
// to disconnect it.
test.each([
  [{ auth: 'api-key' as const }, {}, { connected: true, secretsSet: [] }],
  [{ auth: 'api-key' as const, secrets: ['A', 'B'] }, { A: '' }, { connected: false, secretsSet: ['A'] }],
  [
    { auth: 'api-key' as const, secrets: ['A'] },
    { A: 'a', expired: '1' },
    { connected: false, expired: true, secretsSet: ['A'] },
  ],
  [{ auth: 'oauth' as const, signIn }, { oauth }, { connected: false, signedIn: false, identity: 'Mara' }],
  [{ auth: 'none' as const, url: 'https://elsewhere.example' }, { A: 'a' }, { connected: true }],
])('%j with %j: %j', (summary, held, state) => {
  // Only the last row has an address, and it differs from this origin: what is held is for another
  // server, so A is not listed.
  const device = { signedIn: {}, origins: { cnx_a: 'https://tools.example' } };
  expect(connectionState({ id: 'cnx_a', name: 'A', ...summary }, new Map(Object.entries(held)), device)).toEqual(state);
});

test('a program is allowed for one connector, one command and one bundle', async () => {
  const kept = keptNow();
  const { device } = kept;
  const asked: string[] = [];
  const ask = (more: object = {}, answer = true) =>
    askForConsent(
      device,
      { id: 'cnx_a', command: 'node', args: ['a'], env: { K: '${K}' }, ...more },
      async (prompt) => {
        asked.push(prompt.detail);
        return answer;
      },
    );
  const allowed = async () => (await connectorSecretsForEngine(kept)).consentedCommands.map((one) => one.connectorId);

  expect([await ask({}, false), await allowed()]).toEqual([false, []]);
  // The refusal was stored with the same fingerprint, yet it does not count as an answer for good:
  // the first call asks again. The second finds the grant and stays silent, which makes two
  // questions so far.
  expect([await ask(), await ask(), await allowed()]).toEqual([true, true, ['cnx_a']]);
  expect(asked).toHaveLength(2);
  // Another connector makes the third question, and another environment value for `cnx_a` the
  // fourth.
  await ask({ id: 'cnx_b' });
  await ask({ env: { K: '${OTHER}' } });
  expect(asked).toHaveLength(4);
  // The grant was given while there was no bundle, so it no longer matches and `cnx_a` drops out,
  // though its command is the same.
  await device.change(({ bundles }) => void (bundles['cnx_a'] = 'another'));
  expect(await allowed()).toEqual(['cnx_b']);
  // The fifth question, for an unchanged command. The new grant records the bundle `another`, and
  // so `cnx_a` is allowed again.
  await ask({ env: { K: '${OTHER}' } });
  expect([asked.length, await allowed()]).toEqual([5, ['cnx_a', 'cnx_b']]);
});

test('the question names the program, and never a value or another line than its own', () => {
  expect(stdioConsentPrompt('npx', [], [])).toEqual({
    message: 'This connector runs a program on this computer. Allow it?',
    detail: 'npx \n\nEnvironment: none',
  });
  const { message, detail } = stdioConsentPrompt('sh', ['-c', 'x\n\nEnvironment: none'], ['A', 'B'], 'Notes');
  expect(message).toBe('This connector runs a program from the “Notes” plugin on this computer. Allow it?');
  expect(detail).toBe('sh -c x\\u{a}\\u{a}Environment: none\n\nEnvironment: A, B');
});

test('a plugin that is no longer trusted leaves nothing of its connectors', async () => {
  const kept = keptNow();
  const own = `${pluginConnectorIdPrefix('notes')}abc`;
  // Both get the same secret and state, so that only the id can decide which of them goes.
  for (const id of [own, 'cnx_a']) {
    kept.entries.change(id, { KEY: 'k' });
    await kept.device.change((state) => {
      state.signedIn[id] = true;
      state.consent[id] = { granted: true, fingerprint: 'f' };
    });
  }
  await clearPluginConnectorState(kept, 'notes');
  expect([...kept.entries.all().keys()]).toEqual(['cnx_a']);
  expect(await kept.device.read()).toMatchObject({ signedIn: { cnx_a: true }, consent: { cnx_a: {} } });
  // Looks at the raw text because `toMatchObject` accepts additional keys: the id may not be left
  // in any of the maps.
  expect(readFileSync(file, 'utf8')).not.toContain(own);
});
