import { describe, expect, it } from 'vitest';
import { estimateTokensOfChars } from '../../util/tokens.ts';
import { stdioCommandHash } from './command-hash.ts';
import {
  CachedToolDefinition,
  type Connector,
  connectorConnected,
  ConnectorFrontmatter,
  ConnectorId,
  connectorOrigin,
  connectorRunsOnDeviceOnly,
  ConnectorsStateFile,
  MovableConnector,
  newConnectorId,
} from './connectors.ts';
import { ConnectorSource, pluginPackageRelativePath } from '../plugins/plugin-ids.ts';

const issuesOf = (value: unknown) =>
  ConnectorFrontmatter.safeParse(value).error?.issues.map(({ path, message }) => `${path.join('.')} ${message}`);

describe('connector definitions', () => {
  it('tells ids apart', () => {
    expect(
      ['cnx_abc123', 'cnx_ABC', 'cnx_', 'cnx-abc', newConnectorId()].map((id) => ConnectorId.safeParse(id).success),
    ).toEqual([true, false, false, false, true]);
  });

  it('asks for what the transport needs', () => {
    const id = 'cnx_a';
    expect(issuesOf({ id, transport: 'http' })).toEqual(['url is required for http and sse']);
    expect(issuesOf({ id, transport: 'stdio' })).toEqual(['command is required for stdio']);
    expect(
      ConnectorFrontmatter.parse({ id, transport: 'stdio', url: 'x', command: 'y', tools: [{ name: 't' }] }),
    ).toEqual({
      id,
      transport: 'stdio',
      url: 'x',
      command: 'y',
      auth: 'none',
      tools: [{ name: 't', permission: 'ask' }],
    });
  });

  it('takes only web addresses to the account', () => {
    const base = { id: 'cnx_a', name: 'A' };
    expect(MovableConnector.safeParse({ ...base, auth: 'api-key' }).success).toBe(true);
    expect(MovableConnector.safeParse({ ...base, auth: 'oauth', url: 'https://example.org/mcp' }).success).toBe(true);
    expect(MovableConnector.safeParse({ ...base, auth: 'oauth', url: 'file:///etc' }).success).toBe(false);
  });

  it('keeps what a server adds to its tools', () => {
    expect(CachedToolDefinition.parse({ name: 'a', title: 'A' })).toEqual({ name: 'a', title: 'A' });
  });

  it('reads the device state', () => {
    const empty = { consent: {}, userConfig: {}, signedIn: {}, origins: {}, bundles: {}, account: {} };
    expect(ConnectorsStateFile.parse({ formatVersion: 2 })).toEqual({ formatVersion: 2, ...empty });
    const copy = { revision: 1, updatedAt: '2026-01-01T00:00:00Z' };
    const withCopy = (more: object) =>
      ConnectorsStateFile.safeParse({ formatVersion: 2, account: { cnx_a: { ...copy, ...more } } }).success;
    expect([withCopy({}), withCopy({ extra: 1 }), withCopy({ revision: 0 })]).toEqual([true, false, false]);
  });
});

describe('connected', () => {
  const signIn = { start: 'a', check: 'b' };
  const state = { hasToken: true, hasSecret: (name: string) => name === 'KEY', signedIn: false };
  it.each([
    [{ auth: 'oauth' }, true],
    [{ auth: 'oauth', signIn }, false],
    [{ auth: 'api-key' }, true],
    [{ auth: 'api-key', secrets: ['KEY'] }, true],
    [{ auth: 'api-key', secrets: ['KEY', 'OTHER'] }, false],
    [{ auth: 'none' }, true],
  ] satisfies [Partial<Connector>, boolean][])('%j: %s', (connector, connected) => {
    expect(connectorConnected(connector, state)).toBe(connected);
  });

  it('keeps connectors with own sign-in tools on the device', () => {
    expect(connectorRunsOnDeviceOnly({ transport: 'http', signIn })).toBe(true);
    expect(connectorRunsOnDeviceOnly({ transport: 'http' })).toBe(false);
  });
});

it.each([
  ['https://Tools.example/mcp?key=${KEY}', 'https://tools.example'],
  ['https://user:${KEY}@tools.example:443/mcp', 'https://tools.example'],
  ['http://tools.example:81', 'http://tools.example:81'],
  ['${MCP_URL}', '${MCP_URL}'],
  ['${MCP_URL}/mcp', '${MCP_URL}'],
  ['${MCP_URL}:x@elsewhere.example/mcp', '${MCP_URL}:x@elsewhere.example'],
])('keeps secrets for %s at %s', (url, origin) => expect(connectorOrigin(url)).toBe(origin));

it('remembers consent by command, whatever the order of the environment', () => {
  expect(stdioCommandHash('node', ['server'])).toBe('34771681cee36ec89de41a03bea2fa99f875ee94be46fef4be8245c330c58c3c');
  expect(stdioCommandHash('a', [], { B: '2', A: '1' })).toBe(stdioCommandHash('a', [], { A: '1', B: '2' }));
  expect(stdioCommandHash('a', ['x'])).not.toBe(stdioCommandHash('a', ['y']));
});

it('estimates tokens upwards', () => {
  expect([0, 1, 4, 5].map(estimateTokensOfChars)).toEqual([0, 1, 1, 2]);
});

describe('plugin packages', () => {
  it.each([
    ['views/panel/', 'views/panel'],
    ['a///', 'a'],
    ['/views/panel', null],
    ['views\\panel', null],
    ['views//panel', null],
    ['views/../panel', null],
    ['./a', null],
    ['', null],
  ])('path %j: %j', (declared, path) => expect(pluginPackageRelativePath(declared)).toBe(path));

  it('refuses a source whose folder or name could mislead', () => {
    const source = { kind: 'plugin', pluginId: 'notes', pluginName: 'Notes', connectorId: 'search' };
    const accepts = (more: object) => ConnectorSource.safeParse({ ...source, ...more }).success;
    expect([accepts({}), accepts({ pluginId: '../x' }), accepts({ pluginName: 'a\u202Eb' })]).toEqual([
      true,
      false,
      false,
    ]);
  });
});
