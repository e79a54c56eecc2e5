/*
 * Sums what agents spent in a month, from the remote's figure when it has one and otherwise from
 * the conversations stored here.
 */
import type { ThreadMeta } from '@corvelane/protocol';
import { monthKey } from '@corvelane/protocol/model/agents/costs';
import { unlessUnreadable } from '../records.ts';
import { readRuns } from '../runs.ts';
import type { ThreadState } from '../state.ts';
import { listThreads } from './metas.ts';

export async function monthSpendUsd(threads: ThreadState, agentId: string, at: Date): Promise<number> {
  const everywhere = await threads.remote?.monthSpendUsd(agentId);
  return everywhere ?? (await monthSpendByPersona(threads, [agentId], at)).get(agentId)!;
}

export async function monthSpendByPersona(
  threads: ThreadState,
  agentIds: readonly string[],
  at: Date,
): Promise<Map<string, number>> {
  const spent = new Map(agentIds.map((agentId) => [agentId, 0]));
  for (const meta of await listThreads(threads)) {
    const before = spent.get(meta.agentId);
    // Undefined means an agent that was not asked for; a sum of 0 has to pass.
    if (before === undefined) continue;
    spent.set(meta.agentId, before + (await threadMonthSpendUsd(threads, meta, monthKey(at))));
  }
  return spent;
}

/** What one conversation cost in a month. Only one that spans months needs its runs read. */
export async function threadMonthSpendUsd(threads: ThreadState, meta: ThreadMeta, month: string): Promise<number> {
  const changedThen = meta.updatedAt.startsWith(month);
  if (changedThen && meta.createdAt.startsWith(month)) return meta.costUsd;
  // Asked for March, a conversation last changed in February gives 0, and one begun in February
  // and changed in April has its runs read.
  if (!changedThen && meta.updatedAt < month) return 0;
  const runs = await unlessUnreadable(readRuns(threads, meta.id));
  if (!runs) return meta.costUsd;
  // Runs on a plan are left out because endedMeta keeps them out of costUsd too, so both ways of
  // counting agree.
  return runs
    .filter((run) => run.startedAt.startsWith(month) && run.costStatus !== 'plan')
    .reduce((total, run) => total + run.costUsd, 0);
}
