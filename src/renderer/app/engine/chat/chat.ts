import { signal } from '@angular/core';
import type { AgentRun, EngineClient } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import { inBackground } from '../connection/reads.ts';
import { uploadsOf } from '../uploads.ts';
import { type AgentChoice, chatView } from './chat-view.ts';
import type { ConversationState } from './conversation.ts';
import { conversationReads, type RunsShown } from './conversation-reads.ts';
import { ConversationStore } from './conversation-store.ts';
import { decisions } from './decisions.ts';
import { hearing } from './hearing.ts';
import { localMessage } from './local-message.ts';
import { threadChoices } from './thread-choices.ts';

interface Surroundings extends RunsShown {
  offeredModelRef: (ref: string) => string;
  dropForm: (name: string) => Promise<void>;
}

/** Names what was written to a conversation and never sent, among the forms that this device keeps. */
export const unsentIn = (conversation: string): string => `message:${conversation}`;

interface SendOptions {
  attachments?: readonly File[];
  paths?: readonly string[];
  openPath?: string | undefined;
}

/** Conversations with agents: reading them, sending, and answering what runs ask. */
export function chat(client: EngineClient, around: Surroundings) {
  const store = new ConversationStore();
  const reads = conversationReads(client, store, around);
  const { fill, catchUp } = reads;
  const agentChoice = signal<AgentChoice | null>(null);
  const rememberedModelRef = signal('');

  async function send(
    conversation: ConversationState,
    agentId: string,
    prompt: string,
    { attachments = [], paths = [], openPath }: SendOptions,
  ): Promise<void> {
    const localId = `local-${Date.now()}`;
    const shown = attachments.map((file) => ({ file, url: URL.createObjectURL(file) }));
    const at = new Date().toISOString();
    const runsBefore = conversation.runs().length;
    conversation.lastSend = { localId, at, runsBefore, agentId, prompt, paths, attachments, openPath };
    conversation.appendLocal(localMessage(localId, prompt, paths, shown));
    const start = async (): Promise<AgentRun> => {
      const scopeFolders = conversation.scopeFolders();
      const { run } = await client['agent.run']({
        agentId,
        prompt,
        threadId: conversation.id,
        modelRef: conversation.modelRef(),
        connectorsOff: [...conversation.connectorsOff()],
        webOff: conversation.webOff(),
        scopeFolders: scopeFolders && [...scopeFolders],
        contextPaths: paths.length ? [...paths] : undefined,
        attachments: attachments.length ? await uploadsOf(attachments) : undefined,
        openPath,
      });
      return run;
    };
    await conversation.turn(start, () => fill(conversation.id));
    for (const { url } of shown) URL.revokeObjectURL(url);
  }

  const continueThread = (threadId: string, continues?: string): Promise<void> =>
    store.of(threadId).turn(
      async () => (await client['thread.continue']({ id: threadId, continues })).run,
      () => fill(threadId),
    );

  return {
    offers: {
      store,
      chat: chatView(store, agentChoice, () => store.current()),
      chatView: (chosen: () => ConversationState) => chatView(store, agentChoice, chosen),
      agentChoice: agentChoice.asReadonly(),
      useAgentChoice: (choice: AgentChoice | null): void => agentChoice.set(choice),
      /** Threads that wait for the person. */
      waiting: reads.waiting,
      loadWaiting: reads.loadWaiting,
      fill,
      loadConversation: fill,
      loadActions: reads.loadActions,
      loadChatCheckpoints: reads.loadChatCheckpoints,
      loadChatContext: reads.loadChatContext,
      loadThread: async (threadId: string): Promise<void> => {
        const before = store.selected();
        store.select(threadId);
        try {
          await fill(threadId);
        } catch (error) {
          if (store.selected() === threadId) store.select(before);
          throw error;
        }
      },

      runAgent: (agentId: string, prompt: string, options: SendOptions = {}, threadId = store.selected()) =>
        send(store.of(threadId), agentId, prompt, options),
      retryLastSend: async (threadId: string): Promise<void> => {
        const conversation = store.of(threadId);
        if (!conversation.lastSend) return;
        await catchUp(conversation);
        const { lastSend } = conversation;
        // It had arrived, and what it began can go on.
        if (!lastSend) return continueThread(threadId, conversation.run()?.id);
        conversation.dropLocal(lastSend.localId);
        await send(conversation, lastSend.agentId, lastSend.prompt, lastSend);
      },
      continueThread,
      followThread: async (threadId: string): Promise<void> => {
        store.of(threadId).clearSendError();
        await client['thread.follow']({ id: threadId });
      },
      runningRunId: (threadId: string) => store.runningIn(threadId),
      cancelActiveRun: async (threadId = store.selected()): Promise<void> => {
        // The cloud may take long to grant a run, which nobody can name before.
        const id = store.runningIn(threadId) ?? (store.of(threadId).sending() ? threadId : null);
        if (id) await client['run.cancel']({ id });
      },
      compactThread: async (threadId: string): Promise<void> => {
        const { compacting } = store.of(threadId);
        compacting.set(true);
        try {
          await client['thread.compact']({ id: threadId });
          await fill(threadId);
        } finally {
          compacting.set(false);
        }
      },
      deleteThread: async (threadId: string): Promise<void> => {
        await client['thread.delete']({ id: threadId });
        inBackground('Dropping what was written to a deleted conversation', around.dropForm(unsentIn(threadId)));
        store.forget(threadId, rememberedModelRef());
      },

      ...decisions(client, store, reads),
      ...threadChoices(client, store),

      rememberedModelRef: rememberedModelRef.asReadonly(),
      rememberModel: (ref: string): void => {
        rememberedModelRef.set(ref);
        const { modelRef, messages } = store.current();
        if (ref && !modelRef() && !messages().length && !store.busy()) modelRef.set(ref);
      },
      newChat: (): void => {
        const offered = around.offeredModelRef(rememberedModelRef());
        const { modelRef } = store.newChat(offered);
        if (around.offeredModelRef(modelRef()) !== modelRef()) modelRef.set(offered);
      },
    },
    hears: hearing(store, reads),
    later: [reads.loadWaiting, reads.catchUpWithRuns],
  } satisfies Concern<object>;
}
