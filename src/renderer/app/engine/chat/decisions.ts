import type { EngineClient, OfferAnswer } from '@corvelane/protocol';
import type { ConversationReads } from './conversation-reads.ts';
import type { ConversationStore } from './conversation-store.ts';

/** What a person answers to what agents ask, propose and offer in a conversation. */
export const decisions = (
  client: EngineClient,
  store: ConversationStore,
  { fill, loadWaiting }: Pick<ConversationReads, 'fill' | 'loadWaiting'>,
) => ({
  resolveActions: async (threadId: string, approve: string[], reject: string[]): Promise<void> => {
    const { pending, dispatched } = await client['action.resolve']({ threadId, approve, reject });
    store.of(threadId).actions.set({ pending, dispatched });
    await fill(threadId);
    await loadWaiting();
  },
  answerQuestion: async (threadId: string, id: string, answer: string, allowForChat?: boolean): Promise<void> => {
    await client['action.answer']({ threadId, id, answer, allowForChat });
    await fill(threadId);
    await loadWaiting();
  },
  dismissQuestion: async (threadId: string, id: string): Promise<void> => {
    await client['action.dismiss']({ threadId, id });
    await fill(threadId);
    await loadWaiting();
  },
  resolveOffer: async (threadId: string, messageId: string, answer: OfferAnswer): Promise<void> => {
    await client['offer.resolve']({ threadId, messageId, answer });
    await fill(threadId);
  },
  noteOfferCreated: async (threadId: string, messageId: string, path: string): Promise<void> => {
    await client['offer.created']({ threadId, messageId, path });
    await fill(threadId);
  },
});
