/*
 * Installs programs, from the registry or by adopting a copy already on the computer, and removes
 * them again. An installation is entered in `underWay.installs` with its abort controller, which
 * is how a second request is refused, a cancel reaches the work and a removal knows to wait. Both
 * ways of installing end in the same steps: the state is patched, the sign-in recorded, and the
 * change announced. Progress goes out as events while a download runs.
 */
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { installFromRegistry, type DownloadProgress } from '@corvelane/agents/programs/install/install';
import { isNewerRelease } from '@corvelane/agents/programs/install/versions';
import { detectInstalledCopy } from '@corvelane/agents/programs/installed/detect';
import { testedRangeFor } from '@corvelane/agents/programs/installed/pins';
import { AGENT_MISSING, type EngineHandlers, RpcError } from '@corvelane/protocol';
import {
  AGENT_BUSY,
  INSTALL_CANCELLED,
  NO_SUPPORTED_BUILD,
  REGISTRY_UNREACHABLE,
} from '@corvelane/protocol/ipc/refusal-codes';
import type {
  ExternalAgentId,
  ExternalBinary,
  ExternalInstalled,
} from '@corvelane/protocol/model/agents/external-agents';
import type { Workspace } from '../../workspace/workspace.ts';
import { programChanged } from './changes.ts';
import { recordSignIn } from './sign-ins.ts';
import { offerOf } from './updates.ts';

const PROGRESS_INTERVAL_MS = 250;
/** Holds the sign-in at the vendor, which a removal leaves. */
const VENDOR_LOGIN_DIR = 'home';

type Source = 'download' | 'update' | 'installed';

export const installHandlers = (workspace: Workspace) =>
  ({
    async 'external.install'({ agentId, source }) {
      const { installs } = workspace.programs.underWay;
      if (installs.has(agentId)) throw new RpcError(`${agentId} is already installing.`, AGENT_BUSY);
      const cancelled = new AbortController();
      // Nothing is awaited between the check above and the entry below, so two requests for one
      // program cannot both get through.
      const work = install(workspace, agentId, source, cancelled.signal);
      installs.set(agentId, { work, cancelled });
      try {
        return { installed: await work };
      } catch (error) {
        // An abort can surface as various errors, even as an unreachable registry, so the signal
        // is asked before the error is looked at.
        if (cancelled.signal.aborted) throw new RpcError('The installation was cancelled.', INSTALL_CANCELLED);
        console.warn(`[external_install_failed] ${agentId}`, error);
        throw error;
      } finally {
        // Success, failure and cancelling all free the program for the next installation or
        // removal.
        installs.delete(agentId);
      }
    },
    'external.installCancel'({ agentId }) {
      // Does nothing when no installation runs. It does not wait for the end either: the pending
      // `external.install` reports that by rejecting.
      workspace.programs.underWay.installs.get(agentId)?.cancelled.abort();
      return {};
    },
    async 'external.remove'({ agentId }) {
      const { host, underWay } = workspace.programs;
      const refuse = (why: string): never => {
        throw new RpcError(`${agentId} is ${why}`, AGENT_BUSY);
      };
      // These checks come before the first file is deleted, so a refused removal leaves the
      // program as it was.
      if (underWay.installs.has(agentId)) refuse('installing.');
      if (workspace.orchestrator.isRunningOn(agentId)) refuse('running a conversation; stop it first.');
      if (underWay.signIns.has(agentId)) refuse('signing in; cancel that first.');
      await removeFiles(join(host.paths.externalAgentsDir, agentId));
      await host.state.remove(agentId);
      await programChanged(workspace, agentId);
      return {};
    },
  }) satisfies Partial<EngineHandlers>;

async function install(
  workspace: Workspace,
  agentId: ExternalAgentId,
  source: Source,
  signal: AbortSignal,
): Promise<ExternalInstalled> {
  const { host } = workspace.programs;
  const installed = await (source === 'installed'
    ? adopt(workspace, agentId, signal)
    : download(workspace, agentId, source, signal));
  // Offers and limits were read for the copy before, so they are set to undefined along with the
  // new entry.
  await host.state.patch(agentId, { installed, update: undefined, available: undefined, limits: undefined });
  const { signedIn } = await host.state.entry(agentId);
  await recordSignIn(workspace, { agentId, executable: installed.path, host }, signedIn);
  await programChanged(workspace, agentId);
  return installed;
}

/**
 * Copies no files: the entry points to the person's own program. No package wraps it, so its one
 * version serves as both `version` and `programVersion`.
 */
async function adopt(
  { programs: { host } }: Workspace,
  agentId: ExternalAgentId,
  signal: AbortSignal,
): Promise<ExternalInstalled> {
  const found = await detectInstalledCopy(agentId, host.paths, { signal });
  if (found) return { ...found, programVersion: found.version, source: 'installed' };
  throw new RpcError(`No copy of ${agentId} inside the tested range was found on this computer.`, AGENT_MISSING);
}

async function download(
  { engine, programs: { host } }: Workspace,
  agentId: ExternalAgentId,
  source: Source,
  signal: AbortSignal,
): Promise<ExternalInstalled> {
  const build = await buildToInstall(agentId, signal);
  const { installed } = await host.state.entry(agentId);
  // An update from 0.151.0 to 0.151.0 is refused, but a plain download of the same version goes
  // ahead. With nothing installed, an update works like a download.
  if (source === 'update' && installed && !isNewerRelease(build.version, installed.version)) {
    throw new RpcError(`No newer ${agentId} that this build supports is waiting.`, NO_SUPPORTED_BUILD);
  }
  const onProgress = throttleProgress((progress) =>
    engine.events.emit({ type: 'external.progress', agentId, ...progress }),
  );
  return installFromRegistry({ agentId, build, root: host.paths.externalAgentsDir, signal, onProgress });
}

async function buildToInstall(agentId: ExternalAgentId, signal: AbortSignal): Promise<ExternalBinary> {
  const { build } = await offerOf(agentId, signal).catch((cause: unknown) => {
    const unreachable = new RpcError(`The package registry did not answer for ${agentId}.`, REGISTRY_UNREACHABLE);
    // Refusals that already have a code pass unchanged. Anything else becomes an unreachable
    // registry and keeps the original error as its cause.
    throw cause instanceof RpcError ? cause : Object.assign(unreachable, { cause });
  });
  if (build) return build;
  const range = testedRangeFor(agentId);
  throw new RpcError(`The registry offers no ${agentId} build inside ${range} for this platform.`, NO_SUPPORTED_BUILD);
}

/** Lets through what a person can follow, and the end once. */
function throttleProgress(tell: (progress: DownloadProgress) => void): (progress: DownloadProgress) => void {
  // Minus infinity lets the first report through, whatever the clock says.
  let last = -Infinity;
  let complete = false;
  return (progress) => {
    const now = performance.now();
    const isComplete = progress.receivedBytes >= progress.totalBytes;
    // Reports at 0, 100 and 260 ms pass, are dropped and pass. A complete one at 300 ms passes
    // despite the short gap, and later ones are dropped.
    if (complete || (!isComplete && now - last < PROGRESS_INTERVAL_MS)) return;
    complete = isComplete;
    last = now;
    tell(progress);
  };
}

async function removeFiles(folder: string): Promise<void> {
  // A missing folder reads as empty, so removing a program without files still succeeds.
  const entries = await readdir(folder).catch(() => []);
  const removed = entries.filter((name) => name !== VENDOR_LOGIN_DIR);
  await Promise.all(removed.map((name) => rm(join(folder, name), { recursive: true, force: true })));
  // With a version folder and `home` inside, one of two entries is removed and the folder stays.
  // Without `home` the counts match and the folder goes too.
  if (removed.length === entries.length) await rm(folder, { recursive: true, force: true });
}
