import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startCloud, type StandInCloud } from '../../../e2e/stand-ins/cloud/cloud.ts';
import { startSignInServer, type SignInServer } from '../../../e2e/stand-ins/sign-in-server.ts';
import { connectorDevice } from './test/connector-device.ts';

/**
 * The first connector signs in with OAuth, the second takes an API key.
 */
const [id, key] = ['cnx_a', 'cnx_b'];
const LIST = 'GET /api/settings/connectors';

let cloud: StandInCloud;
let server: SignInServer;
let here: ReturnType<typeof connectorDevice>;
let there: ReturnType<typeof connectorDevice>;
let url: string;

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The servers come first, because the devices and the connectors' address are made from them.
  [cloud, server] = await Promise.all([startCloud(), startSignInServer()]);
  url = `${server.origin}/mcp`;
  here = connectorDevice(cloud);
  there = connectorDevice(cloud);
  await there.signIn();
});
afterEach(async () => {
  vi.restoreAllMocks();
  here.remove();
  there.remove();
  await Promise.all([cloud.close(), server.close()]);
});

/**
 * Another address can be passed in, to act as if the same connectors had been pointed elsewhere.
 */
const summaries = (at = url) => [
  { id, name: 'Shed', auth: 'oauth' as const, url: at },
  { id: key, name: 'Till', auth: 'api-key' as const, secrets: ['KEY'], url: at },
];

test('sign-ins made without the account move into it, serve other devices, and go with it', async () => {
  await here.shell.connectorConnectionState(summaries());
  expect(await here.shell.connectorConnect(id, url, 'oauth')).toMatchObject({ ok: true });
  await here.shell.connectorSetSecret(key, 'KEY', 'sesame');
  // What the engine gets before the move; the other device is measured against it below.
  const before = await here.engine();
  const movable = [
    { id, name: 'Shed', url, auth: 'oauth' as const },
    { id: key, name: 'Till', auth: 'api-key' as const },
    { id: 'cnx_none', name: 'None', auth: 'api-key' as const },
  ];
  // Signed out, this must not even ask the account for its list.
  await here.shell.connectorMoveToAccount(movable);
  expect(cloud.asked(LIST)).toEqual([]);
  await here.signIn();
  await here.shell.connectorMoveToAccount(movable);
  // Repeated on purpose: two uploads in all show that the second move sends nothing again, and
  // that `cnx_none`, for which nothing was stored, is not sent either.
  await here.shell.connectorMoveToAccount(movable);
  expect(cloud.asked('PUT /api/settings/connectors/*')).toHaveLength(2);

  // Two pulls at once must still report each connector as changed only once.
  await Promise.all([there.sync.pull(), there.sync.pull()]);
  expect(there.changed).toEqual([id, key]);
  expect(await there.engine()).toMatchObject({ ...before, connectorOrigins: {} });
  expect(await there.shell.connectorConnectionState(summaries())).toEqual({
    [id]: { connected: true },
    [key]: { connected: true, secretsSet: ['KEY'] },
  });
  // Having been asked about the connectors with their addresses, this device now ties them to the
  // same origins as the first one did.
  expect((await there.engine()).connectorOrigins).toEqual(before.connectorOrigins);
  // From now on another address gets nothing.
  const elsewhere = await there.shell.connectorConnectionState(summaries('https://elsewhere.example/mcp'));
  expect(elsewhere[key]).toEqual({ connected: false, expired: true, secretsSet: [] });

  // Typed on this device for a connector that was not among those moved. Its entry has to outlast
  // the sign-out and the forgetting below.
  await there.shell.connectorSetSecret('cnx_c', 'own-app', 'typed here');
  await there.account.signOut();
  await there.sync.forget();
  expect(await there.engine()).toMatchObject({ connectorSecrets: {}, connectorTokens: {}, connectorOrigins: {} });
  expect(there.kept.entries.of('cnx_c').size).toBe(1);
});

test('what another device removes, changes or loses is the same here after the next pull', async () => {
  await there.shell.connectorSetSecret(key, 'KEY', 'sesame', url);
  await there.shell.connectorSetSecret(key, 'MORE', 'words');
  await here.signIn();
  await here.sync.pull();
  expect((await here.engine()).connectorSecrets).toEqual({ [`${key}:KEY`]: 'sesame', [`${key}:MORE`]: 'words' });
  // Counts the requests that fetch a connector's entries. A pull that finds nothing new must not
  // add to them.
  const opened = (): number => cloud.asked('GET /api/settings/connectors/*/entries').length;
  const before = opened();
  await here.sync.pull();
  expect(opened()).toBe(before);

  expect(await there.shell.connectorDisconnect(key)).toEqual({});
  await here.sync.pull();
  // Disconnecting on one device takes both of the key's entries from the other.
  expect((await here.engine()).connectorSecrets).toEqual({});
  expect(await here.shell.connectorDisconnect(key)).toEqual({}); // gone there already
});

test('a key that the account does not take is not kept here either, and one that it keeps is not forgotten here', async () => {
  const unreachable = { error: 'Could not reach Corvelane. Check your connection and try again.' };
  await there.shell.connectorSetSecret(key, 'KEY', 'sesame');
  // The cloud still answers but no longer knows the session. That has to be tried before the cloud
  // is closed, after which there is only the sentence about the connection.
  cloud.state.sessions.clear();
  expect(await there.shell.connectorSetSecret(key, 'KEY', 'other')).toEqual({ error: 'Sign in to Corvelane again.' });
  await cloud.close();
  expect(await there.shell.connectorSetSecret(key, 'KEY', 'other')).toEqual(unreachable);
  expect(await there.shell.connectorDisconnect(key)).toEqual(unreachable);
  // Two failed writes and a failed disconnect have left the first value in place.
  expect((await there.engine()).connectorSecrets).toEqual({ [`${key}:KEY`]: 'sesame' });
  // With the cloud gone, a pull warns and does not reject.
  await there.sync.pull();
  expect(console.warn).toHaveBeenCalledWith(expect.stringContaining('could not be pulled'), expect.anything());
});
