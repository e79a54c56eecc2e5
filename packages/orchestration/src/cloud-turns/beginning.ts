// Until the cloud has granted a run there is none to stop, and it may say nothing for minutes.
import { CLOUD_UNREACHABLE, isRefusal, RpcError, RUN_STOPPED } from '@corvelane/protocol';
import type { CloudTurnsState } from './state.ts';

const PATIENCE_MS = 60_000;

export const giveUp = (begun: AbortController): void => begun.abort(new RpcError('Stopped.', RUN_STOPPED));

/** A run that is granted all the same has to be ended. */
export const isGivenUp = ({ reason }: AbortSignal): boolean => isRefusal(reason, RUN_STOPPED);

/** Whoever waits for a turn to begin waits no longer than the person wants, nor than makes sense. */
export async function begin<T>(
  { beginning }: Pick<CloudTurnsState, 'beginning'>,
  threadId: string,
  work: (given: AbortSignal) => Promise<T>,
): Promise<T> {
  const given = new AbortController();
  beginning.set(threadId, given);
  const tooLong = new RpcError('Corvelane Cloud could not be reached', CLOUD_UNREACHABLE);
  const late = setTimeout(() => given.abort(tooLong), PATIENCE_MS);
  const over = Promise.withResolvers<never>();
  given.signal.addEventListener('abort', () => over.reject(given.signal.reason), { once: true });
  try {
    return await Promise.race([work(given.signal), over.promise]);
  } finally {
    clearTimeout(late);
    if (beginning.get(threadId) === given) beginning.delete(threadId);
  }
}
