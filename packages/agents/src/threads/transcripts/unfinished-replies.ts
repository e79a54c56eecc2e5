// What an agent has said of a reply that is still coming. A reply joins the transcript at its end, which a run whose
// engine is killed never sees.
import { rm } from 'node:fs/promises';
import type { AgentRun, ThreadMessage } from '@corvelane/protocol';
import { readFileIfPresent, writeFileAtomic } from '@corvelane/storage';
import { messageLines, parseMessage } from '../records.ts';
import type { ThreadState } from '../state.ts';
import { appendMessages, readMessages, rewriteMessages } from './transcripts.ts';

const WRITE_AFTER_MS = 1000;

export class UnfinishedReply {
  readonly #path: string;
  readonly #message: () => ThreadMessage | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #writing: Promise<void> = Promise.resolve();

  /** `message` answers the reply as far as it came, or nothing while it says nothing. */
  constructor(path: string, message: () => ThreadMessage | undefined) {
    this.#path = path;
    this.#message = message;
  }

  /** Has it written soon. */
  grown = (): void => {
    this.#timer ??= setTimeout(() => void this.write(), WRITE_AFTER_MS).unref();
  };

  /** Writes what there is now. */
  write(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined; // what is said during a slow write gets one of its own
    return (this.#writing = this.#writing.then(async () => {
      try {
        const message = this.#message();
        if (message) await writeFileAtomic(this.#path, messageLines([message]));
      } catch (error) {
        console.warn('what an agent says could not be kept before its end', error);
      }
    }));
  }

  /** For a reply that the transcript holds, or that nobody wants. */
  async drop(): Promise<void> {
    clearTimeout(this.#timer);
    await this.#writing;
    await rm(this.#path, { force: true });
  }
}

/** Puts what is left of a run's reply into the transcript. */
export async function keepUnfinished(threads: ThreadState, { threadId, id: runId }: AgentRun): Promise<void> {
  const path = threads.folders.unfinished(threadId, runId);
  const bytes = await readFileIfPresent(path);
  if (!bytes) return;
  const parsed = parseMessage(path, bytes.toString('utf8'));
  if (parsed.ok) await addReply(threads, threadId, runId, parsed.value);
  await rm(path, { force: true });
}

async function addReply(threads: ThreadState, threadId: string, runId: string, reply: ThreadMessage): Promise<void> {
  const held = await readMessages(threads, threadId);
  const begun = held.find(({ id }) => id === reply.id);
  // The run may have been cut off just after it had stored the whole.
  if (!begun) {
    const isStored = held.some(({ role, metadata }) => role === 'assistant' && metadata?.runId === runId);
    if (!isStored) await appendMessages(threads, threadId, [reply]);
  } else if (sizeOf(begun) < sizeOf(reply)) {
    await rewriteMessages(threads, threadId, (all) =>
      all.map((message) => (message.id === reply.id ? reply : message)),
    );
  }
}

const sizeOf = (message: ThreadMessage): number => JSON.stringify(message).length;
