import { markOffers } from '../actions/offers.ts';
import { loadToolsTool } from '../connectors/prompt/load-tools.ts';
import { connectorTools } from '../connectors/tools/tools-of-turn.ts';
import { withBuiltInSkills } from '../skills/built-in/index.ts';
import { skillSandboxTools } from '../skills/sandbox/index.ts';
import { invocationLine } from '../skills/sandbox/texts.ts';
import { workspaceTools } from '../tools/index.ts';
import { readMemories } from '../tools/memory/entries.ts';
import { timeSentence } from './turn/time-sentence.ts';
import type { TurnParts } from './turn/turn-parts.ts';

/** The parts of this build. One that it does not have stands in as one that has nothing to give. */
export const standardParts: TurnParts = {
  workspaceTools,
  readMemories,
  withBuiltInSkills,
  invocationLine,
  skillSandboxTools,
  connectorTools,
  loadToolsTool,
  markOffers,
  timeSentence,
};
