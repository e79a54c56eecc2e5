import type { Tool, ToolSet } from 'ai';

/** The library only signals that a call's time is up; this ends the wait also for a tool that does not listen. */
export const endingOnTime = (tools: ToolSet): ToolSet =>
  Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, onTime(tool)]));

function onTime({ execute, ...tool }: Tool): Tool {
  if (!execute) return tool as Tool;
  return {
    ...tool,
    execute: (input, options) => orTimeUp(async () => execute(input, options), options.abortSignal),
  } as Tool;
}

export async function orTimeUp<T>(work: () => Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return work();
  const timeUp = Promise.withResolvers<never>();
  const end = (): void => timeUp.reject(new Error('This call took too long and was stopped.'));
  signal.addEventListener('abort', end, { once: true });
  if (signal.aborted) end();
  try {
    return await Promise.race([work(), timeUp.promise]);
  } finally {
    signal.removeEventListener('abort', end);
  }
}
