import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { Connector, ConnectorListRow } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { ConnectorTestService } from './connector-test-service.ts';

const remote = { id: 'cnx_a', name: 'Notes', transport: 'http' } as Connector;
const program = { id: 'cnx_a', name: 'Notes', transport: 'stdio', command: 'npx', args: ['notes'] } as Connector;

let rows: Partial<ConnectorListRow>[];
const connections = signal<Record<string, { connected: boolean; allowed?: true }>>({});
let granted: boolean;
let test: () => Promise<object>;
const asked: unknown[][] = [];
let service: ConnectorTestService;

beforeEach(() => {
  asked.length = 0;
  rows = [{ connector: remote }];
  connections.set({ cnx_a: { connected: true } });
  granted = true;
  test = async () => ({ ok: true, toolCount: 5, readOnlyCount: 2 });
  const engine = {
    client: { 'connector.test': () => test() },
    refreshConnectors: async () => void asked.push(['list']),
    refreshConnectorConnections: async () => void asked.push(['connections']),
    connectors: () => rows,
    connectorConnections: connections,
  };
  const bridge = { connectorConsent: async (...program: unknown[]) => (asked.push(program), { granted }) };
  TestBed.configureTestingModule({
    providers: [
      { provide: EngineService, useValue: engine },
      { provide: BRIDGE, useValue: bridge },
    ],
  });
  service = TestBed.inject(ConnectorTestService);
});

it('tests a connector once it is connected, and keeps the result', async () => {
  const testing = service.afterConnected('cnx_a');
  expect(service.isFetching('cnx_a')).toBe(true);
  await service.afterConnected('cnx_a');
  await testing;
  expect(asked).toEqual([['list'], ['connections']]);
  expect(service.resultFor('cnx_a')?.sentence).toBe('Connected. 5 tools, 2 of them read-only.');
  expect(service.isFetching('cnx_a')).toBe(false);
  service.clearResult('cnx_a');
  expect(service.resultFor('cnx_a')).toBeNull();
});

it.each<[string, () => void]>([
  ['is gone', () => (rows = [{ connector: null }])],
  ['lacks a program here', () => (rows = [{ connector: remote, needs: 'Install Python first.' }])],
  ['is not connected', () => connections.set({ cnx_a: { connected: false } })],
])('leaves alone what %s', async (_, change) => {
  change();
  await service.afterConnected('cnx_a');
  expect([service.resultFor('cnx_a'), service.isFetching('cnx_a')]).toEqual([null, false]);
});

it('starts a local program only with consent', async () => {
  const refused = {
    ok: false,
    unauthorized: false,
    sentence: 'Notes has not been approved to run on this computer. Click Test connection to approve it.',
  };
  expect(await service.fetch(program, { consent: 'skip' })).toEqual(refused);
  expect(asked).toEqual([]);
  granted = false;
  expect(await service.fetch(program)).toEqual(refused);
  expect(asked).toEqual([['cnx_a', 'npx', ['notes'], {}, undefined]]);
  granted = true;
  expect(await service.fetch(program)).toMatchObject({ ok: true });
  expect(service.resultFor('cnx_a')).toMatchObject({ ok: true });
});

it('calls nothing connected that does not answer or may not start', async () => {
  const isConnected = () => service.connections()['cnx_a']?.connected;
  expect(isConnected()).toBe(true);
  test = async () => ({ ok: false });
  await service.fetch(remote);
  expect(isConnected()).toBe(false);
  test = async () => ({ ok: true });
  await service.fetch(remote);
  expect(isConnected()).toBe(true);

  rows = [{ connector: program }];
  service.answered('cnx_a', false);
  service.answered('cnx_a', true);
  expect(isConnected()).toBe(false);
  connections.set({ cnx_a: { connected: true, allowed: true } });
  expect(isConnected()).toBe(true);
});

it.each<[() => Promise<object>, object]>([
  [
    async () => ({ ok: false, unauthorized: true, error: 'Reconnect Notes.' }),
    { unauthorized: true, sentence: 'Reconnect Notes.' },
  ],
  [async () => ({ ok: false }), { unauthorized: false, sentence: 'Could not connect.' }],
  [() => Promise.reject(new Error('The engine is away.')), { unauthorized: false, sentence: 'The engine is away.' }],
  [() => Promise.reject('odd'), { unauthorized: false, sentence: 'Could not connect.' }],
])('a failed test says why', async (answer, result) => {
  test = answer;
  expect(await service.fetch(remote)).toEqual({ ok: false, ...result });
  expect(service.isFetching('cnx_a')).toBe(false);
});
