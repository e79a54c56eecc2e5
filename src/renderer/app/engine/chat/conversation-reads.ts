import { signal } from '@angular/core';
import type { AgentRun, EngineClient, ThreadMessage } from '@corvelane/protocol';
import type { ActivityRegistry } from '../activity-registry.ts';
import { eachShownInOrder, isEngineGone, logged, shownInOrder } from '../connection/reads.ts';
import type { Answer } from '../contract.ts';
import type { ConversationState } from './conversation.ts';
import type { ConversationStore } from './conversation-store.ts';

const LATEST_RUNS = 200;

/** Where else the window shows that agents are at work. */
export interface RunsShown {
  agentLabel: (agentId: string) => string;
  noteRunsChanged: () => void;
  activity: ActivityRegistry;
}

export type ConversationReads = ReturnType<typeof conversationReads>;

/** Brings conversations, and what waits in them, in line with the engine. */
export function conversationReads(client: EngineClient, store: ConversationStore, shown: RunsShown) {
  const waiting = signal<Answer<'action.waiting'>['waiting']>([]);
  const loadWaiting = shownInOrder(
    () => client['action.waiting']({}),
    (answer) => waiting.set(answer.waiting),
  );

  function noteRunActivity({ id, agentId, status, startedAt }: AgentRun): void {
    if (status !== 'running') return shown.activity.end('agent', id);
    const label = shown.agentLabel(agentId);
    shown.activity.begin({ kind: 'agent', id, label, ownerId: agentId, startedAt: Date.parse(startedAt) });
  }

  function noteRun(run: AgentRun): void {
    store.noteRun(run);
    noteRunActivity(run);
    shown.noteRunsChanged();
  }
  function settleEnded(runs: readonly AgentRun[]): void {
    for (const run of runs) if (run.status !== 'running' && store.holdsRunning(run.id)) noteRun(run);
  }

  const loadActions = eachShownInOrder(
    (threadId) => client['action.list']({ threadId }),
    (threadId, { pending, dispatched, questions }) => {
      const conversation = store.of(threadId);
      conversation.actions.set({ pending, dispatched });
      conversation.questions.set(questions);
    },
  );
  const loadCheckpoints = eachShownInOrder(
    (threadId) => client['checkpoint.list']({ threadIds: [threadId] }),
    (threadId, { checkpoints }) => store.of(threadId).checkpoints.set(checkpoints),
  );
  const loadChatCheckpoints = (threadId = store.selected()): Promise<void> => loadCheckpoints(threadId);
  async function loadChatContext(threadId = store.selected()): Promise<void> {
    const conversation = store.of(threadId);
    const isNew = conversation.runs().length === 0;
    conversation.context.set(isNew ? null : await client['thread.context']({ id: threadId }));
  }

  const loadThread = eachShownInOrder(
    (id) => client['thread.get']({ id }),
    (id, { meta, messages, runs }) => {
      // The contract leaves messages open, since only the agents' library knows all their parts.
      store.of(id).show(meta, messages as ThreadMessage[], runs);
      settleEnded(runs);
    },
  );
  async function fill(threadId: string): Promise<void> {
    await loadThread(threadId);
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

  return {
    waiting: waiting.asReadonly(),
    loadWaiting,
    noteRun,
    loadActions,
    loadChatCheckpoints,
    loadChatContext,
    fill,
    catchUp,
    catchUpWithRuns,
  };
}
