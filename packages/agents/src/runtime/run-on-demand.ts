import type { AgentRuntime } from './agent-runtime.ts';

/** Turns bring the model library and all tools with them, which the engine's start does not wait for. */
export const runAgentOnDemand: AgentRuntime['runAgent'] = async (params) => {
  const { standardRuntime } = await import('./standard-runtime.ts');
  return standardRuntime.runAgent(params);
};
