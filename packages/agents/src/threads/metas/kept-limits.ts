import type { ThreadMeta } from '@corvelane/protocol';
import { record, z } from '@corvelane/protocol/util/schema';
import { parseJsonAs } from '@corvelane/storage';
import { readRecord, writeRecord, type ThreadState } from '../state.ts';

const Limits = record({
  connectorsOff: z.array(z.string()).optional(),
  webOff: z.boolean().optional(),
  scopeFolders: z.array(z.string()).optional(),
});

/** What the person keeps from the agents of a conversation, and from those that they hand work to. */
export type ThreadLimits = z.infer<typeof Limits>;

export const limitsIn = ({ connectorsOff, webOff, scopeFolders }: ThreadMeta): ThreadLimits => ({
  ...(connectorsOff?.length && { connectorsOff }),
  ...(webOff && { webOff }),
  ...(scopeFolders && { scopeFolders }),
});

/** For a conversation that is about to be deleted: work that it handed on may begin later. */
export async function leaveLimits({ folders }: ThreadState, meta: ThreadMeta): Promise<void> {
  const limits = limitsIn(meta);
  if (Object.keys(limits).length > 0) await writeRecord(folders.limits(meta.id), limits);
}

export async function leftLimits(threads: ThreadState, threadId: string): Promise<ThreadLimits> {
  const path = threads.folders.limits(threadId);
  const left = await readRecord(threads, { threadId, file: 'limits', path }, (_, text) => parseJsonAs(text, Limits));
  return left ?? {};
}
