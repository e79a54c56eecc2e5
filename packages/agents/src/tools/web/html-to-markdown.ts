import { threadAnswer } from '@corvelane/storage/thread-answer';

const LONGEST_MS = 10_000;
const MOST_MEMORY_MB = 512;

/** Fails for a page that takes too long, or too much memory. */
export async function htmlToMarkdown(html: string, longestMs = LONGEST_MS): Promise<string> {
  try {
    const thread = new URL('./markdown-thread.ts', import.meta.url);
    return await threadAnswer<string>(thread, html, { longestMs, mostMemoryMb: MOST_MEMORY_MB });
  } catch (error) {
    throw new Error('the page is too tangled to be read', { cause: error });
  }
}
