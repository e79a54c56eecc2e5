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
    const input: InvalidCall = { toolName, error: error.message, inputSchema: await inputSchema({ toolName }) };
    return { ...toolCall, toolName: INVALID_CALL_NAME, input: JSON.stringify(input) };
  };
