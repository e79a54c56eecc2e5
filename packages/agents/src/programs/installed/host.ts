import { mkdirSync } from 'node:fs';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { installedAdapter } from './adapter-entry.ts';
import { adapterFor } from './pins.ts';
import type { ExternalAgentPaths } from './places.ts';
import { ExternalAgentsStateStore } from './state-store.ts';

/** What everything that installs, signs in, tests or runs one of the vendors' programs works through. */
export interface ExternalAgentsHost {
  readonly paths: ExternalAgentPaths;
  readonly state: ExternalAgentsStateStore;
  readonly workspaceRoot: string;
  readonly appVersion: string;
  /** Runs the adapters. */
  readonly nodeExecPath: string;
  /** The script of the agent's adapter; null for a program that needs none. */
  adapterEntry(agentId: ExternalAgentId): string | null;
  /** The recorded copy. Whether it is still there shows when it is started. */
  executableFor(agentId: ExternalAgentId): Promise<string | null>;
}

interface HostFacts {
  readonly externalAgentsDir: string;
  readonly workspaceRoot: string;
  readonly nodeExecPath: string;
  readonly appVersion: string;
  /** Finds the script of an adapter's package. */
  readonly resolveAdapter?: (packageName: string) => string | null;
}

export function createExternalAgentsHost(facts: HostFacts): ExternalAgentsHost {
  const { externalAgentsDir, workspaceRoot, nodeExecPath, appVersion, resolveAdapter = installedAdapter } = facts;
  mkdirSync(externalAgentsDir, { recursive: true });
  const state = new ExternalAgentsStateStore(`${externalAgentsDir}.json`);
  return {
    paths: { externalAgentsDir },
    state,
    workspaceRoot,
    appVersion,
    nodeExecPath,
    adapterEntry(agentId) {
      const packageName = adapterFor(agentId);
      if (!packageName) return null;
      const entry = resolveAdapter(packageName);
      // Without a script, Node would wait for one.
      if (!entry) throw new Error(`Corvelane is not complete: ${packageName} is missing. Install it again.`);
      return entry;
    },
    executableFor: async (agentId) => (await state.entry(agentId)).installed?.path ?? null,
  };
}
