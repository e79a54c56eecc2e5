/*
 * Maps each external agent id to its vendor object; the Record type stops the build when an id has
 * no entry here.
 */
import type { ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { claudeAgent } from './claude-agent.ts';
import { codex } from './codex.ts';
import { grokBuild } from './grok-build.ts';
import type { ExternalVendor } from './vendor.ts';

const VENDORS: Readonly<Record<ExternalAgentId, ExternalVendor>> = {
  'claude-agent': claudeAgent,
  codex,
  'grok-build': grokBuild,
};

export const vendorFor = (agentId: ExternalAgentId): ExternalVendor => VENDORS[agentId];
