// The records in a thread's folder. One that is damaged, or that a newer version wrote, makes the conversation
// unreadable and is never overwritten.
import { THREAD_UNREADABLE, z } from '@corvelane/protocol';
import { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { THREAD_META_VERSION, ThreadMessage, ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import { NewerStoreFileError, parseStoredJson, type Parsed, type StoredFormat } from '@corvelane/storage';

export const META_FILE = 'meta.json';
export const MESSAGES_FILE = 'messages.jsonl';
const THREAD_MESSAGE_VERSION = 1;
export const THREAD_RUN_VERSION = 1;

const META_FORMAT: StoredFormat = { key: 'metaVersion', version: THREAD_META_VERSION };
const MESSAGE_FORMAT: StoredFormat = {
  key: 'messageVersion',
  version: THREAD_MESSAGE_VERSION,
  upgrades: { 0: (message) => message },
};
const RUN_FORMAT: StoredFormat = {
  key: 'runVersion',
  version: THREAD_RUN_VERSION,
  upgrades: { 0: (run) => run },
};

const StoredMeta = ThreadMeta.extend({ metaVersion: z.literal(THREAD_META_VERSION) });
const StoredMessage = ThreadMessage.extend({ messageVersion: z.literal(THREAD_MESSAGE_VERSION) });
const StoredRun = AgentRun.extend({ runVersion: z.literal(THREAD_RUN_VERSION) });

export class ThreadUnreadableError extends Error {
  override readonly name = 'ThreadUnreadableError';
  readonly code = THREAD_UNREADABLE;
  readonly threadId: string;
  /** Relative to the thread's folder. */
  readonly file: string;
  constructor(threadId: string, file: string) {
    super(`conversation ${threadId}: ${file} is malformed or of another version`);
    this.threadId = threadId;
    this.file = file;
  }
}

/** What a read answers, or null for an unreadable conversation, so that in a listing it hides only itself. */
export async function unlessUnreadable<T>(read: Promise<T>): Promise<T | null> {
  try {
    return await read;
  } catch (error) {
    if (!(error instanceof ThreadUnreadableError)) throw error;
    console.warn(`[${error.code}] ${error.message}`);
    return null;
  }
}

function parseRecord<T>(path: string, text: string, schema: z.ZodType<T>, format: StoredFormat): Parsed<T> {
  try {
    return parseStoredJson(path, text, schema, format);
  } catch (error) {
    if (error instanceof NewerStoreFileError) return { ok: false };
    throw error;
  }
}

export const parseMeta = (path: string, text: string): Parsed<ThreadMeta> =>
  parseRecord(path, text, StoredMeta, META_FORMAT);

export function parseMessage(path: string, text: string): Parsed<ThreadMessage> {
  const parsed = parseRecord(path, text, StoredMessage, MESSAGE_FORMAT);
  if (!parsed.ok) return parsed;
  const { messageVersion: _, ...message } = parsed.value;
  return { ok: true, value: message };
}

export function parseRun(path: string, text: string): Parsed<AgentRun> {
  const parsed = parseRecord(path, text, StoredRun, RUN_FORMAT);
  if (!parsed.ok) return parsed;
  const { runVersion: _, ...run } = parsed.value;
  return { ok: true, value: run };
}

export const messageLines = (messages: readonly ThreadMessage[]): string =>
  messages.map((message) => `${JSON.stringify({ messageVersion: THREAD_MESSAGE_VERSION, ...message })}\n`).join('');

/** Fields that the end of each run sets anew. */
const NOT_CARRIED = {
  metaVersion: true,
  modelRef: true,
  lastRunInput: true,
  runModelRef: true,
  loadedTools: true,
  promptConnectorIds: true,
  partialReads: true,
  knownTexts: true,
  seenFolderNotes: true,
} as const;

const CarriedMeta = ThreadMeta.omit(NOT_CARRIED);

/** What a thread's meta keeps when a run's end rebuilds it, keys that only a newer version knows included. */
export function carriedFrom(prior: object): z.infer<typeof CarriedMeta> {
  return CarriedMeta.parse(Object.fromEntries(Object.entries(prior).filter(([key]) => !(key in NOT_CARRIED))));
}
