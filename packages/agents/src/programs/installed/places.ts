// The folder in which downloaded programs lie, with their private homes.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';

export interface ExternalAgentPaths {
  readonly externalAgentsDir: string;
}

export const codexHome = ({ externalAgentsDir }: ExternalAgentPaths): string => join(externalAgentsDir, 'codex/home');
export const scratchRoot = (agentId: ExternalAgentId, { externalAgentsDir }: ExternalAgentPaths): string =>
  join(externalAgentsDir, agentId, 'scratch');
export const grokHome = ({ externalAgentsDir }: ExternalAgentPaths): string =>
  join(externalAgentsDir, 'grok-build/home');

const PRIVATE_HOMES: Partial<Record<ExternalAgentId, (paths: ExternalAgentPaths) => string>> = {
  codex: codexHome,
  'grok-build': grokHome,
};

/** Every start of a program that keeps its sign-in and settings apart from the person's own calls this first. */
export function ensurePrivateHome(agentId: ExternalAgentId, paths: ExternalAgentPaths): void {
  const home = PRIVATE_HOMES[agentId]?.(paths);
  if (home) mkdirSync(home, { recursive: true });
}
