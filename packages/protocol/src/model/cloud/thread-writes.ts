// What a device still has to tell the cloud about its conversations.
import { strictRecord, z } from '../../util/schema.ts';
import { Checkpoint } from '../pages/checkpoints.ts';
import { AgentRun } from '../threads/runs.ts';
import { ThreadFileId, ThreadId } from '../threads/thread-ids.ts';
import { ThreadMessage, ThreadMeta } from '../threads/threads.ts';
import { ThreadTextKind } from './cloud-threads.ts';

const write = <Kind extends string, Shape extends z.ZodRawShape>(kind: Kind, fields: Shape) =>
  strictRecord({ kind: z.literal(kind), threadId: ThreadId, ...fields });

export const ThreadWrite = z.discriminatedUnion('kind', [
  /** Of the cloud's meta only the fields named here are replaced, or all of them where none is named. */
  write('meta', { meta: ThreadMeta, changed: z.array(z.string()).optional() }),
  write('append', { messages: z.array(ThreadMessage) }),
  /** Replaces the transcript that the server holds at the revision. */
  write('rewrite', { messages: z.array(ThreadMessage), revision: z.int().min(0) }),
  write('run', { run: AgentRun }),
  write('checkpoint', { checkpoint: Checkpoint }),
  write('text', { textKind: ThreadTextKind, key: z.string(), text: z.string() }),
  /** The bytes are read from the thread's folder when they are sent. */
  write('file', { fileId: ThreadFileId }),
  write('delete', {}),
]);
export type ThreadWrite = z.infer<typeof ThreadWrite>;

/** Of two waiting writes with the same key only the later one is worth sending. Null for those that all count. */
export function threadWriteKey(write: ThreadWrite): string | null {
  switch (write.kind) {
    case 'meta':
    case 'delete':
      return '';
    case 'append':
    case 'rewrite':
      return null;
    case 'run':
      return write.run.id;
    case 'checkpoint':
      return write.checkpoint.id;
    case 'text':
      return `${write.textKind}/${write.key}`;
    case 'file':
      return write.fileId;
  }
}
