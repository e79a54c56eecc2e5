import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { PROTOCOL_VERSION, type EngineClient, type EngineEvent } from '@corvelane/protocol';
import type { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import { grantedCapabilitiesOf } from '@corvelane/protocol/model/plugins/plugin-permissions';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder, startEngine, type RunningEngine } from '../../test/running-engine.ts';

vi.setConfig({ testTimeout: 60_000 });
const SAMPLE = join(import.meta.dirname, '../../../../packages/plugin-host/sample/reading-list');
const ID = 'reading-list';

let engine: RunningEngine;
let ask: EngineClient;
let events: EngineEvent[];
/** A copy of the sample plugin, to be imported from and changed. */
let source: string;

beforeEach(async () => {
  source = join(newFolder(), ID);
  cpSync(SAMPLE, source, { recursive: true });
  engine = startEngine();
  events = [];
  const window = await engine.window();
  ask = window.ask;
  window.port.on('message', (message) => {
    const { channel, event } = message as { channel?: string; event: EngineEvent };
    if (channel === 'event') events.push(event);
  });
});
afterEach(async () => {
  engine.child.kill();
  await engine.child.ended;
});

let seq = 0;
/** What the shell says once the person has decided. */
function tellGrants(grants: PluginGrantEntry[], disabled: string[] = []): void {
  seq += 1;
  engine.child.post({ type: 'pluginGrants', grants, disabled, seq });
}

const installed = async () => (await ask['plugins.list']({})).plugins[0]!;

/** As it is once the engine has heard what the shell said. */
const hasStatus = (code: string) => expect.poll(async () => (await installed()).status).toMatchObject({ code });

async function allow(): Promise<PluginGrantEntry> {
  const { name, manifest, fingerprint } = await installed();
  const { permissions = {}, extension } = manifest!;
  const { workspaceId } = await ask['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION });
  const entry: PluginGrantEntry = {
    grant: {
      pluginId: name,
      fingerprint: fingerprint!,
      userId: 'ada',
      workspaceId,
      environment: 'device:here',
      capabilities: grantedCapabilitiesOf(permissions),
      formatVersion: 1,
    },
    approvedPermissions: permissions,
    ...(extension?.editor && { editsWhileTyping: true }),
  };
  tellGrants([entry]);
  await hasStatus('enabled');
  return entry;
}

async function importSample(): Promise<void> {
  const { id, entries } = await ask['plugin.importPreview']({ source: `local:${source}` });
  expect(entries.map((entry) => entry.id)).toEqual([ID]);
  expect(await ask['plugin.import']({ id, pluginIds: [ID] })).toEqual({ count: 1 });
}

test('a plugin is imported, waits for the person, shows its view and keeps its settings', async () => {
  await importSample();
  expect(await installed()).toMatchObject({ name: ID, status: { code: 'not-enabled-here' }, runsProgram: true });
  const view = { pluginId: ID, viewId: 'shelf' };
  await expect(ask['plugins.viewSource'](view)).rejects.toMatchObject({
    message: 'permission denied: plugin "reading-list" is not running: Not enabled on this computer',
    code: 'permission-denied',
  });
  await allow();
  expect((await ask['plugins.viewSource'](view)).html).toContain('<ul id="books">');
  expect(await ask['plugins.getSettings']({ pluginId: ID })).toEqual({
    values: { catalogue: 'https://openlibrary.org', arrows: true },
  });
  await ask['plugins.saveSettings']({ pluginId: ID, values: { arrows: false, other: 'x' } });
  expect((await ask['plugins.getSettings']({ pluginId: ID })).values['arrows']).toBe(false);
});
