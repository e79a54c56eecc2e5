import type { InstalledProgram } from '@corvelane/agents/programs/session/plain-session';
import { AGENT_MISSING, RpcError } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';

/** What is asked of a program needs one. */
export async function installed(
  { programs: { host } }: Workspace,
  agentId: ExternalAgentId,
): Promise<InstalledProgram> {
  const executable = await host.executableFor(agentId);
  if (!executable) throw new RpcError(`${agentId} is not installed.`, AGENT_MISSING);
  return { agentId, executable, host };
}

/** Tells the windows, and lets the models that can be picked follow. */
export async function programChanged(
  { engine, models, programs: { underWay } }: Workspace,
  agentId: ExternalAgentId,
): Promise<void> {
  underWay.readings.delete(agentId);
  underWay.versionless.delete(agentId);
  // First the models: windows ask for them as soon as they hear of the change.
  try {
    await models.externalAgentsChanged();
  } catch (error) {
    console.warn(`external agents rebuild skipped after ${agentId} changed`, error);
  }
  engine.events.emit({ type: 'external.changed', agentId });
}
