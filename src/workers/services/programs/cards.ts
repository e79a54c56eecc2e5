// What the settings show of each program.
import { existsSync } from 'node:fs';
import { detectInstalledCopy } from '@corvelane/agents/programs/detect';
import { isNewerRelease } from '@corvelane/agents/programs/install/versions';
import { testedRangeFor } from '@corvelane/agents/programs/pins';
import type { EngineHandlers } from '@corvelane/protocol';
import {
  EXTERNAL_AGENT_IDS,
  type ExternalAgentCard,
  type ExternalAgentEntry,
  type ExternalAgentId,
} from '@corvelane/protocol/model/agents/external-agents';
import { RunErrorKind } from '@corvelane/protocol/model/threads/runs';
import type { Workspace } from '../../workspace/workspace.ts';
import { programChanged } from './changes.ts';
import { checkForUpdate } from './updates.ts';

export const cardHandlers = (workspace: Workspace) =>
  ({
    'external.state': ({ detect = false }) => cardsOf(workspace, detect),
    async 'external.checkUpdates'({ force }) {
      await Promise.all(EXTERNAL_AGENT_IDS.map((id) => checkForUpdate(workspace, id, force)));
      return cardsOf(workspace, true);
    },
  }) satisfies Partial<EngineHandlers>;

const cardsOf = async (workspace: Workspace, detect: boolean): Promise<{ agents: ExternalAgentCard[] }> => ({
  agents: await Promise.all(EXTERNAL_AGENT_IDS.map((id) => cardOf(workspace, id, detect))),
});

type Detected = ExternalAgentCard['detected'] | null;

async function cardOf(workspace: Workspace, id: ExternalAgentId, detect: boolean): Promise<ExternalAgentCard> {
  const { host, underWay } = workspace.programs;
  const [entry, detected] = await Promise.all([
    entryOf(workspace, id),
    detect ? detectInstalledCopy(id, host.paths, { signal: underWay.ending }).catch(() => null) : null,
  ]);
  return cardFor(id, await followAdoptedVersion(workspace, id, entry, detected), detected);
}

/** Somebody may have removed the program's files: then all that was known of it is forgotten. */
async function entryOf(workspace: Workspace, id: ExternalAgentId): Promise<ExternalAgentEntry> {
  const { host, underWay } = workspace.programs;
  const entry = await host.state.entry(id);
  // An installation may just be replacing them.
  if (!entry.installed || underWay.installs.has(id) || existsSync(entry.installed.path)) return entry;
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
  if (installed?.source !== 'installed' || detected?.path !== installed.path) return entry;
  const { version } = detected;
  if (version === installed.version) return entry;
  return host.state.patch(id, { installed: { ...installed, version, programVersion: version } });
}

function cardFor(id: ExternalAgentId, entry: ExternalAgentEntry, detected: Detected): ExternalAgentCard {
  const { installed, available, update, lastTest, signedIn, account, plan, models } = entry;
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
    ...(installed && update && isNewerRelease(update.version, installed.version) && { update: offered(id, update) }),
  };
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
