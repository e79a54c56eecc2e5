import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

const LONGEST_MS = 10_000;
const MOST_MEMORY_MB = 512;

/** Fails for a page that takes too long, or too much memory. */
export async function htmlToMarkdown(html: string, longestMs = LONGEST_MS): Promise<string> {
  const thread = new Worker(new URL('./markdown-thread.ts', import.meta.url), {
    workerData: html,
    resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB },
  });
  try {
    const [markdown] = (await once(thread, 'message', { signal: AbortSignal.timeout(longestMs) })) as [string];
    return markdown;
  } catch (error) {
    throw new Error('the page is too tangled to be read', { cause: error });
  } finally {
    await thread.terminate();
  }
}
