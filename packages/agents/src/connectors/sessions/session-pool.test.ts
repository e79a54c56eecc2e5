import { mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { Connector } from '@corvelane/protocol';
import { stdioCommandHash } from '@corvelane/protocol/model/connectors/command-hash';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startConnectorServer, type ConnectorServer } from '../../../../../e2e/stand-ins/connector-server.ts';
import { joinedText } from '../tools/tool-result.ts';
import type { ConnectorSecrets } from './secrets.ts';
import { SessionPool, type PoolOptions } from './session-pool.ts';

/**
 * Milliseconds that `vi.waitFor` keeps trying. It goes on as soon as the expectation holds, so a
 * high limit costs time just where a process stays alive.
 */
const PATIENCE = 20_000;

const program = join(import.meta.dirname, '../../../../../e2e/stand-ins/connector-program.ts');
const KEY = 'sesame-open-1';

/** What the shell told, as it stands. */
let told: { secrets: Record<string, string>; token?: string; origin?: string; allowed: string[] };
let pool: SessionPool;
let server: ConnectorServer;

/**
 * Looks into `told` at the moment of asking. A test can therefore change a token or take back an
 * approval while a session is open, without a new pool.
 */
const secrets: ConnectorSecrets = {
  get: (_, name) => told.secrets[name],
  accessToken: () => told.token,
  origin: () => told.origin,
  signedIn: () => false,
  consented: (id, hash) => told.allowed.includes(`${id} ${hash}`),
};

const poolWith = (more: Partial<PoolOptions> = {}): SessionPool => {
  const places = { connectorsDir: '/bundles', builtInServersDir: '/servers', nodeExecPath: process.execPath };
  return new SessionPool({ secrets, places, appVersion: '1', ...more });
};

const connector = (more: Partial<Connector>): Connector => ({
  id: 'cnx_a',
  name: 'Shed',
  transport: 'stdio',
  auth: 'none',
  tools: [],
  notes: '',
  path: 'team:Integrations/Shed.md',
  ...more,
});

/**
 * Builds the hash from the same three values as the pool does when it checks approval. A copy with
 * another id, argument or environment value therefore no longer matches.
 */
function allow({ id, command = '', args, env }: Connector): void {
  told.allowed.push(`${id} ${stdioCommandHash(command, args, env)}`);
}

/** A local program that the person allowed. */
function local(manner: string, more: Partial<Connector> = {}): Connector {
  // `${KEY}` stands in plain quotes, so the placeholder itself reaches the pool and is part of
  // what gets approved, not the secret's value.
  const made = connector({ command: 'node', args: [program, manner], env: { KEY: '${KEY}' }, ...more });
  allow(made);
  return made;
}

const remote = (more: Partial<Connector> = {}): Connector =>
  connector({ transport: 'http', url: `${server.origin}/mcp`, ...more });

const ask = async (made: Connector, name = 'work', args = {}) => joinedText(await pool.callTool(made, name, args));
const said = async (made: Connector) => JSON.parse(await ask(made)) as { pid: number; child: number; args: string[] };
/**
 * Settles either way, so a call that wrongly succeeds shows up as a differing sentence.
 */
const messageOf = (failing: Promise<unknown>): Promise<string> =>
  failing.then(
    () => 'it did not fail',
    (error: Error) => error.message,
  );

/** One that ended may still stand in the system's list, until somebody asks for its result. */
const isAlive = (pid: number): boolean => {
  try {
    // The state letter follows the program's name in brackets: `12 (node) Z 1` is a process that
    // ended but was not yet collected, and counts as dead.
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    // There is no such entry any more, so the process is gone.
    return false;
  }
};

beforeEach(async () => {
  told = { secrets: { KEY }, allowed: [] };
  pool = poolWith();
  server = await startConnectorServer();
});
afterEach(async () => {
  await pool.closeAll();
  await server.close();
});

test('a local program gets its secrets in its environment alone, and they never come back', async () => {
  const made = local('good', { args: [program, 'good', '${KEY}', '${__cvl_servers__}/x', '${__dirname}'] });
  expect(await said(made)).toMatchObject({ args: ['good', '${KEY}', '/servers/x', '/bundles/cnx_a'], key: '${KEY}' });
  const bundle = { name: 'b', version: '1', sha256: '0' };
  const args = [program, 'good', 'k=${KEY}', '${OTHER}', '${HOME}${/}notes'];
  // It has the same id as `made` but other arguments. Acquiring it thus closes the session of
  // `made`, and the listing at the end opens another.
  const bundled = local('good', { args, bundle, secrets: ['KEY'] });
  const session = await pool.acquire(bundled);
  const answer = await session.callTool('work', {});
  // Looks at the whole answer and not just its joined text, so that a secret in any other field
  // would be found too.
  expect(JSON.stringify(answer)).not.toContain(KEY);
  expect(joinedText(answer)).toContain(`"k=\${KEY}","\${OTHER}","${join(homedir(), 'notes')}"`);
  expect(await pool.listAll(made)).toMatchObject({
    defs: [{ name: 'look' }, { name: 'work' }, { name: 'dotted.name' }],
    serverInfo: { name: 'stand-in', version: '1' },
  });
});

test('a bundle brings its own program', async () => {
  const connectorsDir = mkdtempSync(join(tmpdir(), 'bundles-'));
  onTestFinished(() => rmSync(connectorsDir, { recursive: true }));
  // The connector's own folder becomes a link to the folder of the running Node, so
  // `${__dirname}/node` is a program that really starts. The pool's `nodeExecPath` is `/none`, so
  // success shows that it was not used.
  symlinkSync(dirname(process.execPath), join(connectorsDir, 'cnx_a'));
  const command = `\${__dirname}/${basename(process.execPath)}`;
  const made = local('good', { command, bundle: { name: 'b', version: '1', sha256: '0' } });
  const own = poolWith({ places: { connectorsDir, builtInServersDir: '', nodeExecPath: '/none' } });
  onTestFinished(() => own.closeAll());
  expect(joinedText(await own.callTool(made, 'work'))).toContain('"args":["good"]');
});

test('one program serves all, is started anew after it died, and ends with everything that it started', async () => {
  const made = local('breeds');
  // Both calls pass the approval check first. After it, `acquire` looks up and stores the entry
  // without waiting in between, so the second call finds the session that the first is still
  // opening.
  const [first, second] = await Promise.all([said(made), said(made)]);
  expect(second.pid).toBe(first.pid);
  // This signal cannot be caught, so the program has no chance to end its child itself.
  process.kill(first.pid, 'SIGKILL');
  await vi.waitFor(
    () => expect([first.pid, first.child, second.child].map(isAlive)).toEqual([false, false, false]),
    PATIENCE,
  );
  const next = await said(made);
  expect(next.pid).not.toBe(first.pid);
  await pool.closeAll();
  await vi.waitFor(() => expect([next.pid, next.child].map(isAlive)).toEqual([false, false]), PATIENCE);
  await expect(pool.acquire(made)).rejects.toThrow('the workspace is closing');
});

test('what was not allowed, was changed, or is allowed no more does not run', async () => {
  const refusal = 'You did not approve running Shed on this computer, so it cannot connect.';
  const made = local('good');
  // Each copy differs from the approved connector in one thing: an argument, an environment value,
  // or the id.
  const others = [
    { ...made, args: [...made.args!, 'more'] },
    { ...made, env: { KEY: 'mine' } },
    { ...made, id: 'cnx_b' },
  ];
  for (const other of others) {
    // oxlint-disable-next-line no-await-in-loop -- one after the other, as in the pool
    await expect(pool.acquire(other)).rejects.toMatchObject({ message: refusal, code: 'not-consented' });
  }
  const { pid } = await said(made);
  // Approval is checked at every `acquire`, even with a session open. The failed check also
  // invalidates that session, which is what ends the program.
  told.allowed = [];
  await expect(ask(made)).rejects.toThrow(refusal);
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false), PATIENCE);
});

// Sentences that begin with the connector's name come from opening the session, which adds that
// beginning. The others come from a session that had already opened.
test.each([
  ['silent', 'Shed could not be reached: it did not answer within 1 seconds'],
  ['missing', 'Shed could not be reached: “no-such-program” is not on this computer'],
  ['endless', 'its list of tools has no end'],
  ['dies', 'its program ended: cannot go on with ${KEY}'],
  ['floods', 'it sent more than 10 MB at once'],
])('a program that is %s costs one sentence', async (manner, sentence) => {
  await pool.closeAll();
  // One second keeps the silent case quick and gives the “1 seconds” in its sentence. The others
  // get longer, so that a slow start is not taken for silence.
  pool = poolWith({ patienceMs: manner === 'silent' ? 1_000 : 20_000 });
  const made = local(manner, manner === 'missing' ? { command: 'no-such-program' } : {});
  expect(await messageOf(manner === 'endless' ? pool.listAll(made) : ask(made))).toBe(sentence);
});

test('a list whose pages go round in circles ends', async () => {
  // Paging stops at a cursor that was seen before, and a tool name that comes up again is dropped.
  expect((await pool.listAll(local('circles'))).defs.map(({ name }) => name)).toEqual(['look', 'work']);
});

test('keys and sign-in go to the server that they were given for, and to no other', async () => {
  const elsewhere = await startConnectorServer();
  // The sign-in must replace the configured `authorization` in spite of its lower case, and a
  // header whose secret has no value must not be sent at all.
  const headers = { authorization: 'old', 'X-Key': '${KEY}', 'X-Lacking': '${LACKING}' };
  const made = remote({ auth: 'oauth', headers });
  told = { ...told, token: 'token-1', origin: server.origin };
  expect(await ask(made)).toBe('work for Bearer <sign-in>');
  expect(server.asked.at(-1)!.headers).toMatchObject({ authorization: 'Bearer token-1', 'x-key': KEY });
  expect(server.asked.at(-1)!.headers).not.toHaveProperty('x-lacking');

  const moved = { ...made, url: `${elsewhere.origin}/mcp` };
  await expect(ask(moved)).rejects.toMatchObject({ message: 'Reconnect Shed in Integrations', unauthorized: true });
  delete told.origin;
  await expect(ask({ ...made, auth: 'api-key' })).rejects.toThrow('Reconnect Shed in Integrations');
  told.origin = server.origin;
  // Now the address is the right one, but the server points elsewhere. Following it would carry
  // the credentials along.
  server.redirect = `${elsewhere.origin}/mcp`;
  await expect(ask(made)).rejects.toThrow('could not be reached');
  // This has to come before the last call, which does reach that server.
  expect(elsewhere.asked).toEqual([]);
  // Where nothing is secret there is nothing to keep.
  expect(await ask({ ...moved, auth: 'none', headers: {} })).toBe('work for anybody');
  await elsewhere.close();
});

test('an address that is a secret is in no message', async () => {
  // The whole address is the secret here, so an error that quotes any of it would give it away.
  told.secrets = { MCP_URL: `${server.origin}/s/SECRET123456/mcp` };
  told.origin = '${MCP_URL}';
  server.accepts = [];
  const made = remote({ url: '${MCP_URL}', auth: 'api-key', secrets: ['MCP_URL'] });
  expect(await messageOf(ask(made))).toBe('Shed could not be reached: its server refused the sign-in or key');
  server.accepts = null;
  server.redirect = `${server.origin}/s/SECRET123456/else`;
  const message = await messageOf(ask(made));
  expect(message).toContain('could not be reached');
  expect(message).not.toContain('SECRET');
});

test.each(['http', 'sse'] as const)('a refused sign-in over %s is renewed once, or told', async (transport) => {
  // Brings no better token. The credentials are then the same as before, so the pool throws the
  // refusal instead of trying again.
  const onRefused = vi.fn(async () => undefined);
  await pool.closeAll();
  pool = poolWith({ onRefused });
  const made = remote({ transport, auth: 'oauth' });
  told = { ...told, token: 'old', origin: server.origin };
  server.accepts = ['Bearer new'];
  const refused = { status: 'rejected', reason: { unauthorized: true, code: 'refused' } };
  // Both calls are refused together and share one renewal, hence a single call of `onRefused`.
  expect(await Promise.allSettled([pool.listAll(made), ask(made)])).toMatchObject([refused, refused]);
  expect(onRefused).toHaveBeenCalledOnce();
  if (transport === 'sse') return;
  // Now the token differs after the renewal, so the pool opens a new session and makes the call
  // once more.
  onRefused.mockImplementation(async () => void (told.token = 'new'));
  expect((await pool.listAll(made)).defs).toHaveLength(2);
});

test('a server that forgot the session is asked again in a new one, and one that talks nonsense is not', async () => {
  const made = remote();
  expect(await ask(made)).toBe('work for anybody');
  // The next call fails in the old session. That closes it and removes its entry before the pool
  // acquires again, so the second try gets a new one.
  server.forget();
  expect(await ask(made)).toBe('work for anybody');
  // The first is no JSON; the second is JSON but no message of the protocol. Both must give the
  // same sentence.
  for (const says of ['Busy, busy', '{"busy":true}']) {
    server.manner = { says };
    await expect(ask(made)).rejects.toThrow('its answer makes no sense');
  }
  server.manner = 'good';
  expect(await ask(made)).toBe('work for anybody');
});

test('a session ends when nobody used it for a while', async () => {
  let now = 0;
  await pool.closeAll();
  // Idle time is raised to at least the call timeout, so 10,000 becomes the default 60,000.
  pool = poolWith({ now: () => now, idleMs: 10_000 });
  const made = local('good');
  const { pid } = await said(made);
  now = 59_999;
  expect((await said(made)).pid).toBe(pid);
  // The call at 59,999 counted as use. Now 119,999 − 59,999 = 60,000, which is no longer below the
  // limit, so `acquire` itself replaces the session; the sweep runs on the real clock.
  now += 60_000;
  expect((await said(made)).pid).not.toBe(pid);
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false), PATIENCE);
});

test('a plugin is asked each time whether its connector may run', async () => {
  let stopped: 'disabled' | 'stopped-files-changed' | null = null;
  let launch: { command: string; cwd: string } | null = { command: process.execPath, cwd: import.meta.dirname };
  const log: string[] = [];
  await pool.closeAll();
  pool = poolWith({
    plugins: {
      stopped: () => stopped,
      launch: () => launch,
      launched: () => void log.push('launched'),
      launchFailed: () => void log.push('failed'),
    },
  });
  const source = { kind: 'plugin' as const, pluginId: 'tools', pluginName: 'Tools', connectorId: 'a' };
  const made = local('good', { source });
  const { pid } = await said(made);
  stopped = 'disabled';
  await expect(ask(made)).rejects.toThrow('Shed is off: the “Tools” plugin is not enabled on this computer');
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false), PATIENCE);
  stopped = 'stopped-files-changed';
  await expect(ask(made)).rejects.toThrow('Shed is off: the “Tools” plugin stopped when its files changed');
  // `stopped` still has its value, so the sentence expected here shows that a missing launch is
  // told first.
  launch = null;
  await expect(ask(made)).rejects.toThrow('asks to run a program that is not inside its own package');
  // The refused calls failed before a session was opened, and launches are reported just from
  // there, so they leave no “failed” behind.
  expect(log).toEqual(['launched']);
});
