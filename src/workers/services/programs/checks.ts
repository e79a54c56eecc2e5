import type { InstalledProgram } from '@corvelane/agents/programs/plain-session';
import { AGENT_MISSING, RpcError, type EngineHandlers } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';

export const checkHandlers = (workspace: Workspace) =>
  ({
    async 'external.test'({ agentId }) {
      const { runTestTurn } = await import('@corvelane/agents/programs/checks');
      const { ok, message, errorKind, models } = await runTestTurn(await installed(workspace, agentId));
      const signedOut = errorKind === 'auth_missing' || errorKind === 'auth_expired';
      await workspace.programs.host.state.patch(agentId, {
        lastTest: { at: new Date().toISOString(), ok, message, errorKind },
        ...(models.length > 0 && { models }),
        ...(signedOut && { signedIn: false }),
      });
      await programChanged(workspace, agentId);
      return { ok, message, errorKind, models };
    },
    async 'external.probe'({ agentId }) {
      const { probeModels } = await import('@corvelane/agents/programs/checks');
      const verdict = await probeModels(await installed(workspace, agentId));
      if (verdict.models.length > 0) {
        await workspace.programs.host.state.patch(agentId, { models: verdict.models });
        await programChanged(workspace, agentId);
      }
      return verdict;
    },
  }) satisfies Partial<EngineHandlers>;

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
export async function programChanged({ engine, models }: Workspace, agentId: ExternalAgentId): Promise<void> {
  engine.events.emit({ type: 'external.changed', agentId });
  await models.externalAgentsChanged();
}
