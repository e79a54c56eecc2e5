import { markOffers } from '../actions/offers.ts';
import { noConnectorTools } from '../connectors/turn-connectors.ts';
import { withBuiltInSkills } from '../skills/built-in/index.ts';
import { skillSandboxTools } from '../skills/sandbox/index.ts';
import { invocationLine } from '../skills/sandbox/texts.ts';
import { workspaceTools } from '../tools/index.ts';
import { readMemories } from '../tools/memory/entries.ts';
import type { TurnParts } from './turn/turn-parts.ts';

/** The parts of this build. One that it does not have stands in as one that has nothing to give. */
export const ownParts: TurnParts = {
  workspaceTools,
  readMemories,
  withBuiltInSkills,
  invocationLine,
  skillSandboxTools,
  connectorTools: async () => noConnectorTools(),
  loadToolsTool: () => {
    throw new Error('this build has no connector tools to load');
  },
  markOffers,
};
