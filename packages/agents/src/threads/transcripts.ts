/*
 * Reads and changes the transcript file of a thread. Reads go straight to the file, while appends
 * and rewrites run inside changeThread. The remote, where there is one, is told after the file
 * operation has finished, so a failed write is not announced.
 */
import { join } from 'node:path';
import type { ThreadMessage } from '@corvelane/protocol';
import { MESSAGES_FILE } from './records.ts';
import { changeThread, type ThreadState } from './state.ts';
import {
  appendToTranscript,
  beforeDigest,
  readTranscriptFile,
  rewriteTranscript,
  sinceDigest,
  type Transcript,
} from './transcript-file.ts';

const pathOf = ({ folders }: ThreadState, threadId: string): string => join(folders.of(threadId), MESSAGES_FILE);

export async function readTranscript(threads: ThreadState, threadId: string): Promise<Transcript> {
  return readTranscriptFile(pathOf(threads, threadId), threadId);
}

export async function readMessages(threads: ThreadState, threadId: string): Promise<ThreadMessage[]> {
  return (await readTranscript(threads, threadId)).messages;
}

export async function readMessagesSinceDigest(threads: ThreadState, threadId: string): Promise<ThreadMessage[]> {
  return sinceDigest(await readMessages(threads, threadId));
}

export async function fromTranscript<T>(
  threads: ThreadState,
  threadId: string,
  derive: (messages: ThreadMessage[]) => T,
): Promise<T> {
  // The result is wrapped so that a derive function answering null still counts as made;
  // unwrapped, the fallback below would run derive again on an empty list.
  const make = async (): Promise<{ made: T }> => ({ made: derive(await readMessages(threads, threadId)) });
  return ((await threads.rows.get(pathOf(threads, threadId), derive, make)) ?? { made: derive([]) }).made;
}

export async function appendMessages(
  threads: ThreadState,
  threadId: string,
  messages: readonly ThreadMessage[],
): Promise<void> {
  if (messages.length === 0) return;
  const path = pathOf(threads, threadId);
  await changeThread(threads, threadId, async () => {
    const appended = await appendToTranscript(path, threadId, messages);
    // Only the messages that appendToTranscript reports as appended are passed on, and nothing is
    // sent when it reports none.
    if (appended.length > 0) threads.remote?.messagesAppended(threadId, appended);
  });
}

export async function rewriteMessages(
  threads: ThreadState,
  threadId: string,
  change: (held: ThreadMessage[]) => readonly ThreadMessage[],
): Promise<void> {
  const path = pathOf(threads, threadId);
  await changeThread(threads, threadId, async () => {
    const written = await rewriteTranscript(path, threadId, change);
    threads.remote?.messagesRewritten(threadId, written);
  });
}

/**
 * The part before the digest is taken from the messages held when the rewrite runs, not from an
 * earlier read by the caller.
 */
export const replaceSinceDigest = (
  threads: ThreadState,
  threadId: string,
  messages: readonly ThreadMessage[],
): Promise<void> => rewriteMessages(threads, threadId, (held) => [...beforeDigest(held), ...messages]);
