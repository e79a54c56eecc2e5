import { noConnectorTools } from '../connectors/turn-connectors.ts';
import { INVALID_CALL_NAME, invalidCallTool } from '../tools/invalid-call.ts';
import type { TurnParts } from './turn-parts.ts';

/** The parts of this build. One that it does not have stands in as one that has nothing to give. */
export const ownParts: TurnParts = {
  workspaceTools: (_, { skillTools, connectorTools, loadTools }) => ({
    ...skillTools,
    ...connectorTools,
    ...(loadTools && { load_tools: loadTools }),
    [INVALID_CALL_NAME]: invalidCallTool,
  }),
  readMemories: async () => [],
  withBuiltInSkills: (skills) => skills,
  invocationLine: () => '',
  skillSandboxTools: () => ({}),
  connectorTools: async () => noConnectorTools(),
  loadToolsTool: () => {
    throw new Error('this build has no connector tools to load');
  },
  markOffers: (messages) => [...messages],
};
