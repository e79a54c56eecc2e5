import { agentFamily } from './families/agents.ts';
import { settingsFamily } from './families/settings.ts';
import { skillFamily } from './families/skills.ts';
import type { HandlerFamily } from './workspace.ts';

/** What windows can ask for beyond the engine itself. Of two answers to one method the later one counts. */
export const ownFamilies: readonly HandlerFamily[] = [settingsFamily, agentFamily(), skillFamily];
