import { keyedMutex } from '@corvelane/storage';

const threads = keyedMutex();

/**
 * Lets one piece of work at a time have a conversation: a whole turn, the settling of its proposals, a digest, the
 * delivery of a report. Not re-entrant.
 */
export const withThreadLock = <T>(threadId: string, work: () => Promise<T> | T): Promise<T> =>
  threads.run(threadId, work);

/** Whether somebody has the conversation, perhaps for as long as a turn takes. */
export const isThreadHeld = (threadId: string): boolean => threads.isHeld(threadId);
