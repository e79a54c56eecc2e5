import type { Connector, ConnectorToolCache } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import type { ConnectorGrant, ConnectorSessions, ConnectorSetup } from '../connector-setup.ts';
import { slugsOf, type ConnectorToolsOptions } from '../turn-connectors.ts';
import { connectorTools } from './tools-of-turn.ts';

const tools = ['look', 'work', 'hide', 'unseen', 'always'].map((name) => ({ name }));
const connector = {
  id: 'cnx_a',
  name: 'Shed',
  notes: 'Mind the paint.',
  tools: [
    { name: 'look', permission: 'allow', readOnly: true },
    { name: 'work', permission: 'ask' },
    { name: 'hide', permission: 'block', readOnly: true },
    { name: 'always', permission: 'ask', alwaysLoaded: true },
  ],
} as Connector;

async function given(wish: Partial<ConnectorToolsOptions> & { mode?: ConnectorGrant['mode']; cached?: boolean }) {
  const { mode = 'change', cached = true, ...more } = wish;
  const grants = [{ connector, mode }];
  const list: ConnectorToolCache = { tools, instructions: 'Knock first.', fingerprint: '', fetchedAt: '' };
  const setup: ConnectorSetup = {
    grants,
    // Nobody may be asked: any call fails.
    pool: { callTimeoutMs: 1 } as ConnectorSessions,
    cache: { read: async () => (cached ? list : null), write: async () => {}, delete: async () => {} },
    connected: () => true,
    runtimeMissing: () => null,
  };
  const made = await connectorTools({
    setup,
    grants,
    slugs: slugsOf([connector]),
    connectorsOff: [],
    promptConnectorIds: [],
    runId: 'run-1',
    spill: async () => {},
    toolAccess: 'load_tools',
    seesPictures: false,
    ...more,
  });
  return { ...made, names: Object.keys(made.tools) };
}

test('an agent gets the tools that the person let it have, and most of them only by name', async () => {
  const made = await given({});
  expect(made.names).toEqual(['shed__look', 'shed__work', 'shed__always']);
  expect([...made.deferred]).toEqual(['shed__look', 'shed__work']);
  expect([...made.approval.values()]).toEqual(['allow', 'ask', 'ask']);
  expect(made.promptSections).toEqual([
    expect.stringContaining('Knock first.\n\nMind the paint.\n\nTools:\n- shed__look: \n- shed__work: '),
  ]);
  expect((await given({ mode: 'read' })).names).toEqual(['shed__look']);
  const nothing = { names: [], promptSections: [], skipped: [] };
  const mute = { ...connector, tools: [] };
  expect(await given({ grants: [{ connector: mute, mode: 'change' }] })).toMatchObject(nothing);
});

test('one that is switched off is missed only where the conversation has heard of it', async () => {
  const off = { connectorsOff: ['cnx_a'] };
  const nothing = { names: [], promptSections: [], skipped: [], blockConnectorIds: [] };
  expect(await given(off)).toMatchObject(nothing);
  const heard = { ...off, promptConnectorIds: ['cnx_a'] };
  expect(await given({ ...heard, cached: false })).toMatchObject(nothing);
  const kept = await given(heard);
  expect(kept).toMatchObject({ names: [], skipped: [], blockConnectorIds: ['cnx_a'] });
  expect(kept.promptSections).toEqual((await given({})).promptSections);
});
