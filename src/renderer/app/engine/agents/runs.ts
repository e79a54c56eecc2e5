import { signal } from '@angular/core';
import type { EngineClient, SpendWindow } from '@corvelane/protocol';

const MANY = 200;

export function runs(client: EngineClient) {
  const runsVersion = signal(0);
  return {
    /** Lists of runs read again when it moves. */
    runsVersion: runsVersion.asReadonly(),
    noteRunsChanged: (): void => runsVersion.update((version) => version + 1),
    runById: async (id: string) => (await client['run.get']({ id })).run,
    runDetails: (id: string) => client['run.get']({ id }),
    runsOf: async (agentId: string) => (await client['run.list']({ agentId })).runs,
    allRuns: async () => (await client['run.list']({ limit: MANY })).runs,
    threadsOf: async (agentId?: string) => (await client['thread.list']({ limit: MANY, agentId })).threads,
    cancelRun: async (id: string): Promise<void> => {
      await client['run.cancel']({ id });
    },
    dismissRun: async (id: string): Promise<void> => {
      await client['run.dismiss']({ id });
    },
    spendSummary: (window: SpendWindow) => client['spend.summary']({ window }),
    cloudUsage: (window: SpendWindow) => client['cloud.usage']({ window }),
  };
}
