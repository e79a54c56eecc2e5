/*
 * Reads and changes a thread's transcript. A change runs inside changeThread: it reads the file,
 * works out what is new, and hands share both a description of the change and the function that
 * writes it. Plain reads skip changeThread.
 */
import { join } from 'node:path';
import type { ThreadMessage } from '@corvelane/protocol';
import { MESSAGES_FILE } from '../records.ts';
import { changeThread, share, type ThreadState } from '../state.ts';
import { appendToTranscript, notIn, readTranscriptFile, sinceDigest, writeTranscript } from './transcript-file.ts';

const pathOf = ({ folders }: ThreadState, threadId: string): string => join(folders.of(threadId), MESSAGES_FILE);

export async function readMessages(threads: ThreadState, threadId: string): Promise<ThreadMessage[]> {
  return (await readTranscriptFile(pathOf(threads, threadId), threadId)).messages;
}

export async function readMessagesSinceDigest(threads: ThreadState, threadId: string): Promise<ThreadMessage[]> {
  return sinceDigest(await readMessages(threads, threadId));
}

export async function fromTranscript<T>(
  threads: ThreadState,
  threadId: string,
  derive: (messages: ThreadMessage[]) => T,
): Promise<T> {
  // The wrapper tells a derived null or undefined apart from having no row at all.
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
    // Read inside the change, because the append uses this length and tail. With an older length,
    // cutting a torn end could remove lines added since.
    const transcript = await readTranscriptFile(path, threadId);
    const fresh = notIn(transcript, messages);
    // A batch delivered twice ends here, with nothing written or shared.
    if (fresh.length === 0) return;
    await share(threads, { threadId, kind: 'append', messages: fresh }, () =>
      appendToTranscript(path, transcript, fresh),
    );
  });
}

export async function rewriteMessages(
  threads: ThreadState,
  threadId: string,
  /** Answers what it was given to leave everything as it is. */
  change: (held: ThreadMessage[]) => readonly ThreadMessage[],
): Promise<void> {
  const path = pathOf(threads, threadId);
  await changeThread(threads, threadId, async () => {
    const { messages: held } = await readTranscriptFile(path, threadId);
    const messages = change(held);
    // Compares the array itself, not its contents: a map that alters no message still causes a
    // write, and editing the given array in place would be lost.
    if (messages === held) return;
    await share(threads, { threadId, kind: 'rewrite', messages }, () => writeTranscript(path, messages));
  });
}
