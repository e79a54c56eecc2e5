/*
 * Tries out an installed program, with a test turn or by asking for its models, and records the
 * outcome in the program state. Both handlers refuse when `installed` finds no executable, and
 * announce a change after the state is written. A test that passes also clears away older
 * downloads.
 */
import { pruneOlderVersions } from '@corvelane/agents/programs/install/install';
import type { EngineHandlers } from '@corvelane/protocol';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';
import { installed, programChanged } from './changes.ts';

export const checkHandlers = (workspace: Workspace) =>
  ({
    async 'external.test'({ agentId }) {
      const { runTestTurn } = await import('@corvelane/agents/programs/session/checks');
      const { ok, message, errorKind, models } = await runTestTurn(await installed(workspace, agentId));
      const signedOut = errorKind === 'auth_missing' || errorKind === 'auth_expired';
      // An empty model list leaves the known models in place. A missing or expired sign-in turns
      // `signedIn` off, but a test that passes does not turn it on.
      await workspace.programs.host.state.patch(agentId, {
        lastTest: { at: new Date().toISOString(), ok, message, errorKind },
        ...(models.length > 0 && { models }),
        ...(signedOut && { signedIn: false }),
      });
      if (ok) await removeReplaced(workspace, agentId);
      await programChanged(workspace, agentId);
      return { ok, message, errorKind, models };
    },
    async 'external.probe'({ agentId }) {
      const { probeModels } = await import('@corvelane/agents/programs/session/checks');
      const verdict = await probeModels(await installed(workspace, agentId));
      // Without models there is nothing to record, so nothing is announced either.
      if (verdict.models.length > 0) {
        await workspace.programs.host.state.patch(agentId, { models: verdict.models });
        await programChanged(workspace, agentId);
      }
      return verdict;
    },
  }) satisfies Partial<EngineHandlers>;

/** Once a build has proved itself, unless a conversation may still start the one before. */
async function removeReplaced({ programs, orchestrator }: Workspace, agentId: ExternalAgentId): Promise<void> {
  const { host, underWay } = programs;
  const { installed: current } = await host.state.entry(agentId);
  // An adopted copy has no older downloads to prune, and an installation or a conversation may
  // still need another version's files.
  if (current?.source !== 'downloaded' || underWay.installs.has(agentId) || orchestrator.isRunningOn(agentId)) return;
  await pruneOlderVersions(host.paths.externalAgentsDir, agentId, current.version);
}
