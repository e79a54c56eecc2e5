// The transcript on disk: one message a line. New lines are appended in place, so a crash can tear only the last one.
import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { ThreadMessage } from '@corvelane/protocol';
import { makeFolder, parseJson, readFileIfPresent, writeFileAtomic } from '@corvelane/storage';
import { messageLines, MESSAGES_FILE, parseMessage, ThreadUnreadableError } from '../records.ts';

/** What follows the last line end: nothing, half a line that an interrupted append left, or a whole record. */
type Tail = 'none' | 'torn' | 'record';

export interface Transcript {
  messages: ThreadMessage[];
  /** The length of the file up to its last line end. */
  wholeLinesBytes: number;
  tail: Tail;
}

export async function readTranscriptFile(path: string, threadId: string): Promise<Transcript> {
  const bytes = await readFileIfPresent(path);
  if (!bytes) return { messages: [], wholeLinesBytes: 0, tail: 'none' };
  const wholeLinesBytes = bytes.lastIndexOf('\n') + 1;
  const lines = bytes.toString('utf8', 0, wholeLinesBytes).split('\n');
  const last = bytes.toString('utf8', wholeLinesBytes);
  const tail = tailOf(last);
  if (tail === 'record') lines.push(last);
  const messages = lines
    .filter((line) => line.trim())
    .map((line) => {
      const parsed = parseMessage(path, line);
      if (!parsed.ok) throw new ThreadUnreadableError(threadId, MESSAGES_FILE);
      return parsed.value;
    });
  return { messages, wholeLinesBytes, tail };
}

function tailOf(text: string): Tail {
  if (!text.trim()) return 'none';
  return parseJson(text).ok ? 'record' : 'torn';
}

/** The messages whose ids the transcript does not hold, each once. */
export function notIn({ messages: held }: Transcript, messages: readonly ThreadMessage[]): ThreadMessage[] {
  const ids = new Set(held.map(({ id }) => id));
  return messages.filter(({ id }) => !ids.has(id) && ids.add(id));
}

export async function appendToTranscript(
  path: string,
  { wholeLinesBytes, tail }: Transcript,
  messages: readonly ThreadMessage[],
): Promise<void> {
  await makeFolder(dirname(path));
  const file = await open(path, 'a');
  try {
    if (tail === 'torn') await file.truncate(wholeLinesBytes);
    await file.appendFile((tail === 'record' ? '\n' : '') + messageLines(messages));
    await file.sync();
  } finally {
    await file.close();
  }
}

export const writeTranscript = (path: string, messages: readonly ThreadMessage[]): Promise<void> =>
  writeFileAtomic(path, messageLines(messages));

/** From the last digest on, which stands for everything before it. */
export const sinceDigest = (messages: readonly ThreadMessage[]): ThreadMessage[] =>
  messages.slice(
    Math.max(
      0,
      messages.findLastIndex(({ metadata }) => metadata?.digest === true),
    ),
  );
