// What a workspace's runs in the cloud were charged.
import { WorkspaceUsage, type RunUsage, type UsageTotals } from '@corvelane/protocol/model/cloud/ai-usage';
import { Instant } from '@corvelane/protocol/util/schema';
import { openWorkspace } from './access.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { RUN_TOKENS } from './runs.ts';
import type { Cloud } from './state.ts';

const KINDS = ['input', 'output', 'cacheRead', 'cacheWrite'] as const;

/**
 * Sums the cloud's whole total and, with one agent's runs, that agent's share. An empty list gives
 * zeros throughout.
 */
function totalOf(runs: readonly UsageTotals[]): UsageTotals {
  const sum = (of: (run: UsageTotals) => number): number => runs.reduce((total, run) => total + of(run), 0);
  // The names are bound by position, so they must stand in the order of KINDS; swapping two
  // entries there would swap their counts.
  const [input, output, cacheRead, cacheWrite] = KINDS.map((kind) => sum(({ tokens }) => tokens[kind]));
  return {
    costUsd: sum(({ costUsd }) => costUsd),
    ownKeyCostUsd: sum(({ ownKeyCostUsd }) => ownKeyCostUsd),
    tokens: { input: input!, output: output!, cacheRead: cacheRead!, cacheWrite: cacheWrite! },
    runs: runs.length,
  };
}

export const usageRoutes = (cloud: Cloud): Route[] => [
  route('GET /api/workspaces/:id/usage', { answer: WorkspaceUsage }, ({ params, query, person }) => {
    const workspace = openWorkspace(cloud, person, params['id']);
    // A bound that is absent or does not parse refuses the whole request before any run is looked
    // at.
    const [from, to] = ['from', 'to'].map((key) => Instant.safeParse(query.get(key)).data ?? refuse('INVALID_REQUEST'));
    const runs = [...cloud.runs.values()].flatMap(({ id, record, ownKey, workspace: where }): RunUsage[] => {
      const { agentId, costUsd, startedAt: firstAt, endedAt: lastAt } = record;
      // Left out are other workspaces' runs and those that have not ended. The start alone decides
      // about the period, with both bounds included: a run begun just before its end counts even
      // if it finished later.
      if (where !== workspace || !lastAt || firstAt < from! || firstAt > to!) return [];
      // A run that cost 2 counts as 0 charged and 2 on the own key, or the other way round without
      // one.
      const [charged, own] = ownKey ? [0, costUsd] : [costUsd, 0];
      const spent = { costUsd: charged, ownKeyCostUsd: own, tokens: RUN_TOKENS, runs: 1 };
      return [{ ...spent, runId: id, agentId, requests: 1, firstAt, lastAt }];
    });
    const agents = [...Map.groupBy(runs, ({ agentId }) => agentId)];
    return {
      from: from!,
      to: to!,
      total: totalOf(runs),
      agents: agents.map(([agentId, theirs]) => ({ ...totalOf(theirs), agentId })),
      runs,
    };
  }),
];
