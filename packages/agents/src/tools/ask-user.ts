/*
 * Lets an agent put a question to the person: the call waits for approval, and once it runs, its
 * result is the answer kept under its own call id.
 */
import { z } from '@corvelane/protocol';
import { tool, type ToolSet } from 'ai';
import { ASK_USER_TOOL } from '../actions/derive.ts';
import type { ToolContext } from './context.ts';

export const askUserTools = ({ answers }: Pick<ToolContext, 'answers'>): ToolSet => ({
  [ASK_USER_TOOL]: tool({
    description:
      'Ask the person one question and wait for the answer. Use it when a choice is genuinely theirs and guessing would ' +
      'waste the work, not for questions that reading the workspace would answer.',
    inputSchema: z.object({
      question: z.string().min(1),
      options: z
        .array(z.string())
        .max(6)
        .optional()
        .describe('suggested answers, when the choice is between a few known options'),
    }),
    // The turn ends here, and the call runs in the next one, which brings the answer.
    needsApproval: true,
    execute(_, { toolCallId }) {
      const answer = answers.get(toolCallId);
      // An empty answer counts as none, so it fails here too and does not reach the model as a
      // blank result.
      if (!answer) throw new Error('ask_user cannot run without an answer.');
      return answer;
    },
  }),
});
