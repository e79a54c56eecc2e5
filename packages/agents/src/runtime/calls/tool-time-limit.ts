import { reasonInWords, systemReason } from '@corvelane/protocol/util/system-reason';
import type { Tool, ToolSet } from 'ai';

/** The library only signals that a call's time is up; this ends the wait also for a tool that does not listen. */
export const endingOnTime = (tools: ToolSet): ToolSet =>
  Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, onTime(tool)]));

function onTime({ execute, ...tool }: Tool): Tool {
  if (!execute) return tool as Tool;
  return {
    ...tool,
    execute: (input, options) => inWords(() => orTimeUp(async () => execute(input, options), options.abortSignal)),
  } as Tool;
}

/** The library tells models and people the name of an error along with its words. */
class ToolFailure extends Error {
  override readonly name = '';
}

/** A model is told what went wrong, and the log which call of the system it was. */
async function inWords<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (systemReason(error) !== undefined) console.warn('a tool failed', error);
    throw new ToolFailure(reasonInWords(error), { cause: error });
  }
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
