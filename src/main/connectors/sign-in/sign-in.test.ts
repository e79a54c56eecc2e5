/*
 * Drives connector sign-ins from the click to the token the engine would get, against a cloud and
 * a sign-in server that run locally and start anew for each test. Calls go through the device's
 * shell, and the outcome is read back from three sides: the answer to the click, the connection
 * state for an address, and the engine's view of the secrets. The list of visited browser pages
 * tells a renewal from a full sign-in. Changes to `server.refuses` or `cloud` take effect on later
 * calls, so the order of steps within a test matters.
 */
import { readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { startSignInServer, type SignInServer } from '../../../../e2e/stand-ins/sign-in-server.ts';
import { NO_ENCRYPTION } from '../../secrets/codec.ts';
import { connectorDevice } from '../test/connector-device.ts';
import { openCallbackServer } from './callback-server.ts';

const id = 'cnx_a';
const NOT_COMPLETED = 'The sign-in was not completed. Click Connect to try again.';
const ownApp = JSON.stringify({ client_id: 'mine', client_secret: 'hush-hush' });

let cloud: StandInCloud;
let server: SignInServer;
let device: ReturnType<typeof connectorDevice>;
let url: string;

beforeEach(async () => {
  [cloud, server] = await Promise.all([startCloud(), startSignInServer()]);
  device = connectorDevice(cloud);
  url = `${server.origin}/mcp`;
  await device.shell.connectorConnectionState([{ id, name: 'Shed', auth: 'oauth', url }]);
});
afterEach(async () => {
  vi.restoreAllMocks();
  device.remove();
  await Promise.all([cloud.close(), server.close()]);
});

/**
 * The address is part of the question: the same id can be connected at one address and expired at
 * another, so a test passes `at` to ask about a different server.
 */
const state = async (auth: 'oauth' | 'own-app' = 'oauth', at = url) =>
  (await device.shell.connectorConnectionState([{ id, name: 'Shed', auth, url: at }]))[id];
const connect = (auth: 'oauth' | 'own-app' = 'oauth', at = url) => device.shell.connectorConnect(id, at, auth);
/**
 * Reads what the engine would be given now, so it is undefined once a refused token has been
 * withdrawn.
 */
const token = async () => (await device.engine()).connectorTokens[id];

/**
 * Holds ports on the loopback address until the test ends. It resolves only when each port has
 * either been bound or turned out to be in use, so a sign-in started after it finds none of them
 * free.
 */
async function take(...ports: number[]): Promise<void> {
  const servers = await Promise.all(
    ports.map(
      (port) =>
        new Promise<Server>((resolve) => {
          const other = createServer();
          other.on('error', () => resolve(other)); // taken by somebody else already, which is as good
          other.listen(port, '127.0.0.1', () => resolve(other));
        }),
    ),
  );
  // Servers that never got their port are closed here too, which does nothing to them.
  onTestFinished(() => servers.forEach((other) => other.close()));
}

test('a sign-in finds its server, registers, comes back from the browser, and only its access token leaves', async () => {
  expect(await connect()).toEqual({ ok: true, storedIn: 'keychain' });
  expect(server.tokens).toContain(await token());
  expect(await device.engine()).toMatchObject({ connectorSecrets: {}, connectorOrigins: { [id]: server.origin } });
  expect([await state(), device.changed]).toEqual([{ connected: true }, [id]]);
  // Latin-1 turns each byte into one character, so encrypted content can be searched for plain
  // text without decoding errors.
  const files = ['secrets.json', 'connectors.json'].map((name) => readFileSync(join(device.folder, name), 'latin1'));
  expect(files.join()).not.toMatch(/access_|refresh_|client_/);
});

test('only the page that was opened for a sign-in ends it, whatever others send to its port', async () => {
  // Port 0 lets the system pick a free port, and 'ours' is the state that an answer must carry to
  // count.
  const callback = (await openCallbackServer([0], 'ours'))!;
  onTestFinished(() => callback.close());
  const { redirectUrl, answer } = callback;
  // No address at all, though browsers ask for it.
  expect((await fetch(`${new URL(redirectUrl).origin}//`)).status).toBe(404);
  // None of these carries the state 'ours': two have no state, one has an empty one and one has
  // 'old'. They get a normal page, yet leave `answer` pending.
  for (const query of ['code=theirs', 'error=access_denied', 'code=theirs&state=', 'code=theirs&state=old']) {
    expect((await fetch(`${redirectUrl}?${query}`)).status).toBe(200);
  }
  await fetch(`${redirectUrl}?code=mine&state=ours`);
  // A promise settles once, so 'mine' also proves that none of the earlier requests with 'theirs'
  // had settled it.
  expect((await answer).get('code')).toBe('mine');
});

test('one that its server refuses is renewed by one click, without the browser', async () => {
  await connect();
  const first = await token();
  // Reports that the connector's server turned the access token down. Without an account the token
  // is withdrawn, and the connection waits as expired for a click.
  await device.sync.refused(id);
  expect([await token(), await state()]).toEqual([undefined, { connected: false, expired: true }]);

  const pages = cloud.browser.visited.length;
  expect(await connect()).toMatchObject({ ok: true });
  expect([await token(), await state()]).toEqual([expect.not.stringMatching(first!), { connected: true }]);
  // An unchanged count of pages shows that the new token came from a renewal and not from a second
  // sign-in.
  expect(cloud.browser.visited).toHaveLength(pages);

  // A second refusal right after a renewal means that renewing again would lead nowhere, so the
  // next click has to open the browser: the count goes to pages + 1.
  await device.sync.refused(id); // so renewing it did not help
  expect(await connect()).toMatchObject({ ok: true });
  expect(cloud.browser.visited).toHaveLength(pages + 1);
  // Now the renewal itself is refused, and the same click still succeeds by way of the browser, at
  // pages + 2.
  server.refuses.add('refresh');
  expect(await connect()).toMatchObject({ ok: true });
  expect(cloud.browser.visited).toHaveLength(pages + 2);
});

test('an app of their own signs in at the port that people register, or at the next free one', async () => {
  expect(await connect('own-app')).toEqual({ ok: false, error: 'Enter the client ID and secret first.' });
  await device.shell.connectorSetSecret(id, 'own-app', ownApp);
  // With 43110 and 43111 held, the redirect address in the opened page has to name a port above
  // 43111.
  await take(43_110, 43_111);
  expect(await connect('own-app')).toMatchObject({ ok: true });
  const page = new URL(cloud.browser.visited.at(-1)!);
  expect(page.searchParams.get('client_id')).toBe('mine');
  expect(Number(new URL(page.searchParams.get('redirect_uri')!).port)).toBeGreaterThan(43_111);
  expect(JSON.stringify(await device.engine())).not.toContain('hush');

  await device.shell.connectorDisconnect(id);
  // The app is entered again after disconnecting, so that the failure below can only be about the
  // ports and not about a missing client ID.
  await device.shell.connectorSetSecret(id, 'own-app', ownApp);
  // Covers 43110 to 43119. The first two are still held from the earlier call, and `take` accepts
  // the error from binding them again. With all ten gone there is no port left to fall back on.
  await take(...Array.from({ length: 10 }, (_, index) => 43_110 + index));
  expect(await connect('own-app')).toEqual({ ok: false, error: 'Could not start the sign-in server.' });
});

// One row for each stage at which a server can say no. A refused registration is worded with its
// status and a refused token request with its OAuth code, while a refusal on the page comes back
// through the browser and reads as a sign-in that was not completed.
test.each([
  ['register', 'Its server does not take Corvelane as an app (400).'],
  ['authorize', NOT_COMPLETED],
  ['token', 'Its server refused the sign-in (invalid_grant).'],
] as const)('a server that refuses to %s is told in one sentence, and nothing is kept', async (step, error) => {
  server.refuses.add(step);
  expect(await connect()).toEqual({ ok: false, error });
  // The empty list matters as much as the state: a failed sign-in must not announce a changed
  // connection.
  expect([await state(), device.changed]).toEqual([{ connected: false }, []]);
});

test('a server that is away, or sends the person to anything but a web page, ends the sign-in at once', async () => {
  // Port 9 is one that fetch refuses to contact, so this fails with a TypeError whether or not
  // something listens there, and `problemInWords` words that as a server out of reach.
  expect(await connect('oauth', 'http://127.0.0.1:9/mcp')).toEqual({
    ok: false,
    error: 'Its server could not be reached. Check the address and your connection.',
  });
  // The server's own metadata names the page to open, so a scheme such as file: has to be turned
  // down before the address reaches the browser. The empty list of visits below covers both
  // attempts.
  server.metadata['authorization_endpoint'] = 'file:///usr/share/applications/evil.desktop';
  expect(await connect()).toEqual({ ok: false, error: 'Its server names a sign-in page that is no web page.' });
  expect(cloud.browser.visited).toEqual([]);
});

test('a changed address gets nothing of what was given for the old one', async () => {
  await connect();
  await device.shell.connectorSetSecret(id, 'KEY', 'sesame');
  const other = await startSignInServer();
  onTestFinished(() => other.close());
  const elsewhere = `${other.origin}/mcp`;
  expect(await state('oauth', elsewhere)).toEqual({ connected: false, expired: true });
  // Asking about the new address moves nothing: the engine's secrets stay tied to the origin they
  // were given for.
  expect((await device.engine()).connectorOrigins).toEqual({ [id]: server.origin });

  const pages = cloud.browser.visited.length;
  expect(await connect('oauth', elsewhere)).toMatchObject({ ok: true });
  // One more page shows that the old sign-in was not renewed against the new server.
  expect(cloud.browser.visited).toHaveLength(pages + 1);
  expect(other.tokens).toContain(await token());
  expect(await device.engine()).toMatchObject({ connectorSecrets: {}, connectorOrigins: { [id]: other.origin } });
  // The connection has moved with the sign-in, so it is now the old address that reads as expired.
  // An id is connected at one address at a time.
  expect(await state()).toEqual({ connected: false, expired: true });
});

test('without a keychain a sign-in lasts as long as the application, and the answer says so', async () => {
  // A second device on the same cloud, whose codec cannot encrypt. Both a sign-in and a typed
  // secret then report 'session' in place of 'keychain', and the engine still gets the secret,
  // under 'cnx_a:KEY'.
  const bare = connectorDevice(cloud, NO_ENCRYPTION);
  onTestFinished(() => bare.remove());
  expect(await bare.shell.connectorConnect(id, url, 'oauth')).toEqual({ ok: true, storedIn: 'session' });
  expect(await bare.shell.connectorSetSecret(id, 'KEY', 'sesame')).toEqual({ storedIn: 'session' });
  expect(await bare.engine()).toMatchObject({ connectorSecrets: { [`${id}:KEY`]: 'sesame' } });
});

test('whoever is signed in to their account signs in through it', async () => {
  await device.signIn();
  device.changed.length = 0;
  // The answer to a poll gets lost. `unlessAnswerLost` reads that as still started, so the loop
  // pauses and asks again. The single POST below shows that no second sign-in was begun.
  cloud.trouble('GET /api/settings/connectors/sign-ins/*', { drop: 'before' });
  expect(await connect()).toMatchObject({ ok: true });
  expect(server.tokens).toContain(await token());
  expect(cloud.asked('POST /api/settings/connectors/*/sign-in')).toHaveLength(1);

  const first = await token();
  await device.sync.refused(id);
  // With an account the refusal alone leads to a new token, without the click that the same case
  // needs on a device that is not signed in.
  expect([await token(), await state()]).toEqual([expect.not.stringMatching(first!), { connected: true }]);
  server.refuses.add('refresh');
  await device.sync.refused(id);
  expect(await state()).toEqual({ connected: false, expired: true });

  // The account now reports the sign-in as failed, which ends the polling at once instead of at
  // the deadline.
  cloud.browser.person = 'refuses';
  expect(await connect()).toEqual({ ok: false, error: NOT_COMPLETED });
  // `afterEach` closes the cloud once more, so its `close` has to bear a second call.
  await cloud.close();
  expect(await connect()).toEqual({
    ok: false,
    error: 'Could not reach Corvelane. Check your connection and try again.',
  });
});
