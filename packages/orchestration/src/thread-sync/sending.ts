// What is owed to the cloud goes there in order, one write at a time.
import type { AgentRun, ThreadMessage, ThreadMeta } from '@corvelane/protocol';
import { CloudRefused, MAX_JSON_BODY_BYTES } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { CommandErrorCode } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ThreadWrite } from '@corvelane/protocol/model/cloud/thread-writes';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import type { CloudThreadClient } from '@corvelane/storage/cloud/thread-client';
import { uploadBlob } from '@corvelane/storage/cloud/uploads';
import { mergeTranscripts } from './merging.ts';
import { lacking, readThere } from './reading.ts';
import { keepEqual, owe } from './sharing.ts';
import { connected, type Connection, now, type QueuedWrite, type ThreadSyncState } from './state.ts';

/** Half of what the cloud takes in one request. */
const CHUNK_BYTES = MAX_JSON_BODY_BYTES / 2;
const PAYLOAD_TOO_LARGE = 413;

/** Refusals that will be the same tomorrow. */
const FINAL: ReadonlySet<CommandErrorCode> = new Set([
  'not_found',
  'permission_denied',
  'file_too_large',
  'version_conflict',
  'thread_deleted',
  'workspace_deleted',
  'proposed_in_cloud',
]);

/** A write that the cloud will not take now. Those of the same conversation behind it wait with it. */
class NotNow extends Error {
  readonly code: string;
  constructor(code: string) {
    super(`the cloud does not take this now: ${code}`);
    this.code = code;
  }
}

/** Sends until nothing is left that may go. Fails when the cloud is out of reach. */
export async function sendAll(state: ThreadSyncState): Promise<void> {
  const waiting = new Set<string>();
  for (let sent = true; sent;) {
    sent = false;
    const connection = connected(state);
    if (!connection) return;
    const { registry, writing } = connection.state;
    for (let next = registry.nextThreadWrite(0); next; next = registry.nextThreadWrite(next.seq)) {
      const { threadId } = next.write;
      // A change that is still being written here goes with the next pass.
      if (waiting.has(threadId) || writing.has(threadId)) continue;
      if (await sendOne(connection, next)) sent = true;
      else waiting.add(threadId);
    }
  }
}

async function sendOne(connection: Connection, { seq, write, body }: QueuedWrite): Promise<boolean> {
  const { state } = connection;
  const { registry, ownSteps, proposals, refusals } = state;
  const { threadId } = write;
  try {
    await send(connection, write);
  } catch (error) {
    const code = refusalOf(error);
    if (code === null) throw error;
    refusals.set(threadId, code);
    if (!isFinal(error)) return false;
    await giveUp(state, write, code);
  }
  registry.settleThreadWrite(seq, body);
  if (write.kind === 'checkpoint') proposals?.checkpoints.markSent(write.checkpoint.id);
  if (!registry.threadWritesWaiting(threadId)) ownSteps.delete(threadId);
  return true;
}

function refusalOf(error: unknown): string | null {
  if (error instanceof CommandRefused || error instanceof NotNow) return error.code;
  return error instanceof CloudRefused && error.status === PAYLOAD_TOO_LARGE ? String(PAYLOAD_TOO_LARGE) : null;
}

const isFinal = (error: unknown): boolean =>
  error instanceof CommandRefused ? FINAL.has(error.code) : !(error instanceof NotNow);

/** The person hears of it, unless what they wanted is so already. */
async function giveUp({ registry, cache, note }: ThreadSyncState, write: ThreadWrite, code: string): Promise<void> {
  if (write.kind === 'delete' && (code === 'not_found' || code === 'thread_deleted')) return;
  const { threadId } = write;
  const meta = await cache.readMeta(threadId).catch(() => null);
  note({ at: now(), path: meta?.title || 'Untitled chat', event: 'refused', detail: code });
  if (code === 'thread_deleted') registry.dropThreadWrites(threadId);
}

async function send(connection: Connection, write: ThreadWrite): Promise<void> {
  const { state, cloud, workspaceId } = connection;
  const { threadId } = write;
  switch (write.kind) {
    case 'meta':
      return cloud.writeMeta(workspaceId, await metaToSend(connection, write));
    case 'append':
      return appendMessages(state, cloud, threadId, write.messages);
    case 'rewrite':
      return replaceMessages(state, cloud, write);
    case 'run':
      return cloud.writeRun(threadId, write.run);
    case 'checkpoint':
      return cloud.writeCheckpoint(threadId, write.checkpoint);
    case 'text':
      return cloud.writeText(threadId, write.textKind, write.key, write.text);
    case 'file': {
      const bytes = await state.cache.readFile(threadId, write.fileId);
      if (!bytes?.length) return;
      const { blobId } = await uploadBlob(cloud, workspaceId, { threadId }, bytes, mediaTypeFor(write.fileId));
      return cloud.attachFile(threadId, write.fileId, blobId);
    }
    case 'delete':
      return cloud.delete(threadId);
  }
}

type MetaWrite = Extract<ThreadWrite, { kind: 'meta' }>;

/** Only what changed here is laid over what stands there: another device may have changed something else. */
async function metaToSend(
  { state: { registry, cache }, cloud, workspaceId }: Connection,
  { threadId, meta, changed }: MetaWrite,
): Promise<ThreadMeta> {
  if (!changed) return meta;
  // Whatever changed before that time the folder had already.
  const { threads } = await cloud.list(workspaceId, registry.threadsSyncedAt());
  const there = threads.find(({ id }) => id === threadId);
  if (there && 'unread' in there) throw new NotNow('incompatible');
  if (!there?.meta) return meta;
  const fields = Object.fromEntries(changed.map((name) => [name, Reflect.get(meta, name)]));
  const merged = { ...there.meta, ...fields };
  if (!changed.includes('runCount')) return merged;
  const runs = new Map([...(await cache.readRuns(threadId)), ...(there.runs ?? [])].map((run) => [run.id, run]));
  return { ...merged, ...totalsOf([...runs.values()], merged) };
}

/** Each device adds its own runs to what it knows, so only the runs themselves tell the sum. */
function totalsOf(runs: readonly AgentRun[], meta: ThreadMeta): Pick<ThreadMeta, 'runCount' | 'costUsd'> {
  const ended = runs.filter(({ status }) => status !== 'running');
  const paid = ended.filter(({ costStatus }) => costStatus !== 'plan');
  return {
    runCount: Math.max(meta.runCount, ended.length),
    costUsd: Math.max(
      meta.costUsd,
      paid.reduce((sum, { costUsd }) => sum + costUsd, 0),
    ),
  };
}

async function appendMessages(
  state: ThreadSyncState,
  cloud: CloudThreadClient,
  threadId: string,
  messages: readonly ThreadMessage[],
): Promise<void> {
  for (const chunk of chunks(messages)) {
    const from = state.registry.threadRevision(threadId);
    advance(state, threadId, from, { ...(await cloud.appendMessages(threadId, chunk)), steps: 1 });
  }
}

/**
 * The known revision is that of the transcript in this folder. Where somebody else wrote in between it stays, so that the
 * next transcript from here is refused and merged.
 */
function advance({ registry, ownSteps }: ThreadSyncState, threadId: string, from: number, landed: Landed): void {
  const { revision, steps } = landed;
  if (revision !== from + steps) return;
  const moves = ownSteps.get(threadId) ?? new Map<number, number>();
  ownSteps.set(threadId, moves.set(from, revision));
  registry.setThreadRevision(threadId, revision);
}

/** Where a transcript stands after so many requests of ours. */
interface Landed {
  readonly revision: number;
  readonly steps: number;
}

type Rewrite = Extract<ThreadWrite, { kind: 'rewrite' }>;

async function replaceMessages(state: ThreadSyncState, cloud: CloudThreadClient, write: Rewrite): Promise<void> {
  const { threadId, messages } = write;
  const steps = state.ownSteps.get(threadId);
  let base = write.revision;
  // What was on its way when this transcript was written is part of it.
  for (let next = steps?.get(base); next !== undefined; next = steps?.get(base)) base = next;
  const landed = await replace(cloud, threadId, messages, base);
  if (!landed) return mergeRefused(state, cloud, write);
  advance(state, threadId, base, landed);
}

/** Null when the transcript there is another one by now. */
async function replace(
  cloud: CloudThreadClient,
  threadId: string,
  messages: readonly ThreadMessage[],
  base: number,
): Promise<Landed | null> {
  const [head = [], ...more] = chunks(messages);
  try {
    let { revision } = await cloud.replaceMessages(threadId, head, base);
    for (const chunk of more) ({ revision } = await cloud.appendMessages(threadId, chunk));
    return { revision, steps: 1 + more.length };
  } catch (error) {
    if (error instanceof CommandRefused && error.code === 'version_conflict') return null;
    throw error;
  }
}

/** Somebody else wrote to the conversation: both transcripts become one, there and here. */
async function mergeRefused(state: ThreadSyncState, cloud: CloudThreadClient, write: Rewrite): Promise<void> {
  const { busy, cache, registry, pulled } = state;
  const { threadId, messages } = write;
  for (;;) {
    const there = await readThere(cloud, threadId);
    if (!there) throw new NotNow('incompatible');
    const merged = mergeTranscripts(there.messages, messages);
    let landed: Landed = { revision: there.revision, steps: 0 };
    if (merged !== there.messages) {
      for (const lacked of await lacking(state, there)) owe(state, lacked);
      const replaced = await replace(cloud, threadId, merged, there.revision);
      if (!replaced) continue;
      landed = replaced;
    }
    // A turn that is going has read the transcript as it stands here; its end comes back to this.
    if (busy(threadId) || !(await cache.readMeta(threadId))) return;
    await cache.changeMessages(threadId, (held) => keepEqual(held, mergeTranscripts(merged, held)));
    if (landed.revision === there.revision + landed.steps) registry.setThreadRevision(threadId, landed.revision);
    pulled.emit({ threadId });
    return;
  }
}

/** Never empty: an empty transcript is one, too. */
function chunks(messages: readonly ThreadMessage[]): ThreadMessage[][] {
  const all: ThreadMessage[][] = [[]];
  let bytes = 0;
  for (const message of messages) {
    const size = Buffer.byteLength(JSON.stringify(message));
    if (all.at(-1)!.length > 0 && bytes + size > CHUNK_BYTES) {
      all.push([]);
      bytes = 0;
    }
    all.at(-1)!.push(message);
    bytes += size;
  }
  return all;
}
