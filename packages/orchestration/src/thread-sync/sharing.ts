// What is written here is owed to the cloud before it stands in the folder, so that no crash makes either forget it.
import { isDeepStrictEqual } from 'node:util';
import type { ThreadChange } from '@corvelane/agents/threads/remote';
import type { ThreadMeta } from '@corvelane/protocol';
import type { ThreadWrite } from '@corvelane/protocol/model/cloud/thread-writes';
import { mergeTranscripts } from './merging.ts';
import type { ThreadSyncState } from './state.ts';

export function owe({ registry, taken }: ThreadSyncState, write: ThreadWrite): void {
  if (!registry.binding()) return;
  // A copy that later goes back to an earlier state must not be passed over.
  taken.delete(write.threadId);
  registry.enqueueThreadWrite(write);
}

export async function share<T>(state: ThreadSyncState, change: ThreadChange, write: () => Promise<T>): Promise<T> {
  const { writing, refusals } = state;
  const { threadId, kind } = change;
  if (kind === 'append') refusals.delete(threadId);
  writing.set(threadId, (writing.get(threadId) ?? 0) + 1);
  try {
    try {
      owe(state, writeOf(state, change));
    } catch (error) {
      // The person's work comes first. What the cloud lacks is found out when its copy is read.
      console.error(`a change of conversation ${threadId} could not be noted for the cloud`, error);
    }
    return await write();
  } finally {
    const left = writing.get(threadId)! - 1;
    if (left > 0) writing.set(threadId, left);
    else writing.delete(threadId);
  }
}

function writeOf({ registry }: ThreadSyncState, change: ThreadChange): ThreadWrite {
  switch (change.kind) {
    case 'meta': {
      const { threadId, kind, meta, before } = change;
      return { threadId, kind, meta, ...(before && { changed: changedFields(before, meta) }) };
    }
    case 'rewrite':
      return { ...change, messages: [...change.messages], revision: registry.threadRevision(change.threadId) };
    case 'append':
      return { ...change, messages: [...change.messages] };
    case 'run':
    case 'text':
    case 'file':
    case 'delete':
      return change;
  }
}

function changedFields(before: ThreadMeta, after: ThreadMeta): string[] {
  const names = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...names].filter((name) => !isDeepStrictEqual(Reflect.get(before, name), Reflect.get(after, name)));
}

/** Writes to the folder what a process owed the cloud and did not come to write there. */
export async function catchUp({ registry, cache }: ThreadSyncState): Promise<void> {
  for (const { write } of registry.pendingThreadWrites()) {
    const { threadId } = write;
    if (write.kind === 'delete') await cache.deleteThread(threadId);
    if (write.kind === 'meta') await cache.changeMeta(threadId, (meta) => differs(meta, write.meta));
    if (write.kind === 'append') await cache.appendMessages(threadId, write.messages);
    if (write.kind === 'rewrite') {
      await cache.changeMessages(threadId, (held) => keepEqual(held, mergeTranscripts(write.messages, held)));
    }
    if (write.kind === 'run') {
      const held = await cache.readRunFile(threadId, write.run.id);
      if (differs(held, write.run)) await cache.writeRun(write.run);
    }
    if (write.kind === 'text') {
      const { textKind, key, text } = write;
      const [read, put] =
        textKind === 'result' ? [cache.readResult, cache.writeResult] : [cache.readExtract, cache.writeExtract];
      if ((await read(threadId, key)) !== text) await put(threadId, key, text);
    }
  }
}

const differs = <T>(held: T | null, next: T): T | null => (isDeepStrictEqual(held, next) ? null : next);

/** `held` itself where nothing is new. */
export const keepEqual = <T extends readonly unknown[]>(held: T, next: T): T =>
  isDeepStrictEqual(held, next) ? held : next;
