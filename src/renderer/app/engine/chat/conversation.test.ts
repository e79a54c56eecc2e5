import { ENGINE_EXITED, type AgentRun, type ThreadMessage, type ThreadMeta } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { ConversationState } from './conversation.ts';
import { ConversationStore } from './conversation-store.ts';

const meta = { agentId: 'agt_1' } as ThreadMeta;
const run = (id: string, status: AgentRun['status']) => ({ id, status, threadId: 't' }) as AgentRun;

test('parts arrive in order, and a call is one part', () => {
  const conversation = new ConversationState('t');
  conversation.appendText('Hel');
  conversation.appendText('lo');
  conversation.appendTool('c', 'read', '');
  conversation.progressTool('c', { title: 'Reading' });
  conversation.appendTool('c', 'read', '{}');
  conversation.finishTool('c', '', 'not there');
  conversation.appendText('!');
  expect(conversation.live()).toMatchObject([
    { kind: 'text', text: 'Hello' },
    { kind: 'tool', args: '{}', progress: 'Reading', state: 'error', errorText: 'not there' },
    { text: '!' },
  ]);
});

test('live parts stay until the transcript holds their run', async () => {
  const conversation = new ConversationState('t');
  conversation.claimRun('r1');
  conversation.appendText('half');
  conversation.show(meta, [], [run('r1', 'running')]);
  expect(conversation.live()).toHaveLength(1);
  conversation.show(meta, [], [run('r1', 'succeeded')]);
  expect(conversation.live()).toHaveLength(0);

  const answer = Promise.withResolvers<AgentRun>();
  const turn = conversation.turn(
    () => answer.promise,
    async () => {},
  );
  conversation.claimRun('r2');
  conversation.appendText('new');
  conversation.show(meta, [], [run('r2', 'succeeded')]);
  expect([conversation.live().length, conversation.sending()]).toEqual([1, true]);
  answer.resolve(run('r3', 'succeeded'));
  await turn;
  expect([conversation.live().length, conversation.sending()]).toEqual([0, false]);
});

test('a new chat goes on with the model, and a deleted one is gone', () => {
  const store = new ConversationStore();
  store.current().modelRef.set('p:m');
  const next = store.newChat('p:default');
  expect(next.modelRef()).toBe('p:m');
  store.noteRun({ ...run('r', 'running'), threadId: next.id });
  expect(store.busy()).toBe(true);
  store.forget(next.id, 'p:default');
  expect([store.peek(next.id), store.current().modelRef(), store.busy()]).toEqual([null, 'p:default', false]);
});

test('what could not be sent stays until the transcript holds it', () => {
  const conversation = new ConversationState('t');
  const at = '2026-05-04T10:00:00.000Z';
  conversation.lastSend = {
    localId: 'local',
    at,
    runsBefore: 0,
    agentId: 'agt_1',
    prompt: 'Hello',
    paths: [],
    attachments: [],
  };
  conversation.failSend('The workspace engine stopped.', ENGINE_EXITED);
  expect(conversation.isUnsent).toBe(true);
  const said = (text: string, time: string): ThreadMessage => ({
    id: time,
    role: 'user',
    parts: [{ type: 'text', text }],
    metadata: { at: time },
  });
  conversation.show(meta, [said('Hello', '2026-05-04T09:00:00.000Z'), said('Bye', '2026-05-04T10:01:00.000Z')], []);
  conversation.noteUnsent();
  expect(conversation.sendError()).toBe('Your message was not sent.');
  const held = [said('Hello', '2026-05-04T10:00:00.100Z')];
  // It waits for an answer that nobody is about to give.
  conversation.show(meta, held, []);
  expect(conversation.sendError()).toBe('Your message was not sent.');
  conversation.show(meta, held, [run('r', 'failed')]);
  expect([conversation.sendError(), conversation.lastSend]).toEqual([null, null]);
  expect(conversation.isUnsent).toBe(false);
});

test('a message that nobody has taken yet stays on screen, whatever is read meanwhile', async () => {
  const conversation = new ConversationState('t');
  const at = '2026-05-04T10:00:00.000Z';
  const said = (id: string): ThreadMessage => ({
    id,
    role: 'user',
    parts: [{ type: 'text', text: 'Hello' }],
    metadata: { at },
  });
  const shown = () => conversation.messages().map(({ id }) => id);
  conversation.lastSend = {
    localId: 'local',
    at,
    runsBefore: 0,
    agentId: 'agt_1',
    prompt: 'Hello',
    paths: [],
    attachments: [],
  };
  conversation.appendLocal(said('local'));
  const answer = Promise.withResolvers<AgentRun>();
  const turn = conversation.turn(
    () => answer.promise,
    async () => {},
  );
  conversation.show(meta, [], []);
  expect(shown()).toEqual(['local']);
  conversation.show(meta, [said('stored')], []);
  expect(shown()).toEqual(['stored']);
  answer.resolve(run('r', 'succeeded'));
  await turn;
});

test('a model that is chosen for a new chat stays out of the one before it', () => {
  const store = new ConversationStore();
  const before = store.current();
  const stored = { ...meta, runModelRef: 'p:old' };
  before.show(stored, [], []);
  before.choose({ modelRef: 'p:new' });
  expect(store.newChat().modelRef()).toBe('p:new');
  before.show(stored, [], []);
  expect(before.modelRef()).toBe('p:old');
});

test('what the person chose for the next message outlives what is read before it is sent', () => {
  const conversation = new ConversationState('t');
  const { modelRef, webOff } = conversation;
  conversation.show({ ...meta, runModelRef: 'p:old' }, [], []);
  conversation.choose({ modelRef: 'p:new' });
  conversation.choose({ webOff: true });
  conversation.show({ ...meta, runModelRef: 'p:old' }, [], []);
  expect([modelRef(), webOff()]).toEqual(['p:new', true]);
  conversation.show({ ...meta, runModelRef: 'p:new', webOff: true }, [], []);
  // Stored by now, so another device may change it.
  conversation.show({ ...meta, runModelRef: 'p:other' }, [], []);
  expect([modelRef(), webOff()]).toEqual(['p:other', false]);
});
