/*
 * Lets an agent start copies of itself through `spawn` and hands back each answer by way of
 * `spillOver`, with a counter in the closure that all calls of one tool set share.
 */
import { z } from '@corvelane/protocol';
import { MAX_ACTIONS_PER_TURN } from '@corvelane/protocol/model/threads/run-actions';
import { tool, type ToolSet } from 'ai';
import { spillOver } from '../../context/result-caps.ts';
import type { ToolSetOptions } from '../../runtime/calls/tool-set-options.ts';

const MAX_SUBAGENT_CHARS = 20_000;

export const subagentTools = ({ spawn, spill }: NonNullable<ToolSetOptions['subagents']>): ToolSet => {
  // Starts at zero for each tool set, so the limit is per turn only when the tools are built anew
  // for each turn.
  let started = 0;
  return {
    create_subagent: tool({
      description:
        'Start a throwaway copy of yourself with a blank transcript and get its last words. Use it to keep bulk reads ' +
        'out of this chat, or to research several things in parallel. It has your trust and your spaces, but cannot ' +
        'write, ask the person or start further copies. Everything it needs goes into the prompt.',
      inputSchema: z.object({
        title: z.string().min(1).describe('a short name for this work'),
        prompt: z.string().min(1).describe('the full instruction; it knows nothing about this conversation'),
      }),
      async execute(work, { toolCallId }) {
        if (started >= MAX_ACTIONS_PER_TURN) {
          return `You have already started ${MAX_ACTIONS_PER_TURN} subagents this turn.`;
        }
        // Counted before the wait, so calls made in parallel see each other. A spawn that fails
        // still counts, since nothing lowers the number again.
        started += 1;
        const answer = await spawn(work);
        return spillOver(answer, { cap: MAX_SUBAGENT_CHARS, keep: MAX_SUBAGENT_CHARS, key: toolCallId, spill });
      },
    }),
  };
};
