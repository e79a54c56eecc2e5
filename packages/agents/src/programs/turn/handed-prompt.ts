// What a program is given for a turn: its instructions, the tools, and what the person said.
import type { ToolSet } from 'ai';
import { connectorPromptBlock } from '../../connectors/turn-connectors.ts';
import { createLoopGuard } from '../../runtime/calls/loop-guard.ts';
import { endingOnTime } from '../../runtime/calls/tool-time-limit.ts';
import { noticesFor } from '../../runtime/model/request-messages.ts';
import { prefixesOf } from '../../runtime/prepare/connectors.ts';
import { turnFraming } from '../../runtime/turn/framing.ts';
import { skillsPromptBlock } from '../../skills/sandbox/texts.ts';
import { handedBreakdown } from './handed-breakdown.ts';
import { offeredTools, toolsPromptBlock, type OfferedTool } from './offered-tools.ts';
import { trailingUserText } from './replay.ts';
import type { ExternalTurn } from './turn-state.ts';

export interface Handed {
  readonly tools: ToolSet;
  readonly offered: readonly OfferedTool[];
  readonly systemPrompt: string;
  /** Counts a prompt as a part of the conversation. */
  readonly addPrompt: (prompt: unknown) => void;
}

/** The program's searches for tools, and its prompts, are added to the turn's breakdown as they come. */
export async function handedTo(turn: ExternalTurn): Promise<Handed> {
  const { parts, setup, mirror, spend } = turn;
  const tools = createLoopGuard().wrap(endingOnTime(parts.workspaceTools(setup.context, setup.toolOptions)));
  const offered = await offeredTools(tools);
  const { core, memory } = setup.prompt;
  const index = toolsPromptBlock(offered);
  const skills = skillsPromptBlock(setup.skills);
  const catalog = connectorPromptBlock(setup.connectorTools);
  let conversationChars = 0;
  turn.breakdown = () =>
    handedBreakdown(
      {
        core: joined(core, index),
        memory,
        skills,
        catalog,
        toolChars: new Map(offered.map(({ name, chars }) => [name, chars])),
        loaded: loadedIn(turn),
        conversationChars,
        cacheRead: mirror.usage.cacheRead,
        requests: spend.requests,
      },
      prefixesOf(setup.connectors),
    );
  return {
    tools,
    offered,
    systemPrompt: joined(core, memory, skills, index, catalog),
    addPrompt: (prompt) => void (conversationChars += JSON.stringify(prompt).length),
  };
}

const joined = (...texts: readonly string[]): string => texts.filter(Boolean).join('\n\n');

/** What the session has loaded since it began. */
export const loadedIn = ({ session, mirror }: ExternalTurn): string[] => [
  ...new Set([...(session?.resumed?.loadedTools ?? []), ...mirror.loadedTools]),
];

export interface Question {
  /** Empty for a program that is only to go on. */
  readonly said: string;
  /** It repeats what the conversation ends with. */
  readonly isTrailing: boolean;
  /** Puts around the question what else is to be known at this moment. */
  readonly framed: (said: string) => string;
}

export async function questionOf({ parts, params, identity, setup }: ExternalTurn): Promise<Question> {
  const { store, prompt } = params;
  const messages = await store.readMessages(identity.threadId);
  const repeated = setup.continuing && !prompt ? trailingUserText(messages) : '';
  const { open, closing } = turnFraming(parts, params, setup);
  const notices = noticesFor({ params, identity, setup }, messages).join('\n');
  return {
    said: prompt || repeated,
    isTrailing: repeated !== '',
    framed: (said) => open + joined(said, closing, notices),
  };
}
