// What a project did and what it cost is read from its conversations and their runs; nothing of it is kept apart.
import { type ThreadStore, unlessUnreadable } from '@corvelane/agents';
import type { AgentRun, ThreadMeta } from '@corvelane/protocol';
import { monthKey, worstCostStatus } from '@corvelane/protocol/model/agents/costs';

/** A conversation with its runs, the oldest first. */
export interface Conversation {
  readonly meta: ThreadMeta;
  readonly runs: readonly AgentRun[];
}

/** The most recently changed first. */
export const conversationsOf = (threads: ThreadStore, projectId: string): Promise<Conversation[]> =>
  conversationsWhere(threads, (meta) => meta.projectId === projectId);

export const conversationsByProject = async (threads: ThreadStore): Promise<Map<string | undefined, Conversation[]>> =>
  Map.groupBy(
    await conversationsWhere(threads, ({ projectId }) => projectId !== undefined),
    ({ meta }) => meta.projectId,
  );

async function conversationsWhere(threads: ThreadStore, isWanted: (meta: ThreadMeta) => boolean) {
  const found = await Promise.all(
    (await threads.listThreads()).filter(isWanted).map(async (meta) => {
      const runs = await unlessUnreadable(threads.readRuns(meta.id));
      return runs && { meta, runs };
    }),
  );
  return found.filter((conversation) => conversation !== null);
}

/** The copies that agents make of themselves have conversations, too, which nobody handed out. */
export const isThread = ({ meta }: Pick<Conversation, 'meta'>): boolean =>
  meta.projectRole === 'thread' && !meta.hidden;

/** What was said to a coordinator while the project was paused is no run of the project. */
export const runsIn = (conversations: readonly Conversation[]): AgentRun[] =>
  conversations.flatMap(({ meta, runs }) => runs.filter(({ projectId }) => projectId === meta.projectId));

export const isRunning = ({ runs }: Pick<Conversation, 'runs'>): boolean =>
  runs.some(({ status }) => status === 'running');

export const startedIn = (runs: readonly AgentRun[], month: Date): AgentRun[] =>
  runs.filter(({ startedAt }) => startedAt.startsWith(monthKey(month)));

/** What a subscription paid costs nothing here. */
export const costOfRuns = (runs: readonly AgentRun[]) => ({
  costUsd: runs.reduce((sum, { costUsd, costStatus }) => sum + (costStatus === 'plan' ? 0 : costUsd), 0),
  costStatus: worstCostStatus(runs.map(({ costStatus }) => costStatus)),
});
