import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CachedToolDefinition, Connector } from '@corvelane/protocol';
import { asSchema } from 'ai';
import { describe, expect, it, test, vi } from 'vitest';
import type { ActionLedger, ConnectorSessions, LedgerAnswer } from '../connector-setup.ts';
import { ConnectorSessionError, mustReconnect } from '../sessions/session-error.ts';
import { connectorTool } from './connector-tool.ts';
import { checkedInput } from './input-schema.ts';
import { cacheOf, cacheStore, fingerprintOf, mergeToolRows } from './tool-cache.ts';
import { errorResult } from './tool-result.ts';

const tool = (name: string, more: Partial<CachedToolDefinition> = {}): CachedToolDefinition => ({ name, ...more });

test('a fresh list keeps what the person settled, and is told apart by what models see of it', () => {
  const kept = { name: 'c', permission: 'block' as const, alwaysLoaded: true };
  const fresh = [tool('a', { annotations: { readOnlyHint: true } }), tool('b', { annotations: {} }), tool('c')];
  expect(mergeToolRows([kept, { name: 'x', permission: 'allow' }], fresh)).toEqual([
    { name: 'a', permission: 'allow', readOnly: true },
    { name: 'b', permission: 'ask' },
    kept,
  ]);
  const [a, b] = [tool('a', { inputSchema: { x: 1, y: 2 } }), tool('b')];
  expect(fingerprintOf([a, b])).toBe(fingerprintOf([b, { ...a, inputSchema: { y: 2, x: 1 }, title: 'A' }]));
  expect(fingerprintOf([a, b])).not.toBe(fingerprintOf([a, { ...b, description: 'new' }]));
});

test('a list that cannot be read counts as none', async () => {
  const root = mkdtempSync(join(tmpdir(), 'tools-'));
  const store = cacheStore(root);
  await store.delete('cnx_a');
  const cache = cacheOf({ defs: [tool('a')], instructions: '' });
  await store.write('cnx_a', cache);
  expect(await store.read('cnx_a')).toEqual(cache);
  for (const text of ['{', '{"tools":1}']) {
    writeFileSync(join(root, '.corvelane/connectors/cnx_a.json'), text);
    // oxlint-disable-next-line no-await-in-loop -- one file
    expect(await store.read('cnx_a')).toBeNull();
  }
});

describe('what a model gives to a tool', () => {
  const check = (inputSchema: object, value: unknown) =>
    asSchema(checkedInput(tool('t', { inputSchema: inputSchema as never }))).validate!(value);
  const named = { type: 'object', properties: { n: { type: 'integer' } }, required: ['n'] };
  const either = { type: 'object', anyOf: [{ properties: { a: {} }, required: ['a'] }, { required: ['b'] }] };
  it.each([
    [named, { n: 1 }, true],
    [named, { n: 'one', m: 2 }, 'input must NOT have additional properties (m); input/n must be integer'],
    [either, { a: 1 }, true],
    [{ $schema: 'http://json-schema.org/draft-07/schema#', ...named }, {}, "input must have required property 'n'"],
    [{ type: 'nonsense' }, { a: 1 }, true],
  ])('%j holds %j: %j', async (schema, value, result) => {
    const checked = await check(schema, value);
    expect(checked.success || checked.error.message).toBe(result);
  });

  it('is not held against a pattern for ever', async () => {
    const schema = { type: 'object', properties: { a: { type: 'string', pattern: '^(a+)+$' } } };
    expect(await check(schema, { a: `${'a'.repeat(60)}!` })).toMatchObject({ success: false });
  });
});

describe('a call that changes something', () => {
  const connector = { id: 'cnx_a', name: 'Shed' } as Connector;
  const done = { content: [{ type: 'text', text: 'painted' }] };

  async function call(answer: LedgerAnswer['kind'], callTool: () => Promise<typeof done>) {
    const settle = vi.fn(async () => undefined);
    const begin = vi.fn(async () => ({ kind: answer, output: 'as before', settle }) as unknown as LedgerAnswer);
    const surroundings = {
      pool: { callTool, callTimeoutMs: 50 } as unknown as ConnectorSessions,
      ledger: { ledger: { begin } satisfies ActionLedger, runId: 'run-1' },
      cap: 100,
      spill: async () => undefined,
      seesPictures: false,
      onRefused: vi.fn(),
    };
    const { execute } = connectorTool(connector, tool('paint'), surroundings);
    const output = await execute!({ colour: 'red' }, { toolCallId: 'call_1', messages: [], context: {} } as never);
    return { output, settle, refused: surroundings.onRefused.mock.calls.length };
  }

  it('is made once', async () => {
    const made = vi.fn(async () => done);
    expect(await call('done', made)).toMatchObject({ output: 'as before' });
    expect((await call('uncertain', made)).output).toEqual(
      errorResult('Shed may already have done this. Check it before asking again.'),
    );
    expect(made).not.toHaveBeenCalled();
    const { output, settle } = await call('new', made);
    expect(output).toBe(done);
    expect(settle).toHaveBeenCalledWith({ kind: 'done', output: done });
  });

  it.each([
    ['is refused', () => Promise.reject(mustReconnect(connector)), 'Reconnect Shed in Integrations', 'not_sent', 1],
    ['fails', () => Promise.reject(new ConnectorSessionError('its session ended')), 'Shed: its session ended', null, 0],
    ['is not answered', () => new Promise<never>(() => {}), 'Shed did not answer within 0 seconds', null, 0],
  ])('that %s costs a sentence', async (_, made, sentence, settled, refusals) => {
    const { output, settle, refused } = await call('new', made);
    expect(output).toEqual(errorResult(sentence));
    expect(settle.mock.calls).toEqual(settled ? [[{ kind: settled }]] : []);
    expect(refused).toBe(refusals);
  });
});
