/*
 * Runs the connector handlers against a real engine in a temporary folder, a local connector
 * server and a real session pool; what is faked are the shell, the plugins and the checks for
 * installed runtimes. Each test gets a fresh set from beforeEach and drives it through ask, then
 * looks at pages, answers, and what was announced to windows, shell and catalog. The module-level
 * variables carry that set from the hooks to the tests, so the tests must run one after another.
 */
import { existsSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { runtimeMissingPredicate } from '@corvelane/agents/connectors/runtime-missing';
import { noPlugins } from '@corvelane/agents/connectors/sessions/plugin-gate';
import { SessionPool } from '@corvelane/agents/connectors/sessions/session-pool';
import { cacheStore } from '@corvelane/agents/connectors/tools/tool-cache';
import { localClient } from '@corvelane/agents/orchestrator/engine-client';
import { Engine } from '@corvelane/core/engine/engine';
import { engineHandlers } from '@corvelane/core/handlers/engine-handlers';
import type { ConnectorListRow, EngineClient } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startConnectorServer, type ConnectorServer } from '../../../../e2e/stand-ins/connector-server.ts';
import { Secrets } from '../../shell/secrets.ts';
import { noSecrets } from '../../test/running-engine.ts';
import type { ConnectorServices } from './connector-services.ts';
import { createConnectorHandlers } from './handlers.ts';
import { shellSecrets, tellRefused } from './shell-secrets.ts';

const program = join(import.meta.dirname, '../../../../e2e/stand-ins/connector-program.ts');
const ada = { kind: 'user' as const, id: 'ada' };

let engine: Engine;
let client: EngineClient;
let pool: SessionPool;
let server: ConnectorServer;
let secrets: Secrets;
let ask: ReturnType<typeof createConnectorHandlers>;
let fromPlugin: ConnectorListRow[];
let changes: (string | undefined)[];
const fromCatalog = vi.fn();
const toShell = vi.fn();

beforeEach(async () => {
  const root = mkdtempSync(join(tmpdir(), 'connectors-'));
  engine = await Engine.open(join(root, 'work'), { userActor: ada, personalRoot: join(root, 'own') });
  client = localClient({ handlers: engineHandlers(engine), memories: engine.memories }, () => ada);
  secrets = new Secrets();
  server = await startConnectorServer();
  fromPlugin = [];
  changes = [];
  vi.clearAllMocks();
  const view = shellSecrets(secrets);
  pool = new SessionPool({
    secrets: view,
    places: { connectorsDir: '', builtInServersDir: '', nodeExecPath: process.execPath },
    appVersion: '1',
    onRefused: tellRefused(secrets, toShell, 50),
  });
  const services: ConnectorServices = {
    client,
    pool,
    cache: cacheStore(engine.root),
    // Reads fromPlugin at each call, so a test can add a plugin's connector later by assigning it.
    // Such rows are listed but not trusted.
    plugins: () => ({ ...noPlugins, listed: async () => fromPlugin, trusted: async () => [] }),
    runtimeMissing: runtimeMissingPredicate({ finds: () => false, hasBundle: () => false }),
    changed: (id) => void changes.push(id),
    connectedFromCatalog: fromCatalog,
  };
  ask = createConnectorHandlers(services);
});
afterEach(async () => {
  await pool.closeAll();
  // Must bear being called twice, since one test closes the server itself.
  await server.close();
  await engine.shutdown();
  // The parent holds both work and own, the team's and the personal root.
  await rm(dirname(engine.root), { recursive: true, force: true });
});

const write = (path: string, markdown: string) => client['page.write']({ path, markdown, actor: ada });
const read = async (path: string) => (await client['page.read']({ path })).markdown;
const create = async (sources: Parameters<(typeof ask)['connector.create']>[0]) => {
  const { ids, ...more } = await ask['connector.create'](sources);
  return { id: ids[0]!, ids, ...more };
};

test('connectors are made from the catalog, an address, a bundle and a pasted text', async () => {
  const notion = {
    id: 'notion',
    name: 'Notion',
    transport: 'http' as const,
    url: server.origin,
    auth: 'oauth' as const,
  };
  const first = await create({ catalog: notion });
  // Differs from the first in case and scope, and still has to get another file name, notion 2.
  await create({ catalog: { ...notion, name: 'notion' }, scope: 'personal' });
  expect(fromCatalog).toHaveBeenCalledWith({ catalogId: 'notion', connectorId: first.id });
  // KEY fills a whole value and becomes a secret; YOU is part of a longer text and does not.
  const headers = { 'X-Key': '${KEY}', Accept: 'for ${YOU}' };
  await create({ custom: { name: 'Own', url: 'https://x.example', headers } });
  const meta = { name: 'b', version: '1.0.0', sha256: 'ab' };
  await create({ bundle: { id: 'cnx_bundle', name: 'Bundle', command: 'node', args: ['${__dirname}/x.js'], meta } });
  const pasted = await create({
    pastedConfig: JSON.stringify({
      mcpServers: {
        Files: { command: 'npx', args: ['-y', 'files'], env: { TOKEN: 'abc', HOME_DIR: '${HOME_DIR}' } },
        Off: { command: 'x', enabled: false },
        Broken: { args: [] },
      },
    }),
  });
  // Off is skipped without a word, while Broken, with neither command nor address, is named as
  // failed.
  expect(pasted).toMatchObject({
    ids: [pasted.id],
    extractedSecrets: { [`${pasted.id}:TOKEN`]: 'abc' },
    failed: ['Broken'],
  });
  // TOKEN had a value, so the page has its placeholder and lists it as a secret; HOME_DIR was a
  // placeholder already and stays out of that list.
  expect(await read('team:Integrations/Files.md')).toBe(
    `---\nid: ${pasted.id}\ntransport: stdio\nauth: api-key\nsecrets:\n  - TOKEN\ncommand: npx\n` +
      'args:\n  - -y\n  - files\nenv:\n  TOKEN: ${TOKEN}\n  HOME_DIR: ${HOME_DIR}\n---\n\n',
  );
  // Five calls, five announcements without an id; the paste counts once, however many servers it
  // holds.
  expect(changes).toEqual([undefined, undefined, undefined, undefined, undefined]);
  const { connectors } = await ask['connector.list']();
  // Nothing is found on this computer, so the bundle and the npx program state a need, and the
  // http ones have none.
  expect(connectors.map(({ path, problem, needs }) => [path, problem, needs])).toEqual([
    ['team:Integrations/Bundle.md', null, 'Bundle not installed on this computer'],
    ['team:Integrations/Files.md', null, 'Needs Node.js on this computer'],
    ['team:Integrations/Notion.md', null, undefined],
    ['team:Integrations/Own.md', null, undefined],
    ['user:Integrations/notion 2.md', null, undefined],
  ]);
  expect(connectors[3]!.connector).toMatchObject({ auth: 'api-key', secrets: ['KEY'], headers });

  await expect(create({})).rejects.toThrow('connector.create needs a catalog entry');
  // Neither entry has a command or an address, and with no page made at all the whole call fails.
  await expect(create({ pastedConfig: '{"servers":{"A":{},"B":1}}' })).rejects.toThrow(
    'None of the pasted connectors could be created (A, B).',
  );
});

// Two edits by the person are staged: one before the refresh and one in the middle of it. Both
// blocks have to survive the merge.
test('a test lists the tools, and keeps what the person settled meanwhile', async () => {
  const { id } = await create({ custom: { name: 'Shed', url: `${server.origin}/mcp` } });
  const path = 'team:Integrations/Shed.md';
  expect(await ask['connector.test']({ id })).toEqual({ ok: true, toolCount: 2, readOnlyCount: 0 });
  const tools = [{ name: 'work', permission: 'block' as const }];
  await ask['connector.update']({ id, patch: { tools, notes: 'Mind the paint.' } });

  const listing = vi.spyOn(pool, 'listAll');
  // Taken from the prototype, since the spy now sits on the instance and calling pool.listAll
  // would lead back into it.
  const listAll = SessionPool.prototype.listAll.bind(pool);
  listing.mockImplementation(async (connector) => {
    // Lands after the handler loaded the connector and before the server is asked, so the
    // handler's copy of the tools is out of date by then.
    await ask['connector.update']({ id, patch: { tools: [{ name: 'look', permission: 'block' }, ...tools] } });
    return listAll(connector);
  });
  const { cache } = await ask['connector.refreshTools']({ id });
  const { connector, cache: kept, toolTokens } = await ask['connector.get']({ id });
  expect(connector).toMatchObject({
    notes: 'Mind the paint.',
    tools: [
      { name: 'look', permission: 'block' },
      { name: 'work', permission: 'block' },
    ],
  });
  expect(kept).toEqual(cache);
  expect(toolTokens).toEqual({ look: 35, work: 35 });
  await expect(ask['connector.update']({ id, patch: { command: 'x', url: 7 as never } })).rejects.toThrow();
  expect(await read(path)).toContain('Mind the paint.');
});

test('a refusal is told to the shell, and what it needs to the person', async () => {
  // The token “old” below is not among these, which is what brings about the refusal.
  server.accepts = ['Bearer new'];
  const { id } = await create({
    catalog: { id: 'x', name: 'Shed', transport: 'http', url: `${server.origin}/mcp`, auth: 'oauth' },
  });
  const tell = (token: string): void =>
    secrets.replace({ ...noSecrets, connectorTokens: { [id]: token }, connectorOrigins: { [id]: server.origin } });
  tell('old');
  expect(await ask['connector.test']({ id })).toEqual({
    ok: false,
    unauthorized: true,
    error: 'Shed needs a sign-in.',
  });
  expect(toShell).toHaveBeenCalledWith({ type: 'connector.expired', id });
  // The shell now answers the refusal with a new token while the handler is still at work, so a
  // single call succeeds.
  toShell.mockImplementation(() => tell('new'));
  expect(await ask['connector.test']({ id })).toMatchObject({ ok: true });
  await ask['connector.update']({ id, patch: { secrets: ['KEY'], headers: { Authorization: '${KEY}' } } });
  expect(await ask['connector.test']({ id })).toMatchObject({ ok: false, error: 'Shed needs a new key.' });
  await server.close();
  await pool.invalidate(id);
  await ask['connector.update']({ id, patch: { secrets: [], headers: {} } });
  // The colon sets this apart from the general “could not be reached on this computer.”, so the
  // text must come from a ConnectorSessionError.
  expect(await ask['connector.test']({ id })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Shed could not be reached: /),
  });
});

test('a program does not run before the person allowed it, not even to be tested', async () => {
  const { id } = await create({ pastedConfig: `{"servers":{"Shed":{"command":"node","args":["${program}","good"]}}}` });
  expect(await ask['connector.test']({ id })).toEqual({
    ok: false,
    error: 'You did not approve running Shed on this computer, so it cannot connect.',
  });
  // Nothing here grants approval, so testing gives an answer with ok false; signing in rejects for
  // another reason, as the connector names no sign-in tools.
  await expect(ask['connector.signIn']({ id, step: 'start' })).rejects.toThrow('Shed does not sign in through its own');
});

test('a connector that goes is taken from its agents; that of a plugin stays', async () => {
  const { id } = await create({ custom: { name: 'Shed', url: `${server.origin}/mcp` } });
  // Testing writes the tool cache, whose file is looked for below.
  await ask['connector.test']({ id });
  const agent = (name: string, more: string) =>
    write(
      `team:Agents/${name}.md`,
      `---\nid: agt_${name.toLowerCase()}\nconnectors:\n  ${id}: read\n${more}---\n\nWork.\n`,
    );
  // Mara keeps a second connector, Ben loses the last one, and Ada has none and must not be named.
  await agent('Mara', '  cnx_b: change\n');
  await agent('Ben', '');
  await write('team:Agents/Ada.md', '---\nid: agt_ada\n---\n\nWork.\n');
  const file = join(engine.root, `.corvelane/connectors/${id}.json`);
  expect(existsSync(file)).toBe(true);
  // The page stays this time, so the removal below can find the connector again.
  const { removedFromAgents } = await ask['connector.remove']({ id, deletePage: false });
  expect(removedFromAgents.toSorted()).toEqual(['Ben', 'Mara']);
  expect(await read('team:Agents/Mara.md')).toContain('connectors:\n  cnx_b: change\n');
  // The field goes altogether once it would be empty.
  expect(await read('team:Agents/Ben.md')).toBe('---\nid: agt_ben\n---\n\nWork.\n');
  expect(existsSync(file)).toBe(false);
  await ask['connector.remove']({ id, deletePage: true });
  await expect(ask['connector.get']({ id })).rejects.toThrow(`connector not found: ${id}`);

  const source = { kind: 'plugin' as const, pluginId: 'tools', pluginName: 'Tools', connectorId: 'a' };
  const connector = { id: 'cnx_p', name: 'P', transport: 'http' as const, auth: 'none' as const, tools: [], notes: '' };
  // Being listed is enough for removal to be refused with a reason; testing it fails below, since
  // it is not among the trusted.
  fromPlugin = [{ connector: { ...connector, path: 'plugin:tools/a', source }, path: '', name: 'P', problem: null }];
  await expect(ask['connector.remove']({ id: 'cnx_p', deletePage: true })).rejects.toThrow(
    "permission denied: “P” is shipped by the plugin “Tools”. remove it on the plugin's page instead.",
  );
  await expect(ask['connector.test']({ id: 'cnx_p' })).rejects.toThrow('connector not found');
});
