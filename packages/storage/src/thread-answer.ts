import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

interface Limits {
  longestMs: number;
  mostMemoryMb: number;
}

/**
 * What a module makes of the data in a thread of its own, where it holds nobody up: what strangers have written can take
 * minutes, or all memory. Fails when it does.
 */
export async function threadAnswer<Answer>(
  module: URL,
  data: unknown,
  { longestMs, mostMemoryMb }: Limits,
): Promise<Answer> {
  const thread = new Worker(module, { workerData: data, resourceLimits: { maxOldGenerationSizeMb: mostMemoryMb } });
  try {
    const [answer] = (await once(thread, 'message', { signal: AbortSignal.timeout(longestMs) })) as [Answer];
    return answer;
  } finally {
    await thread.terminate();
  }
}
