/*
 * Turns a call with unfit arguments into a readable answer: the error, followed by the expected
 * schema where one is given. It returns text rather than throwing and uses no context, so
 * workspaceTools can put the same constant into each set it builds.
 */
import { jsonSchema, tool } from 'ai';

export const INVALID_CALL_NAME = 'invalid_call';

export interface InvalidCall {
  readonly toolName: string;
  readonly error: string;
  /**
   * Not among the required properties below; without it the answer ends after the error.
   */
  readonly inputSchema?: object;
}

/** Answers calls whose arguments did not fit their tool, so that the model can make them again. */
export const invalidCallTool = tool({
  description:
    'Internal, never call it directly. A call whose arguments failed validation is rerouted here; ' +
    'it answers with that error and the input schema that the call should have matched.',
  inputSchema: jsonSchema<InvalidCall>({
    type: 'object',
    properties: {
      toolName: { type: 'string', description: 'Name of the tool whose call failed validation.' },
      error: { type: 'string', description: 'Why the arguments failed validation.' },
      inputSchema: { type: 'object' },
    },
    required: ['toolName', 'error'],
    additionalProperties: false,
  }),
  execute: ({ toolName, error, inputSchema }) => {
    const wrong = `The arguments for ${toolName} were invalid: ${error}`;
    return inputSchema ? `${wrong}\nIts input schema is:\n${JSON.stringify(inputSchema, null, 2)}` : wrong;
  },
});
