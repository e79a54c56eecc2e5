import type { EngineClient } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { conversationReads, type RunsShown } from './conversation-reads.ts';
import { ConversationStore } from './conversation-store.ts';

test('a reply stays when an answer from before it comes late', async () => {
  const store = new ConversationStore();
  const answers = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
  const asked = answers.values();
  const client = {
    'thread.get': () => asked.next().value!.promise,
    'action.list': async () => ({ pending: [], dispatched: [], questions: [] }),
    'checkpoint.list': async () => ({ checkpoints: [] }),
  } as unknown as EngineClient;
  const { fill } = conversationReads(client, store, {} as RunsShown);
  const thread = (...ids: string[]) => ({ meta: { agentId: 'agt_1' }, messages: ids.map((id) => ({ id })), runs: [] });

  const [before, after] = [fill('t'), fill('t')];
  answers[1]!.resolve(thread('question', 'reply'));
  await after;
  answers[0]!.resolve(thread('question'));
  await before;
  expect(store.of('t').messages()).toHaveLength(2);
});
