// The cloud's copy of a conversation, and what this folder has beside it.
import { textField, type ThreadMessage } from '@corvelane/protocol';
import type { ThreadRecord } from '@corvelane/protocol/model/cloud/cloud-threads';
import type { ThreadWrite } from '@corvelane/protocol/model/cloud/thread-writes';
import { parseAttachmentUrl } from '@corvelane/protocol/model/threads/attachments';
import { z } from '@corvelane/protocol/util/schema';
import type { CloudThreadClient } from '@corvelane/storage/cloud/thread-client';
import type { ThreadSyncState } from './state.ts';

/** Null for one in a form that this version does not know. */
export async function readThere(cloud: CloudThreadClient, threadId: string): Promise<ThreadRecord | null> {
  try {
    const there = await cloud.read(threadId);
    return there.meta.id === threadId ? there : null;
  } catch (error) {
    if (error instanceof z.ZodError) return null;
    throw error;
  }
}

/** What belongs to messages that never reached the cloud: their files and texts, and the runs. */
export async function lacking({ cache }: ThreadSyncState, there: ThreadRecord): Promise<ThreadWrite[]> {
  const threadId = there.meta.id;
  const known = new Set(there.messages.map(({ id }) => id));
  const messages = (await cache.readMessages(threadId)).filter(({ id }) => !known.has(id));
  const names = new Set(messages.flatMap(namedIn));
  const runs = new Set(there.runs.map(({ id }) => id));
  const { texts, files } = await keptBeside(cache, threadId);
  return [
    ...(await runWrites(cache, threadId, runs)),
    ...texts.filter(({ key }) => names.has(key)),
    ...files.filter(({ fileId }) => names.has(fileId)),
  ];
}

/** Attached files and tool calls, after which texts and files are named; a long report is named after its run. */
const namedIn = ({ parts, metadata }: ThreadMessage): string[] => [
  ...parts.flatMap((part) => parseAttachmentUrl(textField(part, 'url') ?? '')?.fileId ?? []),
  ...parts.flatMap((part) => textField(part, 'toolCallId') ?? []),
  ...(metadata?.reportRunId === undefined ? [] : [metadata.reportRunId]),
];

type Cache = ThreadSyncState['cache'];
type WriteOf<Kind extends ThreadWrite['kind']> = Extract<ThreadWrite, { kind: Kind }>;

/** Runs of this device that the cloud does not know. */
export async function runWrites(cache: Cache, threadId: string, known: ReadonlySet<string>): Promise<WriteOf<'run'>[]> {
  const runs = await cache.readRuns(threadId);
  return runs
    .filter(({ id, ranOn }) => ranOn !== 'cloud' && !known.has(id))
    .map((run) => ({ kind: 'run', threadId, run }));
}

export async function keptBeside(
  cache: Cache,
  threadId: string,
): Promise<{ texts: WriteOf<'text'>[]; files: WriteOf<'file'>[] }> {
  const text = async (textKind: 'extract' | 'result', key: string): Promise<WriteOf<'text'>[]> => {
    const found = await (textKind === 'extract' ? cache.readExtract : cache.readResult)(threadId, key);
    return found === null ? [] : [{ kind: 'text', threadId, textKind, key, text: found }];
  };
  const texts = [
    ...(await cache.listExtracts(threadId)).map((key) => text('extract', key)),
    ...(await cache.listResults(threadId)).map((key) => text('result', key)),
  ];
  const files = (await cache.listFiles(threadId)).map((fileId) => ({ kind: 'file', threadId, fileId }) as const);
  return { texts: (await Promise.all(texts)).flat(), files };
}
