/*
 * Binds the agent runtime to the standard parts when the module loads.
 */
import { agentRuntime } from './run-agent.ts';
import { standardParts } from './standard-parts.ts';

export const standardRuntime = agentRuntime(standardParts);
