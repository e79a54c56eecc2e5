import { isObject, type EngineClient, type EngineEvent } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startCloud, type CloudWorkspace, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { startModelServer, type ModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { noSecrets, startEngine, type RunningEngine } from '../../test/running-engine.ts';

// Processes take their time where many others run.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

let cloud: StandInCloud;
let models: ModelServer;
let workspace: CloudWorkspace;
const engines: RunningEngine[] = [];

/** A device of the same person, whose folder follows the workspace. */
async function device(): Promise<{ ask: EngineClient; events: EngineEvent[] }> {
  const engine = startEngine();
  engines.push(engine);
  const { address: api, mara } = cloud;
  engine.child.post({
    ...noSecrets,
    type: 'secrets',
    providerKeys: { openai: 'key' },
    providerBaseUrls: { openai: models.baseUrl },
    cloudSession: { api, userId: mara.id, cookie: mara.cookie, appVersion: '1.0.0' },
  });
  const { ask, port } = await engine.window();
  const events: EngineEvent[] = [];
  port.on('message', (message) => {
    if (isObject(message) && message['channel'] === 'event') events.push(message['event'] as EngineEvent);
  });
  await expect.poll(async () => ask['cloud.connect']({ workspaceId: workspace.id, name: 'Studio' })).toBeTruthy();
  return { ask, events };
}

beforeAll(async () => {
  [cloud, models] = await Promise.all([startCloud(), startModelServer()]);
  workspace = await cloud.workspace();
});
afterAll(async () => {
  for (const { child } of engines) {
    child.kill();
    await child.ended;
  }
  await Promise.all([cloud.close(), models.close()]);
});

test('a conversation goes on from device to device, and in the cloud', async () => {
  const [a, b] = [await device(), await device()];
  const modelRef = 'openai:gpt-6-luna';
  models.reply({ text: 'Elms are trees.' }, { text: 'Oaks too.' });
  const { run } = await a.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'What are elms?', modelRef });
  const { threadId: id } = run;
  await a.ask['cloud.sync']({});
  await b.ask['cloud.sync']({});
  expect(await b.ask['thread.list']({})).toMatchObject({ threads: [{ id, title: 'What are elms?', runCount: 1 }] });
  await b.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'And oaks?', threadId: id });
  expect(JSON.stringify(models.asked.at(-1)?.body)).toContain('Elms are trees.');
  await b.ask['cloud.sync']({});
  await a.ask['cloud.sync']({});
  expect((await a.ask['thread.get']({ id })).messages).toHaveLength(4);
  expect(a.events).toContainEqual({ type: 'thread.changed', threadId: id });

  await a.ask['thread.setRunsOn']({ threadId: id, agentId: ASSISTANT_ID, runsOn: 'cloud' });
  const followed = () => vi.waitFor(() => expect(cloud.asked('GET /api/runs/*')).toHaveLength(1), 20_000);
  cloud.nextRun({ wait: followed }, { text: 'Birches as well.' });
  const answer = await a.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'Any others?', threadId: id });
  expect(answer).toMatchObject({ run: { ranOn: 'cloud', status: 'succeeded' }, responseText: 'Birches as well.' });
  expect(a.events).toContainEqual(expect.objectContaining({ type: 'run.text', text: 'Birches ' }));
  await b.ask['cloud.sync']({});
  const there = await b.ask['thread.get']({ id });
  expect(there.messages).toHaveLength(6);
  expect(there.meta).toMatchObject({ runsOn: 'cloud', runCount: 3 });
});
