/*
 * Reads, changes, lists and deletes the meta record that each conversation keeps in its folder.
 * Writes go through changeThread, which lets no other change come in between, and through share,
 * so that a remote hears of them. A plain read throws on a damaged record, while listing and
 * deletion wrap it in unlessUnreadable, so that one bad conversation stops neither.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { SAFE_ID } from '@corvelane/protocol';
import { THREAD_META_VERSION, type ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import { namesIn } from '../folder.ts';
import { META_FILE, parseMeta, unlessUnreadable } from '../records.ts';
import { byTime, changeThread, now, readRecord, share, writeRecord, type ThreadState } from '../state.ts';
import { leaveLimits, leftLimits, limitsIn, type ThreadLimits } from './kept-limits.ts';
import { hiddenStub } from './meta-changes.ts';

export async function readMeta(threads: ThreadState, threadId: string): Promise<ThreadMeta | null> {
  const path = join(threads.folders.of(threadId), META_FILE);
  return readRecord(threads, { threadId, file: META_FILE, path }, parseMeta);
}

/** Those of a conversation that is deleted still hold. */
export async function limitsOf(threads: ThreadState, threadId: string): Promise<ThreadLimits> {
  const meta = await readMeta(threads, threadId);
  return meta ? limitsIn(meta) : leftLimits(threads, threadId);
}

/** Changes the meta as it stands now, with no other change in between. Null leaves everything as it is. */
export function changeMeta<Changed extends ThreadMeta | null>(
  threads: ThreadState,
  threadId: string,
  change: (meta: ThreadMeta | null) => Changed,
): Promise<Changed> {
  // The read belongs inside the turn: two changes that both read first would build on the same old
  // meta, and the later write would lose the earlier one. An unreadable meta throws here, before
  // anything is written over it.
  return changeThread(threads, threadId, async () => {
    const before = await readMeta(threads, threadId);
    // The callback gets a copy, so it may edit its argument in place while `before` still tells
    // share how things stood.
    const changed = change(structuredClone(before));
    if (!changed) return changed;
    const meta = { ...changed, metaVersion: THREAD_META_VERSION };
    const path = join(threads.folders.of(threadId), META_FILE);
    await share(threads, { threadId, kind: 'meta', meta, before }, () => writeRecord(path, meta));
    return meta;
  });
}

export async function choose(
  threads: ThreadState,
  threadId: string,
  agentId: string,
  choice: Partial<ThreadMeta>,
): Promise<void> {
  const updatedAt = now();
  // A key that the choice holds as undefined clears the stored value: the spread overrides it and
  // JSON then drops it.
  await changeMeta(threads, threadId, (meta) => ({
    ...(meta ?? hiddenStub(threadId, agentId, updatedAt)),
    ...choice,
    updatedAt,
  }));
}

export async function threadIds({ folders }: ThreadState): Promise<string[]> {
  return (await namesIn(folders.all, 'folders')).filter((name) => SAFE_ID.test(name));
}

export async function listThreads(threads: ThreadState, agentId?: string): Promise<ThreadMeta[]> {
  const ids = await threadIds(threads);
  const metas = await Promise.all(ids.map((threadId) => unlessUnreadable(readMeta(threads, threadId))));
  return metas
    .filter((meta) => meta !== null)
    .filter((meta) => agentId === undefined || meta.agentId === agentId)
    .toSorted((a, b) => byTime(b.updatedAt, a.updatedAt));
}

export async function deleteThread(threads: ThreadState, threadId: string): Promise<void> {
  await changeThread(threads, threadId, async () => {
    const folder = threads.folders.of(threadId);
    const meta = await unlessUnreadable(readMeta(threads, threadId));
    // The limits must be left before the folder goes, as limitsOf looks for them once the meta is
    // missing. An unreadable meta leaves none, but its folder is still removed.
    if (meta) await leaveLimits(threads, meta);
    await share(threads, { threadId, kind: 'delete' }, () => rm(folder, { recursive: true, force: true }));
  });
}
