/*
 * Builds the tools of a turn on a workplace's client and lets a test call them by name, with no
 * model in between.
 */
import type { ToolSetOptions } from '../../runtime/calls/tool-set-options.ts';
import type { Workplace } from '../../runtime/test/workplace.ts';
import type { ToolContext } from '../context.ts';
import { workspaceTools } from '../index.ts';
import { contextWith, type Facts } from './context-with.ts';

/** Options of an ordinary turn. */
export const options = (wish: Partial<ToolSetOptions> = {}): ToolSetOptions => ({
  model: { id: 'scripted' },
  toolFamilyOverrides: {},
  subagent: false,
  spawnDepth: 0,
  ancestorIds: ['agt_a'],
  ...wish,
});

export interface ToolsAtHand {
  readonly context: ToolContext;
  /** Calls a tool as a model would, past its approval. */
  readonly use: (name: string, input?: object, toolCallId?: string) => Promise<unknown>;
}

/** The tools of one turn in a real folder. */
export function toolsAt(
  { client }: Pick<Workplace, 'client'>,
  facts: Facts = {},
  wish?: Partial<ToolSetOptions>,
): ToolsAtHand {
  // An engine among the facts replaces the client. The same object goes to the tools and back to
  // the test, which can then look at what a call left in it.
  const context = contextWith({ engine: client, ...facts });
  const tools = workspaceTools(context, options(wish));
  return {
    context,
    async use(name, input = {}, toolCallId = 'call') {
      const execute = tools[name]?.execute;
      if (!execute) throw new Error(`no tool ${name}`);
      // Called directly, so the input schema is not applied: a test must pass the input in its
      // parsed form.
      return execute(input, { toolCallId, messages: [], context: undefined });
    },
  };
}
