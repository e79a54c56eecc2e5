import { computed, type Signal } from '@angular/core';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { ConversationState } from './conversation.ts';
import type { ConversationStore } from './conversation-store.ts';

export type ChatView = ReturnType<typeof chatView>;
/** The agent that a screen offers for a new conversation. */
export type AgentChoice = () => string | null;

/** What a chat shows of whichever conversation is chosen. */
export function chatView(
  store: ConversationStore,
  agentChoice: Signal<AgentChoice | null>,
  chosen: () => ConversationState,
) {
  const of = <T>(read: (conversation: ConversationState) => T): Signal<T> => computed(() => read(chosen()));
  return {
    threadId: of(({ id }) => id),
    agentId: of(({ agentId }) => agentId() ?? agentChoice()?.() ?? ASSISTANT_ID),
    writtenAs: of(({ writtenAs }) => writtenAs()),
    messages: of(({ messages }) => messages()),
    live: of(({ live }) => live()),
    run: of(({ run }) => run()),
    runs: of(({ runs }) => runs()),
    busy: of((conversation) => store.isBusy(conversation)),
    actions: of(({ actions }) => actions()),
    questions: of(({ questions }) => questions()),
    modelRef: of(({ modelRef }) => modelRef()),
    connectorsOff: of(({ connectorsOff }) => connectorsOff()),
    webOff: of(({ webOff }) => webOff()),
    scopeFolders: of(({ scopeFolders }) => scopeFolders()),
    runsOn: of(({ runsOn }) => runsOn()),
    checkpoints: of(({ checkpoints }) => checkpoints()),
    compacting: of(({ compacting }) => compacting()),
    context: of(({ context }) => context()),
    sendError: of(({ sendError }) => sendError()),
    sendErrorCode: of(({ sendErrorCode }) => sendErrorCode()),
    waitingNote: of(({ waitingNote }) => waitingNote()),
    setModelRef: (modelRef: string): void => chosen().choose({ modelRef }),
  };
}
