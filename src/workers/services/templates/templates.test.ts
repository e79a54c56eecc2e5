/*
 * Runs template installs from end to end in a started engine, against a cloud and a model server
 * that the tests start themselves. Each test calls open to start the engine with or without model
 * keys, then speaks to it through ask and looks at the records, agents and pages that result.
 * Covered are an install whose agent begins at once, one that waits for a model, and one whose
 * agent waits for connectors, with the catalog then read while the cloud is closed.
 */
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineClient } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type StandInCloud, startCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { type ModelServer, startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import {
  initMessage,
  keysFor,
  newFolder,
  noSecrets,
  type RunningEngine,
  startEngine,
} from '../../test/running-engine.ts';

const own = join(import.meta.dirname, '../../../../templates');

let cloud: StandInCloud;
let models: ModelServer;
let engine: RunningEngine;
let ask: EngineClient;

beforeEach(async () => {
  [cloud, models] = await Promise.all([startCloud({ templates: own }), startModelServer()]);
});
afterEach(async () => {
  await engine.stop();
  await Promise.all([cloud.close(), models.close()]);
});

async function open({ root = newFolder(), hasAi = true } = {}): Promise<void> {
  // The init message is posted by hand below, as it has to carry the address of this test's cloud
  // and a cache folder beside the workspace.
  engine = startEngine({ root, init: false });
  engine.child.post({ ...initMessage(root), cloudApi: cloud.address, templatesCacheDir: `${root}-templates` });
  if (hasAi) giveKeys();
  ask = (await engine.window()).ask;
}

function giveKeys(): void {
  engine.child.post({ ...noSecrets, type: 'secrets', ...keysFor(models) });
}

const source = { kind: 'catalog', id: 'team-meetings' } as const;
const settings = { destination: 'Our meetings', asks: { people: ['Lena', 'Tom'] } };
const onDisk = (path: string): string => readFileSync(join(engine.root, path), 'utf8');

test('a template is found, read and installed, and its agent begins with the new pages', async () => {
  await open();
  const { index } = await ask['template.index']({});
  expect(index?.templates.map(({ name }) => name)).toEqual(['Reading list', 'Team meetings']);

  const preview = await ask['template.previewInstall']({ source, settings });
  expect(preview.schedules.map(({ name, scheduleLabel }) => [name, scheduleLabel])).toEqual([
    ['Minutes', 'Every weekday at 17:00'],
    ['Collect open promises', 'Every Monday at 08:00'],
  ]);
  expect(preview.allows).toEqual([
    'Minutes starts once everything is installed, and changes the new pages without asking you.',
    'Minutes reads pages in Our meetings. You approve what it changes.',
  ]);
  expect(existsSync(join(engine.root, 'Data/Our meetings'))).toBe(false);

  const page = 'Our meetings/Meetings/A first meeting.md';
  const call = { id: 'call_1', name: 'write_file', input: { path: page, content: 'Tidied.' } };
  // Queued before the install, because the first run starts by itself: one reply that calls the
  // tool, then one that ends the run.
  models.reply({ calls: [call] }, { text: 'Done.' });
  const { previewId } = preview;
  // Only the task gets a switch; the routine without one stays on, as the enabled values further
  // down show.
  const result = await ask['template.install']({ previewId, switches: { 'task:Collect open promises': false } });
  expect(result.written).toEqual(preview.writes);
  await expect(ask['template.install']({ previewId, switches: {} })).rejects.toThrow('That preview has expired.');

  const { personas } = await ask['agent.list']({});
  const agent = personas.find(({ name }) => name === 'Minutes')!;
  // Install returns when the run has started, not when it has ended, so its outcome is polled for.
  await vi.waitFor(async () => {
    const { runs } = await ask['run.list']({ agentId: agent.id });
    expect(runs).toMatchObject([{ threadId: result.firstRun, trigger: 'install', status: 'succeeded' }]);
  }, 20_000);
  // The page changed with no approval given in between, which is what the first line of allows
  // announced.
  expect(onDisk(`Data/${page}`)).toBe('Tidied.');
  expect(onDisk('Data/Our meetings/Who we are.md')).toContain('- Lena\n- Tom\n');
  expect((await ask['routine.list']({})).routines).toMatchObject([{ agentId: agent.id, enabled: true }]);
  expect((await ask['task.list']({})).tasks).toMatchObject([{ agent: agent.id, enabled: false }]);
  expect((await ask['task.listTemplates']({})).templates).toMatchObject([{ name: 'Prepare a meeting' }]);
  const { records } = await ask['template.installed']({});
  expect(records).toMatchObject([{ id: 'team-meetings', firstRun: result.firstRun, by: 'ada' }]);
  // A finished record has no incomplete field at all, not one set to false.
  expect(records[0]).not.toHaveProperty('incomplete');
});

test('without a model the first run waits, and starts when the person says so', async () => {
  await open({ hasAi: false });
  const preview = await ask['template.previewInstall']({ source, settings });
  const { firstRun } = await ask['template.install']({ previewId: preview.previewId, switches: {} });
  expect(firstRun).toBe('pending');
  expect(onDisk('Data/Our meetings/Start here.md')).toMatch(/choose Team meetings and press Start the first run\.\n$/);
  const { id } = source;
  await expect(ask['template.startFirstRun']({ id })).rejects.toThrow('AI is not connected');
  giveKeys();
  // Posting the keys gives no answer to wait for, so the test polls until a model catalog shows
  // up, which is what startFirstRun checks.
  await vi.waitFor(async () => expect((await ask['model.catalog']({})).catalogs).not.toEqual([]), 20_000);
  const { threadId } = await ask['template.startFirstRun']({ id });
  expect((await ask['template.installed']({})).records).toMatchObject([{ firstRun: threadId }]);
});

test('an agent gets the connector that it waits for, and the last catalog is shown while the cloud is away', async () => {
  await open();
  const path = newFolder();
  cpSync(join(own, 'reading-list'), path, { recursive: true });
  // Replaces the first match only, and a text that isn't found changes nothing, so each from has
  // to pick out the right place in the file.
  const change = (file: string, from: string, to: string): void =>
    writeFileSync(join(path, file), readFileSync(join(path, file), 'utf8').replace(from, to));
  change('template.json', '"schedules"', '"needs": ["wiki", "desk"], "schedules"');
  change('Team/Agents/Bookmark.md', 'skills:', 'connectors: { wiki: read, desk: change }\nskills:');
  const preview = await ask['template.previewInstall']({
    source: { kind: 'local', path },
    settings: { destination: 'Books', asks: {} },
  });
  expect(preview.needs).toEqual(['wiki', 'desk']);
  const waiting = { agent: 'Bookmark', connected: false };
  expect(preview.grants).toEqual([
    { ...waiting, connector: 'wiki', mode: 'read' },
    { ...waiting, connector: 'desk', mode: 'change' },
  ]);
  await ask['template.install']({ previewId: preview.previewId, switches: {} });

  const connect = async (id: string): Promise<string> => {
    const catalog = { id, name: id, transport: 'http', url: `https://${id}.test`, auth: 'none' } as const;
    return (await ask['connector.create']({ catalog })).ids[0]!;
  };
  // Both are created at once, so the work for the two connections may overlap, and neither grant
  // may get lost.
  const [wiki, desk] = await Promise.all(['wiki', 'desk'].map(connect));
  // The service does not await the work that a new connection sets off, hence the polling.
  await vi.waitFor(async () => {
    expect((await ask['template.installed']({})).records).toMatchObject([
      { grants: [{ connected: true }, { connected: true }] },
    ]);
  }, 20_000);
  const { personas } = await ask['agent.list']({});
  // The agent's page named wiki and desk; by now the keys are the ids that connector.create
  // returned, with the modes kept.
  expect(personas.find(({ name }) => name === 'Bookmark')?.connectors).toEqual({ [wiki!]: 'read', [desk!]: 'change' });

  const { index } = await ask['template.index']({});
  await cloud.close();
  // With the cloud closed, even a refresh gives back the index read before, marked as cached.
  expect(await ask['template.index']({ refresh: true })).toMatchObject({ index, fromCache: true });
  // The cached index is not enough for a preview, which has to fetch the bundle itself.
  await expect(ask['template.previewInstall']({ source, settings })).rejects.toMatchObject({
    code: 'catalog_unreachable',
    message: 'The template catalog could not be reached.',
  });
});
