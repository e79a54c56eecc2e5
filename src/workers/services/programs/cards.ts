// What the settings show of each program.
import { existsSync } from 'node:fs';
import { testedRangeFor } from '@corvelane/agents/programs/installed/pins';
import {
  EXTERNAL_AGENT_IDS,
  type ExternalAgentCard,
  type ExternalAgentEntry,
  type ExternalAgentId,
} from '@corvelane/protocol/model/agents/external-agents';
import { RunErrorKind } from '@corvelane/protocol/model/threads/runs';
import type { Workspace } from '../../workspace/workspace.ts';
import { programChanged } from './changes.ts';

/**
 * Without `detect` nothing is searched for, so the cards lack `detected` and an adopted copy keeps
 * the version last recorded. One card that fails makes the whole answer fail.
 */
export const cardsOf = async (workspace: Workspace, detect: boolean): Promise<{ agents: ExternalAgentCard[] }> => ({
  agents: await Promise.all(EXTERNAL_AGENT_IDS.map((id) => cardOf(workspace, id, detect))),
});

type Detected = ExternalAgentCard['detected'] | null;

async function cardOf(workspace: Workspace, id: ExternalAgentId, detect: boolean): Promise<ExternalAgentCard> {
  // A failed search counts as no copy found, so the card still appears with what the state knows.
  const [entry, detected] = await Promise.all([
    entryOf(workspace, id),
    detect ? detectedCopy(workspace, id).catch(() => null) : null,
  ]);
  // The version is followed first and the patched entry passed on, so a copy the person updated
  // shows its new version on this same card.
  return cardFor(id, await followAdoptedVersion(workspace, id, entry, detected), detected);
}

async function detectedCopy({ programs: { host, underWay } }: Workspace, id: ExternalAgentId): Promise<Detected> {
  const { detectInstalledCopy } = await import('@corvelane/agents/programs/installed/detect');
  return detectInstalledCopy(id, host.paths, { signal: underWay.ending });
}

/** Somebody may have removed the program's files: then all that was known of it is forgotten. */
async function entryOf(workspace: Workspace, id: ExternalAgentId): Promise<ExternalAgentEntry> {
  const { host, underWay } = workspace.programs;
  const entry = await host.state.entry(id);
  // An installation may just be replacing them.
  if (!entry.installed || underWay.installs.has(id) || existsSync(entry.installed.path)) return entry;
  // The entry goes before the change is told, because windows may ask again at once. It is then
  // read anew, so the card shows what remains.
  await host.state.remove(id);
  await programChanged(workspace, id);
  return host.state.entry(id);
}

/** The person updates their own copy as they like. */
async function followAdoptedVersion(
  { programs: { host } }: Workspace,
  id: ExternalAgentId,
  entry: ExternalAgentEntry,
  detected: Detected,
): Promise<ExternalAgentEntry> {
  const { installed } = entry;
  // A downloaded program keeps its recorded version, and a copy at another path is not the one
  // adopted. Without a search `detected` is null and the entry stays as it is.
  if (installed?.source !== 'installed' || detected?.path !== installed.path) return entry;
  const { version } = detected;
  if (version === installed.version) return entry;
  // With 0.150.0 recorded and 0.152.0 found at the same path, both version fields become 0.152.0.
  return host.state.patch(id, { installed: { ...installed, version, programVersion: version } });
}

async function cardFor(id: ExternalAgentId, entry: ExternalAgentEntry, detected: Detected): Promise<ExternalAgentCard> {
  const { installed, available, update, lastTest, signedIn, account, plan, models } = entry;
  // An error kind that the schema does not know becomes undefined, where a parse that throws would
  // fail the card.
  const errorKind = RunErrorKind.safeParse(lastTest?.errorKind).data;
  const downloadBytes = available?.tarballBytes;
  return {
    id,
    signedIn,
    ...(account !== undefined && { account }),
    ...(plan !== undefined && { plan }),
    models,
    ...(installed && { installed }),
    ...(detected && { detected }),
    ...(downloadBytes !== undefined && { downloadBytes }),
    ...(lastTest && { lastTest: { ...lastTest, errorKind } }),
    ...(installed && update && (await isNewer(update, installed)) && { update: offered(id, update) }),
  };
}

/**
 * Compares package versions, which may differ from the program version that `offered` shows.
 */
async function isNewer(update: { version: string }, installed: { version: string }): Promise<boolean> {
  const { isNewerRelease } = await import('@corvelane/agents/programs/install/versions');
  return isNewerRelease(update.version, installed.version);
}

/** The person knows the program's version, not that of the package it comes in. */
const offered = (
  id: ExternalAgentId,
  { programVersion, tarballBytes, supported }: NonNullable<ExternalAgentEntry['update']>,
): ExternalAgentCard['update'] => ({
  version: programVersion,
  ...(tarballBytes !== undefined && { tarballBytes }),
  supported,
  range: testedRangeFor(id),
});
