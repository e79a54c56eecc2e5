import type { EngineHandlers, PlanLimits, PlanLimitsResult } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';
import { installed } from './changes.ts';

const LIMITS_CACHE_MS = 5 * 60_000;

/** It speaks to programs, for which nobody who has none should wait at the start. */
const reader = () => import('@corvelane/agents/programs/limits/read-limits');

export const limitHandlers = (workspace: Workspace) =>
  ({
    'external.limits': async ({ agentId }) => ({ limits: await limitsOf(workspace, agentId) }),
  }) satisfies Partial<EngineHandlers>;

/** To read them the program must be started, so a reading serves everybody for a while. */
async function limitsOf(workspace: Workspace, agentId: ExternalAgentId): Promise<PlanLimitsResult> {
  const { host, underWay } = workspace.programs;
  const { hasPlanLimits } = await reader();
  const askedAt = new Date();
  if (!hasPlanLimits(agentId)) return { unavailable: 'no_limits_surface' };
  const { installed: program, signedIn, limits: kept } = await host.state.entry(agentId);
  if (!program) return { unavailable: 'not_installed' };
  if (!signedIn) return { unavailable: 'not_signed_in' };
  if (kept && Math.abs(askedAt.getTime() - Date.parse(kept.readAt)) < LIMITS_CACHE_MS) return kept.limits;
  const limits = await (underWay.readings.get(agentId) ?? startReading(workspace, agentId, askedAt.toISOString()));
  return limits ?? { unavailable: 'read_failed' };
}

/** Null when nothing could be read, or when the program changed meanwhile: it may be another account now. */
function startReading(workspace: Workspace, agentId: ExternalAgentId, readAt: string): Promise<PlanLimits | null> {
  const { host, underWay } = workspace.programs;
  const { readings } = underWay;
  const isStillMeant = (): boolean => readings.get(agentId) === reading;
  const reading = installed(workspace, agentId)
    .then(async (program) => (await reader()).readPlanLimits(program))
    .then(async (limits) => {
      if (!limits || !isStillMeant()) return null;
      await host.state.patch(agentId, { limits: { readAt, limits } });
      return limits;
    })
    .finally(() => isStillMeant() && readings.delete(agentId));
  readings.set(agentId, reading);
  return reading;
}
