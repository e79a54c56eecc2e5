import type { Connector, ConnectorListRow, Persona } from '@corvelane/protocol';
import type { ConnectorConnection } from '@corvelane/shared/bridge/connectors';
import { expect, test } from 'vitest';
import {
  agentsWithConnectorAccess,
  catalogTileStatus,
  connectionSentence,
  connectorProblem,
  connectorRowStatusText,
  isCustomConnectorRow,
  toolsChangedSinceReview,
} from './connector-status.ts';

const row = (id: string, more: Partial<Connector> = {}, about: Partial<ConnectorListRow> = {}): ConnectorListRow => ({
  connector: { id, auth: 'oauth', ...more } as Connector,
  path: `Integrations/${id}.md`,
  name: id,
  problem: null,
  ...about,
});
const unreadable = (problem: string | null): ConnectorListRow => row('cnx_x', {}, { connector: null, problem });

const expired: ConnectorConnection = { connected: true, identity: 'ada@example.org', expired: true };
const connected: ConnectorConnection = { connected: true };

test.each([
  ['soon', [row('cnx_a', { catalog: 'notion' })], connected, 'soon'],
  ['ready', [row('cnx_b', { catalog: 'other' }), unreadable(null)], connected, null],
  ['ready', [row('cnx_a', { catalog: 'notion' }), row('cnx_b', { catalog: 'notion' })], expired, 'needs-reconnect'],
  ['ready', [row('cnx_a', { catalog: 'notion' })], connected, 'connected'],
  ['ready', [row('cnx_a', { catalog: 'notion' })], { connected: false }, 'set-up'],
] as const)('the tile of a service that is %s', (status, rows, connection, expected) => {
  expect(catalogTileStatus({ id: 'notion', status }, rows, { cnx_a: connection })).toBe(expected);
});

test.each([
  [undefined, 'oauth', 'Not connected'],
  [{ connected: false, identity: 'ada' }, 'oauth', 'Not connected'],
  [expired, 'api-key', 'Needs a new key. The saved one no longer works.'],
  [expired, 'own-app', 'Needs reconnecting. The sign-in expired.'],
  [connected, 'oauth', 'Connected'],
  [{ connected: true, identity: 'ada' }, 'oauth', 'Connected as ada'],
] as const)('the sentence for %o by %s', (connection, auth, sentence) => {
  expect(connectionSentence(connection, auth)).toBe(sentence);
});

test.each([
  [unreadable('id is required'), 'id is required', true],
  [unreadable(null), 'The connector file could not be read.', true],
  [row('cnx_a', {}, { needs: 'Install Python first.' }), 'Install Python first.', true],
  [row('cnx_a', { catalog: 'notion' }), 'Connected', false],
])('a row of the list', (each, text, isCustom) => {
  expect(connectorRowStatusText(each, { cnx_a: connected })).toBe(text);
  expect(isCustomConnectorRow(each)).toBe(isCustom);
});

test('a page that cannot be read is known by its path', () => {
  const rows = [row('cnx_a'), unreadable('id is required')];
  expect(connectorProblem(rows, 'cnx_x', 'Integrations/cnx_x.md')).toBe('id is required');
  expect(connectorProblem(rows, 'cnx_x', null)).toBeNull();
});

test.each([
  [undefined, { fingerprint: 'a' }, true],
  ['a', { fingerprint: 'a' }, false],
  ['a', null, false],
])('reviewed %s', (reviewed, cache, changed) => {
  expect(toolsChangedSinceReview({ reviewed }, cache)).toBe(changed);
});

test('the assistant may use every connector, others what they were given', () => {
  const agents = [
    { id: 'agt_1', connectors: { cnx_a: 'read' } },
    { id: 'agt_2', connectors: { cnx_b: 'change' } },
    { id: 'agt_assistant', connectors: { cnx_a: 'read' } },
    { id: 'agt_3' },
    { id: 'agt_4', connectors: { cnx_a: 'change' } },
  ] as Partial<Persona>[] as Persona[];
  expect(agentsWithConnectorAccess(agents, 'cnx_a').map(({ agent, mode }) => [agent.id, mode])).toEqual([
    ['agt_assistant', 'change'],
    ['agt_1', 'read'],
    ['agt_4', 'change'],
  ]);
});
