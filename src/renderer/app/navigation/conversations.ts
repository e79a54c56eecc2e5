import { computed, signal } from '@angular/core';
import { isRefusal } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import type { Engine } from '../engine/engine.ts';
import { errorSentence } from '../failure-sentences.ts';

interface Around {
  engine: Pick<Engine, 'personas' | 'newChat' | 'loadThread' | 'runById'>;
  rememberAgent: (agentId: string) => void;
  allowLeave: () => Promise<boolean>;
  /** A conversation takes its time to read, in which the person may go on elsewhere. */
  expectFocus: () => void;
  showChat: () => void;
  toastError: (message: string) => void;
}

/** The agent to talk to, and the conversations that other screens lead to. */
export function conversations({ engine, rememberAgent, allowLeave, expectFocus, showChat, toastError }: Around) {
  const chosenAgentId = signal<string>(ASSISTANT_ID);
  /** An agent that is gone gives way to the assistant. */
  const activeAgentId = computed(() => {
    const ids = engine.personas().map(({ id }) => id);
    const wished = [chosenAgentId(), ASSISTANT_ID];
    return wished.find((id) => ids.includes(id)) ?? ids[0] ?? chosenAgentId();
  });

  function pickAgent(id: string): void {
    if (id === activeAgentId()) return;
    chosenAgentId.set(id);
    engine.newChat();
    rememberAgent(id);
  }
  async function openThread(threadId: string, agentId: string): Promise<boolean> {
    if (!(await allowLeave())) return false;
    expectFocus();
    pickAgent(agentId);
    try {
      await engine.loadThread(threadId);
      return true;
    } catch (error) {
      if (!isRefusal(error, 'thread_unreadable')) throw error;
      toastError(errorSentence(error));
      return false;
    }
  }
  async function openThreadChat(threadId: string, agentId: string): Promise<void> {
    if (await openThread(threadId, agentId)) showChat();
  }

  return {
    chosenAgentId: chosenAgentId.asReadonly(),
    activeAgentId,
    pickAgent,
    setActiveAgent: pickAgent,
    openThread,
    openThreadChat,
    openRun: async (runId: string): Promise<void> => {
      const { threadId, agentId } = await engine.runById(runId);
      await openThreadChat(threadId, agentId);
    },
  };
}
