import { z } from '@corvelane/protocol';
import type { ToolCallRepairFunction, ToolSet } from 'ai';
import { INVALID_CALL_NAME, type InvalidCall } from '../../tools/invalid-call.ts';

/** Gives a call that the library could not use to the tool that was meant, or to the one that says what was wrong. */
export const toolCallRepair =
  (load: (toolNames: readonly string[]) => Promise<void>): ToolCallRepairFunction<ToolSet> =>
  async ({ toolCall, tools, error, inputSchema }) => {
    const { toolName } = toolCall;
    if (error.name === 'AI_NoSuchToolError') {
      const meant = Object.keys(tools).filter((name) => name.toLowerCase() === toolName.toLowerCase());
      if (meant.length === 1) return { ...toolCall, toolName: meant[0]! };
      // The library passes the error on as text, with its name, to the model and into the transcript.
      Object.assign(error, { name: '', message: `There is no tool named "${toolName}".` });
      return null;
    }
    if (error.name !== 'AI_InvalidToolInputError' || !tools[INVALID_CALL_NAME]) return null;
    await load([INVALID_CALL_NAME]);
    const input: InvalidCall = { toolName, error: problemOf(error), inputSchema: await inputSchema({ toolName }) };
    return { ...toolCall, toolName: INVALID_CALL_NAME, input: JSON.stringify(input) };
  };

/** The innermost cause says what is wrong. Those around it repeat the whole call, which may hold a file. */
function problemOf(error: Error): string {
  if (error instanceof z.ZodError) {
    return error.issues.map(({ path, message }) => `${path.join('.') || 'the arguments'}: ${message}`).join('\n');
  }
  return error.cause instanceof Error ? problemOf(error.cause) : error.message;
}
