import { STALE_OVERWRITE } from './refusal-codes.ts';
import { isRefusal } from './rpc-error.ts';

const MOST_TRIES = 5;

export const staleSentence = (path: string): string =>
  `The file changed since you read it. Read ${path} again, then retry.`;

/** For work that reads a text, changes it and writes it back: it begins anew when somebody else has written in between. */
export async function retryStale<T>(work: () => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries += 1) {
    try {
      // oxlint-disable-next-line no-await-in-loop
      return await work();
    } catch (error) {
      if (!isRefusal(error, STALE_OVERWRITE) || tries === MOST_TRIES) throw error;
    }
  }
}
