// What changed in a workspace's conversations since this folder last asked.
import { unlessUnreadable } from '@corvelane/agents';
import type { AgentRun, ThreadMeta } from '@corvelane/protocol';
import type { ThreadListEntry } from '@corvelane/protocol/model/cloud/cloud-threads';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import type { CloudThreadClient } from '@corvelane/storage/cloud/thread-client';
import { oweChangesOf } from './proposals.ts';
import { keptBeside, runWrites } from './reading.ts';
import { owe } from './sharing.ts';
import { type Connection, isHeld, type ThreadSyncState } from './state.ts';
import { takeMeta, takeRuns, UNREADABLE } from './taking.ts';

type Pull = (threadId: string) => Promise<unknown>;

export async function takeListed({ cloud, workspaceId, state }: Connection, pull: Pull): Promise<void> {
  const { registry, due } = state;
  const since = registry.threadsSyncedAt();
  if (since === null) await adoptRuns(state);
  const { threads, at } = await cloud.list(workspaceId, since);
  const passedOver: string[] = [];
  const late = new Set(due);
  for (const entry of threads) {
    if ('unread' in entry || (entry.meta && entry.meta.id !== entry.id)) registry.setThreadUnread(entry.id);
    else if (isHeld(state, entry.id)) {
      passedOver.push(entry.updatedAt);
      if (entry.meta) await unlessUnreadable(takeRuns(state, entry.id, entry.runs ?? []));
    } else if (!entry.meta) await remove(state, entry.id);
    else if (!late.has(entry.id)) await unlessUnreadable(takeOne(state, { ...entry, meta: entry.meta }, pull));
  }
  for (const threadId of late) if (due.has(threadId)) await pullReadable(state, threadId, pull);
  if (since === null) await oweAll(state, cloud, threads);
  // Of what was passed over the next round hears again. What a newer version wrote would come back for ever.
  registry.setThreadsSyncedAt(passedOver.toSorted()[0] ?? at);
}

/** It was deleted elsewhere. */
async function remove({ due, cache, pulled, registry }: ThreadSyncState, threadId: string): Promise<void> {
  due.delete(threadId);
  registry.dropThreadWrites(threadId);
  if (!(await cache.threadIds()).includes(threadId)) return;
  await cache.deleteThread(threadId);
  pulled.emit({ threadId });
}

/**
 * A conversation that was never opened here stays the cloud's, but for its meta and what its runs cost. One of which the
 * folder has messages, or that waits for the person, is to be as new here as anywhere.
 */
async function takeOne(
  state: ThreadSyncState,
  { id, meta, runs = [], waiting }: ThreadListEntry & { meta: ThreadMeta },
  pull: Pull,
): Promise<void> {
  const { cache, proposals } = state;
  const decides = (proposals?.checkpoints.list({ status: 'pending', threadIds: [id] }).length ?? 0) > 0;
  if (waiting || decides || (await cache.fromTranscript(id, countOf)) > 0) return pullReadable(state, id, pull);
  await takeMeta(state, meta);
  await takeRuns(state, id, runs);
}

const countOf = (messages: readonly unknown[]): number => messages.length;

export async function pullReadable({ registry }: ThreadSyncState, threadId: string, pull: Pull): Promise<void> {
  if ((await unlessUnreadable(pull(threadId))) === UNREADABLE) registry.setThreadUnread(threadId);
}

/** Only the folder that a run was made in tells of its end. What was made before it followed anything is this one's. */
async function adoptRuns({ cache, registry }: ThreadSyncState): Promise<void> {
  const replicaId = registry.binding()?.replicaId;
  for (const run of await cache.listRuns()) {
    if (replicaId && !run.replicaId && run.ranOn !== 'cloud') await cache.writeRun({ ...run, replicaId });
  }
}

/** The folder has just begun to follow the workspace, and may hold more of any conversation than the cloud does. */
async function oweAll(
  state: ThreadSyncState,
  cloud: CloudThreadClient,
  listed: Awaited<ReturnType<CloudThreadClient['list']>>['threads'],
): Promise<void> {
  const there = new Map(listed.map((entry) => [entry.id, entry]));
  for (const meta of await state.cache.listThreads()) {
    const known = there.get(meta.id);
    if (!known) await unlessUnreadable(oweWhole(state, meta));
    else if (!('unread' in known) && known.meta) await unlessUnreadable(oweBeside(state, cloud, known));
  }
}

/** Everything of a conversation that the cloud has never seen. */
async function oweWhole(state: ThreadSyncState, meta: ThreadMeta): Promise<void> {
  const { cache, registry } = state;
  const { id: threadId } = meta;
  const messages = await cache.readMessages(threadId);
  const { texts, files } = await keptBeside(cache, threadId);
  const runs = await runWrites(cache, threadId, new Set());
  registry.together(() => {
    owe(state, { kind: 'meta', threadId, meta });
    owe(state, { kind: 'rewrite', threadId, messages, revision: registry.threadRevision(threadId) });
    for (const write of [...runs, ...texts, ...files]) owe(state, write);
  });
  await oweChangesOf(state, threadId);
}

/** Messages are merged when the conversation is pulled; what goes with them is found out only here. */
async function oweBeside(state: ThreadSyncState, cloud: CloudThreadClient, known: ThreadListEntry): Promise<void> {
  const { id: threadId, runs = [] } = known;
  const { texts, files } = await keptBeside(state.cache, threadId);
  const missing = await runWrites(state.cache, threadId, new Set(runs.filter(isMarked).map(({ id }) => id)));
  for (const write of [...missing, ...texts]) owe(state, write);
  for (const write of files) if (!(await isThere(cloud, threadId, write.fileId))) owe(state, write);
}

const isMarked = ({ ranOn, replicaId }: AgentRun): boolean => ranOn === 'cloud' || replicaId !== undefined;

async function isThere(cloud: CloudThreadClient, threadId: string, fileId: string): Promise<boolean> {
  try {
    await cloud.file(threadId, fileId);
    return true;
  } catch (error) {
    if (error instanceof CommandRefused && error.code === 'not_found') return false;
    throw error;
  }
}
