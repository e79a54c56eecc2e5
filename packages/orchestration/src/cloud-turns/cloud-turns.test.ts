import type { EngineClient, EngineEvent } from '@corvelane/protocol';
import { Emitter } from '@corvelane/storage';
import { CloudScope } from '@corvelane/storage/cloud/scope';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startCloud, type CloudWorkspace, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import type { CloudRun } from '../../../../e2e/stand-ins/cloud/runs.ts';
import { type Device, openDevice } from '../thread-sync/test/device.ts';
import { CloudTurns } from './cloud-turns.ts';

const persona = { id: 'agt_scout' };
let cloud: StandInCloud;
let workspace: CloudWorkspace;
let device: Device;
let turns: CloudTurns;
let threadId: string;
let told: EngineEvent[];

beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace();
  [device, turns, told] = openTurns();
  threadId = crypto.randomUUID();
  await device.store.setRunsOn(threadId, { agentId: persona.id, runsOn: 'cloud' });
  // Vitest calls this after the test. Closing the turns first ends the streams they follow before
  // the device goes.
  return () => {
    turns.close();
    device.close();
  };
});

function openTurns(): [Device, CloudTurns, EngineEvent[]] {
  const opened = openDevice(cloud, workspace);
  const events = new Emitter<EngineEvent>();
  const heard: EngineEvent[] = [];
  events.on((event) => void heard.push(event));
  const created = new CloudTurns({
    scope: new CloudScope({
      // Asked anew on each call, so a test that sets `isOnline` to false signs the device out in
      // the middle of its work.
      session: () => (opened.isOnline ? { api: cloud.address, cookie: cloud.mara.cookie } : null),
      workspaceId: () => workspace.id,
    }),
    store: opened.store,
    threads: opened.sync,
    events,
    client: {} as EngineClient,
    assistantTrusted: async () => false,
    persona: async (id) => ({ id }),
    workspaceModelRef: async () => '',
  });
  return [opened, created, heard];
}
/** What a run tells before anybody follows it nobody hears. */
function followed() {
  // Counted when `followed()` is called, so that has to happen before the turn is sent; otherwise
  // its own stream request could be part of the count and the wait would never end.
  const before = cloud.asked('GET /api/runs/*').length;
  return {
    wait: () => vi.waitFor(() => expect(cloud.asked('GET /api/runs/*').length).toBeGreaterThan(before), 20_000),
  };
}
/** The cloud leaves the next request to this address without an answer until it ends. */
function silence(address: string): { asked: Promise<void>; end: () => void } {
  // `asked` tells that the request has arrived, `over` lets it go on. Awaiting the first makes
  // sure that a stop falls while the cloud owes an answer.
  const [asked, over] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const wait = (): Promise<void> => {
    asked.resolve();
    return over.promise;
  };
  cloud.trouble(address, { wait });
  return { asked: asked.promise, end: () => over.resolve() };
}
const say = (prompt: string) => turns.send({ threadId, persona, prompt });

test('an answer from the cloud comes word by word, with whatever a newer cloud tells beside it', async () => {
  // The run holds back until its stream is requested. The next three entries must not break the
  // answer: a type unknown here, data that does not parse, and an event name that `readStream`
  // passes over.
  cloud.nextRun(
    followed(),
    { event: 'engine', data: '{"type":"run.thought","of":"a newer cloud"}' },
    { event: 'engine', data: 'no JSON' },
    { event: 'weather', data: '{}' },
    { tool: 'read_page', output: 'a plan' },
    { text: 'It is a plan.' },
  );
  const { run, responseText } = await say('What is this?');
  expect([run.status, responseText]).toEqual(['succeeded', 'It is a plan.']);
  expect(told.flatMap((event) => (event.type === 'run.text' ? event.text : [])).join('')).toBe('It is a plan.');
  expect((await device.store.readMessages(threadId)).map(({ role }) => role)).toEqual(['user', 'assistant']);
});

test.each(['cut', 'silent'] as const)('an answer comes although its stream is %s', async (streams) => {
  const release = Promise.withResolvers<void>();
  cloud.nextRun({ streams }, { wait: () => release.promise }, { text: 'Late, but here.' });
  const answer = say('Take your time');
  const runs = () => [...cloud.state.runs.values()].filter(({ thread }) => thread.meta.id === threadId);
  await expect.poll(runs).toHaveLength(1);
  const [{ id: runId, ended }] = runs() as [CloudRun];
  // A second request shows that the broken stream was opened again while the run still went on, so
  // the text has yet to come.
  if (streams === 'cut')
    await expect.poll(() => cloud.asked(`GET /api/runs/${runId}/events`).length).toBeGreaterThan(1);
  release.resolve();
  // Only a run that has ended is pulled with a status other than running, and that is what makes
  // `CloudTurns` abort a silent stream and read the conversation.
  await ended;
  // Nobody says that it is over: the next round finds out.
  if (streams === 'silent') await device.sync.reconcile();
  expect((await answer).responseText).toBe('Late, but here.');
});

test('a request whose answer is lost is not made twice', async () => {
  // The cloud carries the request out and only the answer is lost, so asking again could start a
  // second run for one message.
  cloud.trouble(`POST /api/threads/${threadId}/runs`, { drop: 'after' });
  expect((await say('Only once')).responseText).toBe('Done in the cloud.');
  expect(cloud.asked(`POST /api/threads/${threadId}/runs`)).toHaveLength(1);
});

test.each(['GET', 'POST'])('a turn stops while the cloud is silent, and is asked for again: %s', async (method) => {
  await say('Water the trees');
  // GET holds the turn at its first pull, before anything is written; POST holds it while the
  // message is on its way to the cloud.
  const { asked, end } = silence(`${method} /api/threads/${threadId}${method === 'GET' ? '' : '/messages'}`);
  const first = say('And the paths');
  await asked;
  // No run has an id yet, so the stop goes by the conversation's id, which `begin` keeps while it
  // waits.
  expect(await turns.stop(threadId)).toBe(true);
  await expect(first).rejects.toMatchObject({ message: 'Stopped.', code: 'run_stopped' });
  end();
  expect((await say('And the paths')).responseText).toBe('Done in the cloud.');
  // Four messages and not five: when the stopped turn had already written its message, `isStaged`
  // finds it and the repeated turn does not write it again.
  expect((await device.store.readMessages(threadId)).map(({ role }) => role)).toEqual([
    'user',
    'assistant',
    'user',
    'assistant',
  ]);
  // One for the first turn and one for the repeated one; the stopped turn never came to ask for a
  // run.
  expect(cloud.asked(`POST /api/threads/${threadId}/runs`)).toHaveLength(2);
});

test('a run that the cloud grants after the person stopped it is ended', async () => {
  const { asked, end } = silence(`POST /api/threads/${threadId}/runs`);
  // The long wait keeps the run from finishing by itself, so that it can only become cancelled by
  // being ended.
  cloud.nextRun({ wait: 600_000 });
  const turn = say('Water the trees');
  await asked;
  await turns.stop(threadId);
  await expect(turn).rejects.toThrow('Stopped.');
  end();
  // The turn was rejected before the cloud granted the run, so its end comes later and has to be
  // polled for.
  await expect
    .poll(async () => (await device.store.readRuns(threadId)).map(({ status }) => status))
    .toEqual(['cancelled']);
});

test('nothing is answered in the cloud that did not reach it', async () => {
  // Refuses several times in a row, so that a repeated attempt does not get through either.
  cloud.trouble(`POST /api/threads/${threadId}/messages`, { code: 'quota_exceeded', times: 9 });
  await expect(say('Too much')).rejects.toMatchObject({ code: 'quota_exceeded' });
  expect(cloud.asked(`POST /api/threads/${threadId}/runs`)).toEqual([]);
  device.isOnline = false;
  await expect(say('Offline')).rejects.toMatchObject({ code: 'signed_out' });
  // The refused message stays on the device. The offline one was never written, because `send`
  // asks for the session before it stages anything.
  expect(await device.store.readMessages(threadId)).toHaveLength(1);
});

test('a question from the cloud is answered from another device, which takes the run up again after a start', async () => {
  cloud.nextRun({ ask: 'Which one?', options: ['Elm', 'Oak'] });
  await say('Plant a tree');
  const [second, secondTurns] = openTurns();
  await second.sync.reconcile();
  const [, asking] = await second.store.readMessages(threadId);
  const question = (asking!.parts.at(-1) as { approval: { id: string } }).approval.id;
  cloud.nextRun({ text: 'An elm it is.' });
  await secondTurns.answer(threadId, question, 'Elm');
  // The answer goes on in the message that asked: its first part is the question, matched loosely,
  // and the text follows as the second.
  expect((await second.store.readMessages(threadId)).at(-1)).toMatchObject({ parts: [{}, { text: 'An elm it is.' }] });

  // Held open so that the first device still finds the run as running when it pulls; `resume`
  // passes over runs that have ended.
  const release = Promise.withResolvers<void>();
  cloud.nextRun({ wait: () => release.promise }, { text: 'Watered.' });
  const { runId } = (await secondTurns.goOn(threadId))!;
  await device.sync.reconcile();
  turns.resume(await device.store.readRuns(threadId), threadId);
  // The second device already follows this run, so one request proves nothing about the first.
  // Text released before the first device listens would not be told to it.
  await expect.poll(() => cloud.asked(`GET /api/runs/${runId}/events`).length).toBeGreaterThan(1);
  release.resolve();
  await expect.poll(() => told).toContainEqual(expect.objectContaining({ type: 'run.text', text: 'Watered.' }));
  await expect.poll(async () => (await device.store.readMessages(threadId)).length).toBe(4);
  // The cleanup after each test closes only the first device and its turns.
  secondTurns.close();
  second.close();
});
