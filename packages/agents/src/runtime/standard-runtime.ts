import { standardParts } from './standard-parts.ts';
import { agentRuntime } from './run-agent.ts';

export const standardRuntime = agentRuntime(standardParts);
