/*
 * Builds the agent runtime from the parts in `ownParts`.
 */
import { ownParts } from './own-parts.ts';
import { agentRuntime } from './run-agent.ts';

export const ownRuntime = agentRuntime(ownParts);
