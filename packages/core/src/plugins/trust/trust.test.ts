import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import { grantedCapabilitiesOf, type PluginPermissions } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PluginPackage } from '../packages/plugin-store.ts';
import { reachAllowed } from './allowlist.ts';
import { Broker, type DecisionRequest } from './broker.ts';
import { DecisionLog, type DecisionRecord } from './decision-log.ts';
import { PluginGrants } from './plugin-grants.ts';

const ada = { kind: 'user', id: 'ada' } as const;
const [OLD, NEW] = ['a'.repeat(64), 'b'.repeat(64)];

const entry = (permissions: PluginPermissions = {}, more: Partial<PluginGrantEntry> = {}): PluginGrantEntry => ({
  grant: {
    pluginId: 'p',
    fingerprint: OLD,
    userId: 'ada',
    workspaceId: 'home',
    environment: 'device:here',
    capabilities: grantedCapabilitiesOf(permissions),
    formatVersion: 1,
  },
  approvedPermissions: permissions,
  ...more,
});

const found = (
  permissions: PluginPermissions,
  { editor, ...more }: Partial<PluginPackage> & { editor?: string } = {},
): PluginPackage => {
  const manifest = { permissions, ...(editor && { extension: { editor } }) } as PluginManifest;
  return { name: 'p', manifest, fingerprint: NEW, ...more };
};

const granted = (given: PluginGrantEntry, workspaceId = 'home'): PluginGrants => {
  const grants = new PluginGrants(workspaceId);
  grants.replace({ grants: [given], disabled: [], seq: 1 });
  return grants;
};

const domains = (...names: string[]): PluginPermissions => ({ network: { domains: names } });

test.each<[what: string, approved: PluginGrantEntry, now: PluginPackage, added: string[] | 'follows']>([
  ['nothing new', entry({ read: 'workspace' }), found({ read: 'current-page' }), 'follows'],
  [
    'a wider scope',
    entry({ read: 'current-page' }),
    found({ read: 'workspace', edit: 'current-page' }),
    ['Can read pages in this workspace', 'Can create and edit pages in the current page'],
  ],
  ['another host', entry(domains('A.org')), found(domains('a.org', 'b.org')), ['Can connect to b.org']],
  [
    'a local address',
    entry(domains('a.org')),
    found({ network: { domains: ['a.org'], localAddresses: ['localhost'] } }),
    ['Can connect to localhost on your computer or local network'],
  ],
  ['something optional', entry(), found({ optional: { ai: true } }), 'follows'],
  [
    'an editor script',
    entry(),
    found({}, { editor: 'e.js' }),
    ['Can change text as you type, in the page you’re editing'],
  ],
  ['the editor script again', entry({}, { editsWhileTyping: true }), found({}, { editor: 'e.js' }), 'follows'],
  [
    'a program',
    entry(),
    found({}, { runsProgram: true }),
    ['Runs a connector as a program on your computer, which these limits do not cover'],
  ],
])('a changed package with %s', (_, approved, now, added) => {
  const expected = added === 'follows' ? { code: 'stopped-files-changed' } : { code: 'update-needs-approval', added };
  expect(granted(approved).status(now)).toMatchObject(expected);
  // In a stranger's folder it only has the same name.
  expect(granted(approved, 'elsewhere').status(now)).toMatchObject({ code: 'not-enabled-here' });
  expect(granted(approved, 'elsewhere').status({ ...now, fingerprint: OLD })).toMatchObject({ code: 'enabled' });
});

test('a later word of the shell counts, whatever arrives after it', () => {
  const grants = new PluginGrants('home');
  const tell = (seq: number, entries: PluginGrantEntry[], disabled: string[] = []) => [
    ...grants.replace({ grants: entries, disabled, seq }),
  ];
  const status = () => grants.status(found({}, { fingerprint: OLD })).code;
  expect(tell(0, [entry()])).toEqual([]);
  expect(status()).toBe('not-enabled-here');
  expect(tell(2, [entry()])).toEqual([['p', 'approved']]);
  expect(tell(1, [])).toEqual([]);
  expect(status()).toBe('enabled');
  grants.stopForSession('p');
  expect(status()).toBe('disabled-session-errors');
  expect(tell(3, [entry()], ['p'])).toEqual([['p', 'disabled']]);
  expect([status(), grants.grant('p')]).toEqual(['disabled', undefined]);
  expect(tell(4, [entry()])).toEqual([['p', 'enabled']]);
  grants.giveNewStart('p');
  expect(status()).toBe('enabled');
  expect(tell(5, [])).toEqual([['p', 'revoked']]);
  const broken = { name: 'p', error: 'no' };
  expect(grants.status(broken)).toEqual({
    code: 'broken-manifest',
    sentence: "The plugin's details could not be read: no",
  });
});

test.each([
  ['https://a.org/x', 'public'],
  ['https://a.org./x', 'public'],
  ['http://a.org/x', null],
  ['https://a.org:8443/', null],
  ['https://b.org:8443/', 'public'],
  ['https://b.org/', null],
  ['https://c.org/', null],
  ['https://x.y.C.org/', 'public'],
  ['https://evil-c.org/', null],
  ['https://.c.org/', null],
  ['http://192.168.1.5:99/', 'local'],
  ['http://192.168.1.6:8080/', 'local'],
  ['http://192.168.1.6/', null],
  ['https://localhost/', null],
  ['not an address', null],
])('a request to %s reaches %s', (url, reach) => {
  const network = {
    domains: ['A.org', 'b.org:8443', '*.c.org'],
    localAddresses: ['192.168.1.5', '192.168.1.6:8080'],
  };
  expect(reachAllowed(network, url)).toBe(reach);
  expect(reachAllowed({ domains: ['*'] }, 'https://127.0.0.1/')).toBeNull();
});

test('every decision is measured by the grant of the moment, and noted', () => {
  const records: DecisionRecord[] = [];
  const grants = granted(entry({ read: 'workspace', edit: 'current-page', storage: true, optional: { ai: true } }));
  const broker = new Broker({
    grant: (id) => grants.grant(id),
    optional: (id) => grants.entry(id)?.approvedPermissions?.optional,
    driver: ada,
    record: (record) => records.push(record),
  });
  const decide = (request: Omit<DecisionRequest, 'pluginId'>) => broker.decide({ pluginId: 'p', ...request });
  const page = { resource: 'Notes/É.md', currentPage: 'notes/e\u0301.md' };
  expect(decide({ capability: 'read', resource: 'a.md' })).toBe('allow');
  for (const resource of ['team:Agents/a.md', '.corvelane/plugins/p/manifest.json', '../a.md', '']) {
    expect(decide({ capability: 'read', resource })).toBe('deny');
  }
  expect(decide({ capability: 'read' })).toBe('deny');
  expect(decide({ capability: 'edit', ...page })).toBe('allow');
  expect(decide({ capability: 'edit', ...page, moveTo: 'b.md' })).toBe('deny');
  expect(decide({ capability: 'edit', resource: 'a.md' })).toBe('deny');
  expect(decide({ capability: 'editor', ...page })).toBe('allow');
  expect(decide({ capability: 'delete', ...page })).toBe('deny');
  expect(decide({ capability: 'storage' })).toBe('allow');
  expect(decide({ capability: 'ai' })).toBe('ask');
  expect(decide({ capability: 'extension', resource: 'main' })).toBe('deny');
  expect(decide({ capability: 'storage', stopped: 'disabled' })).toBe('deny');
  expect(broker.networkReach({ pluginId: 'p', url: 'https://a.org/' })).toBeNull();
  expect(records).toHaveLength(16);
  expect(records[5]).toEqual({
    at: expect.any(String),
    pluginId: 'p',
    driver: ada,
    capability: 'read',
    scope: { kind: 'workspace' },
    result: 'deny',
  });
  grants.replace({ grants: [entry({ read: 'workspace' })], disabled: ['p'], seq: 2 });
  expect(decide({ capability: 'read', resource: 'a.md' })).toBe('deny');
});

let folder: string;
let said: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'decisions-'));
  said = [];
  vi.spyOn(console, 'warn').mockImplementation((line: string) => void said.push(line));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const decision = (more: Partial<DecisionRecord> = {}): DecisionRecord => ({
  at: '2026-01-01T00:00:00.000Z',
  pluginId: 'p',
  driver: ada,
  capability: 'network',
  url: 'https://me:secret@a.org/x?key=secret#secret',
  result: 'deny',
  ...more,
});

test('decisions are kept in a file, without the secrets of addresses, and repeats are told once a minute', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const log = new DecisionLog(join(folder, 'log'));
  for (let times = 0; times < 5; times += 1) log.record(decision());
  log.record(decision({ result: 'allow' }));
  vi.advanceTimersByTime(60_000);
  log.record(decision());
  await log.close();
  const lines = readFileSync(join(folder, 'log/plugin-audit.v1.log'), 'utf8').trimEnd().split('\n');
  expect(lines).toHaveLength(7);
  expect(JSON.parse(lines[0]!)).toEqual({ ...decision(), url: 'https://a.org/x' });
  expect(said).toHaveLength(2);
  expect(said[1]).toMatch(/^\[plugin-audit\] .*"repeatsSuppressed":4\}$/);
  expect(said.join('')).not.toContain('secret');
});

test('a full log makes room, and one that cannot be written says so', async () => {
  const log = new DecisionLog(folder);
  const [file, full] = [join(folder, 'plugin-audit.v1.log'), 'x'.repeat(512 * 1024)];
  for (let times = 0; times < 6; times += 1) {
    appendFileSync(file, full);
    log.record(decision({ result: 'allow' }));
    await log.flush();
  }
  expect(readdirSync(folder).toSorted()).toEqual(
    ['', '.1', '.2', '.3', '.4'].map((end) => `plugin-audit.v1.log${end}`),
  );

  rmSync(file);
  const nowhere = new DecisionLog(join(folder, 'plugin-audit.v1.log.1/no-folder'));
  nowhere.record(decision({ result: 'allow' }));
  await nowhere.close();
  expect(said[0]).toContain('1 decisions could not be written');
  expect(said[1]).toContain('"result":"allow"');
  await log.close();
});
