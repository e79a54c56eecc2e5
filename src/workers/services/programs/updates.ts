// What the package registry has for each program.
import { resolveBinaryFromRegistry, type RegistryOffer } from '@corvelane/agents/programs/install/offer';
import { registryOrigin } from '@corvelane/agents/programs/install/registry-origin';
import { readProgramVersion } from '@corvelane/agents/programs/installed/detect';
import { layoutFor, platformKey, testedRangeFor } from '@corvelane/agents/programs/installed/pins';
import { AGENT_MISSING, RpcError } from '@corvelane/protocol';
import type {
  ExternalAgentEntry,
  ExternalAgentId,
  ExternalInstalled,
} from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';

/**
 * An answer from the registry holds for a day, a failure for ten minutes. The first is counted
 * from the stored `checkedAt` and outlives a restart, the second from memory only.
 */
const UPDATE_CHECK_INTERVAL_MS = 24 * 60 * 60_000;
const UPDATE_RETRY_MS = 10 * 60_000;

/**
 * Refuses a platform without a layout before anything is asked of the registry. The caller's
 * signal is passed on, so the request can be given up when the engine ends.
 */
export async function offerOf(agentId: ExternalAgentId, signal: AbortSignal): Promise<RegistryOffer> {
  const layout = layoutFor(agentId);
  if (!layout) throw new RpcError(`Corvelane has no ${agentId} download for this platform.`, AGENT_MISSING);
  const origin = await registryOrigin();
  const testedRange = testedRangeFor(agentId);
  return resolveBinaryFromRegistry({ agentId, origin, platform: platformKey(), testedRange, layout, signal });
}

/** Keeps what it finds for the cards. A registry that cannot be asked is only logged. */
export async function checkForUpdate(workspace: Workspace, agentId: ExternalAgentId, force: boolean): Promise<void> {
  const { host, underWay } = workspace.programs;
  const entry = await host.state.entry(agentId);
  // The person looks after a copy of their own.
  if (entry.installed?.source === 'installed') return;
  if (entry.installed) await noteProgramVersion(workspace, agentId, entry.installed, entry.update);
  // An installed program keeps its last check under `update`, one that is not installed under
  // `available`. Without a record the empty string parses to NaN, and no comparison with NaN is
  // true, so it counts as not asked.
  const checkedAt = Date.parse((entry.installed ? entry.update : entry.available)?.checkedAt ?? '');
  // The distance counts in both directions: after the clock is set back, a time two days ahead is
  // as stale as one two days ago, and does not block checks until it is reached.
  const isRecent = (at: number | undefined, ms: number): boolean => Math.abs(Date.now() - (at ?? NaN)) < ms;
  const wasAsked =
    isRecent(checkedAt, UPDATE_CHECK_INTERVAL_MS) || isRecent(underWay.unreachable.get(agentId), UPDATE_RETRY_MS);
  // `force` passes over the waiting times but not over a missing layout, which would otherwise be
  // noted below as a registry failure.
  if ((wasAsked && !force) || !layoutFor(agentId)) return;
  try {
    const found = await offerOf(agentId, underWay.ending);
    underWay.unreachable.delete(agentId);
    await keepOffer(workspace, agentId, found);
  } catch (error) {
    underWay.unreachable.set(agentId, Date.now());
    console.warn(`[external_update_check_failed] ${agentId}`, error);
  }
}

async function keepOffer(
  { programs: { host } }: Workspace,
  agentId: ExternalAgentId,
  { build, latest }: RegistryOffer,
): Promise<void> {
  const checkedAt = new Date().toISOString();
  const tarballBytes = build?.tarballBytes;
  // Spreading `false` adds no key, so an unknown size is left out of the record.
  const size = tarballBytes !== undefined && { tarballBytes };
  // Meanwhile it may have been installed, or removed.
  const { installed } = await host.state.entry(agentId);
  if (!installed) {
    await host.state.patch(agentId, { available: { checkedAt, ...size } });
    return;
  }
  // Without a build that can be used, the latest release is still recorded, with `supported`
  // false, so the cards can tell of it.
  const found = build ?? latest;
  if (!found) throw new Error(`The registry has no release of ${agentId}`);
  const { version, programVersion } = found;
  const update = { checkedAt, version, programVersion, supported: build !== null, ...size };
  await host.state.patch(agentId, { update });
}

/** Records written before the program's own version was kept lack it. */
async function noteProgramVersion(
  { programs: { host, underWay } }: Workspace,
  agentId: ExternalAgentId,
  installed: ExternalInstalled,
  update: ExternalAgentEntry['update'],
): Promise<void> {
  // A program that gave no version is not started again for it while this process runs.
  if (installed.programVersion !== undefined || underWay.versionless.has(agentId)) return;
  // An update record of the same version already holds the answer, which saves starting the
  // program.
  const programVersion =
    update?.version === installed.version
      ? update.programVersion
      : await readProgramVersion(agentId, host.paths, installed.path, { signal: underWay.ending });
  if (programVersion) await host.state.patch(agentId, { installed: { ...installed, programVersion } });
  else underWay.versionless.add(agentId);
}
