import { noConnectorTools } from '../connectors/turn-connectors.ts';
import { workspaceTools } from '../tools/index.ts';
import { readMemories } from '../tools/memory/entries.ts';
import type { TurnParts } from './turn-parts.ts';

/** The parts of this build. One that it does not have stands in as one that has nothing to give. */
export const ownParts: TurnParts = {
  workspaceTools,
  readMemories,
  withBuiltInSkills: (skills) => skills,
  invocationLine: () => '',
  skillSandboxTools: () => ({}),
  connectorTools: async () => noConnectorTools(),
  loadToolsTool: () => {
    throw new Error('this build has no connector tools to load');
  },
  markOffers: (messages) => [...messages],
};
