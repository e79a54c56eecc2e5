import { Mutex } from '@corvelane/storage';
import type { Tool, ToolSet } from 'ai';

/**
 * The calls of one step start at once. Changes wait for each other, in the order in which the model made them, so that
 * the second edit of a file builds on the first.
 */
export function oneByOne(): (tools: ToolSet) => ToolSet {
  const changes = new Mutex();
  const waiting = ({ execute, ...tool }: Tool): Tool => {
    if (!execute) return tool as Tool;
    return {
      ...tool,
      execute: (input, options) =>
        changes.run(async () => {
          // A run that ended meanwhile changes nothing more.
          options.abortSignal?.throwIfAborted();
          return execute(input, options);
        }),
    } as Tool;
  };
  return (tools) => Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, waiting(tool)]));
}
