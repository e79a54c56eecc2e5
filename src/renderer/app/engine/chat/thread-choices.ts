import type { EngineClient, RunsOn } from '@corvelane/protocol';
import type { ConversationStore } from './conversation-store.ts';

/** What a person lets the agent of one conversation use, and where it runs. */
export const threadChoices = (client: EngineClient, store: ConversationStore) => ({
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
});
