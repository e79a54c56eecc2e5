import { signal } from '@angular/core';
import type { AgentRun, EngineClient, OfferAnswer, RunsOn, ThreadMessage } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import type { ActivityRegistry } from '../activity-registry.ts';
import { isEngineGone, logged } from '../connection/reads.ts';
import type { Answer } from '../contract.ts';
import { uploadsOf } from '../uploads.ts';
import { type AgentChoice, chatView } from './chat-view.ts';
import type { ConversationState } from './conversation.ts';
import { ConversationStore } from './conversation-store.ts';
import { hearing } from './hearing.ts';
import { localMessage } from './local-message.ts';

const LATEST_RUNS = 200;

/** Names what was written to a conversation and never sent, among the forms that this device keeps. */
export const unsentIn = (conversation: string): string => `message:${conversation}`;

interface SendOptions {
  attachments?: readonly File[];
  paths?: readonly string[];
  openPath?: string | undefined;
}

interface Surroundings {
  offeredModelRef: (ref: string) => string;
  agentLabel: (agentId: string) => string;
  noteRunsChanged: () => void;
  activity: ActivityRegistry;
  dropForm: (name: string) => void;
}

/** Conversations with agents: reading them, sending, and answering what runs ask. */
export function chat(client: EngineClient, around: Surroundings) {
  const store = new ConversationStore();
  const agentChoice = signal<AgentChoice | null>(null);
  const rememberedModelRef = signal('');
  const waiting = signal<Answer<'action.waiting'>['waiting']>([]);

  const loadWaiting = async (): Promise<void> => waiting.set((await client['action.waiting']({})).waiting);

  function noteRunActivity({ id, agentId, status, startedAt }: AgentRun): void {
    if (status !== 'running') return around.activity.end('agent', id);
    const label = around.agentLabel(agentId);
    around.activity.begin({ kind: 'agent', id, label, ownerId: agentId, startedAt: Date.parse(startedAt) });
  }

  function noteRun(run: AgentRun): void {
    store.noteRun(run);
    noteRunActivity(run);
    around.noteRunsChanged();
  }
  function settleEnded(runs: readonly AgentRun[]): void {
    for (const run of runs) if (run.status !== 'running' && store.holdsRunning(run.id)) noteRun(run);
  }

  async function loadActions(threadId: string): Promise<void> {
    const { pending, dispatched, questions } = await client['action.list']({ threadId });
    const conversation = store.of(threadId);
    conversation.actions.set({ pending, dispatched });
    conversation.questions.set(questions);
  }
  async function loadChatCheckpoints(threadId = store.selected()): Promise<void> {
    const { checkpoints } = await client['checkpoint.list']({ threadIds: [threadId] });
    store.of(threadId).checkpoints.set(checkpoints);
  }
  async function loadChatContext(threadId = store.selected()): Promise<void> {
    const conversation = store.of(threadId);
    const isNew = conversation.runs().length === 0;
    conversation.context.set(isNew ? null : await client['thread.context']({ id: threadId }));
  }

  /** Brings a conversation in line with the engine. */
  async function fill(threadId: string): Promise<void> {
    const { meta, messages, runs } = await client['thread.get']({ id: threadId });
    // The contract leaves messages open, since only the agents' library knows all their parts.
    store.of(threadId).show(meta, messages as ThreadMessage[], runs);
    settleEnded(runs);
    await loadActions(threadId);
    await loadChatCheckpoints(threadId);
    await loadChatContext(threadId);
  }

  /** Runs begin and end while the window is not connected, and nobody tells it then. */
  async function catchUpWithRuns(): Promise<void> {
    const { runs } = await client['run.list']({ limit: LATEST_RUNS });
    settleEnded(runs);
    for (const run of runs) if (run.status === 'running') noteRun(run);
    await Promise.all(Array.from(store.conversations.values(), catchUp));
  }
  async function catchUp(conversation: ConversationState): Promise<void> {
    const { id, lastSend, sendErrorCode } = conversation;
    const isCutOff = lastSend !== null && isEngineGone(sendErrorCode());
    if (!isCutOff && !(id === store.selected() && conversation.runs().length)) return;
    // A conversation whose first message did not arrive is not there.
    await fill(id).catch(isCutOff ? logged('Reading a conversation that was cut off did not finish') : undefined);
    conversation.noteUnsent();
  }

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
      waiting: waiting.asReadonly(),
      loadWaiting,
      fill,
      loadConversation: fill,
      loadActions,
      loadChatCheckpoints,
      loadChatContext,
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
        around.dropForm(unsentIn(threadId));
        store.forget(threadId, rememberedModelRef());
      },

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

      setThreadConnectorsOff: async (threadId: string, agentId: string, connectorsOff: string[]): Promise<void> => {
        store.of(threadId).choose({ connectorsOff });
        await client['thread.setConnectorsOff']({ threadId, agentId, connectorsOff });
      },
      setThreadSources: async (
        threadId: string,
        agentId: string,
        { webOff, scopeFolders }: { webOff: boolean; scopeFolders: string[] | null },
      ): Promise<void> => {
        store.of(threadId).choose({ webOff, scopeFolders });
        await client['thread.setSources']({ threadId, agentId, webOff, scopeFolders });
      },
      setThreadRunsOn: async (threadId: string, agentId: string, runsOn: RunsOn): Promise<void> => {
        await client['thread.setRunsOn']({ threadId, agentId, runsOn });
        store.of(threadId).runsOn.set(runsOn);
      },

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
    hears: hearing(store, { noteRun, fill, loadWaiting, loadChatCheckpoints }),

    first: [loadWaiting],
    later: [catchUpWithRuns],
  } satisfies Concern<object>;
}
