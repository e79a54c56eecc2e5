// The cloud's copy of a conversation, and the requests that keep it.
import { Instant, strictRecord, z } from '../../util/schema.ts';
import { Checkpoint, CheckpointStatus, ProposalShape } from '../pages/checkpoints.ts';
import { BlobDownload, BlobId } from './cloud-blobs.ts';
import { AgentRun } from '../threads/runs.ts';
import { ThreadId } from '../threads/thread-ids.ts';
import { ThreadMessage, ThreadMeta } from '../threads/threads.ts';

/** The text extracted from an attached file, by its file id; a long tool result, by its tool call id. */
export const ThreadTextKind = z.enum(['extract', 'result']);
export type ThreadTextKind = z.infer<typeof ThreadTextKind>;

export const ThreadListEntry = strictRecord({
  id: ThreadId,
  updatedAt: Instant,
  /** Null when the thread was deleted. */
  meta: ThreadMeta.nullable(),
  /** Something in the thread waits for the person. */
  waiting: z.boolean(),
  /** Those written since the time that the listing starts from. */
  runs: z.array(AgentRun).optional(),
});
export type ThreadListEntry = z.infer<typeof ThreadListEntry>;

/** The next listing asks for what changed since `at`. */
export const ThreadList = strictRecord({ threads: z.array(ThreadListEntry), at: Instant });
export type ThreadList = z.infer<typeof ThreadList>;

const Revision = z.int().min(0);

export const ThreadRecord = strictRecord({
  meta: ThreadMeta,
  messages: z.array(ThreadMessage),
  /** Stated by a request that replaces the transcript, and refused once it is no longer current. */
  revision: Revision,
  runs: z.array(AgentRun),
  checkpoints: z.array(Checkpoint),
});
export type ThreadRecord = z.infer<typeof ThreadRecord>;

/** Goes to the cloud before any of the thread's runs. */
export const WriteThreadMetaRequest = strictRecord({ version: z.literal(1), meta: ThreadMeta });
export type WriteThreadMetaRequest = z.infer<typeof WriteThreadMetaRequest>;

/** Appends to the transcript. */
export const WriteThreadMessagesRequest = strictRecord({ version: z.literal(2), messages: z.array(ThreadMessage) });
export type WriteThreadMessagesRequest = z.infer<typeof WriteThreadMessagesRequest>;
export const ReplaceThreadMessagesRequest = WriteThreadMessagesRequest.extend({ revision: Revision });
export type ReplaceThreadMessagesRequest = z.infer<typeof ReplaceThreadMessagesRequest>;
export const ThreadRevision = strictRecord({ revision: Revision });
export type ThreadRevision = z.infer<typeof ThreadRevision>;

export const WriteThreadRunRequest = strictRecord({ version: z.literal(1), run: AgentRun });
export type WriteThreadRunRequest = z.infer<typeof WriteThreadRunRequest>;

export const WriteThreadCheckpointRequest = strictRecord({ version: z.literal(1), checkpoint: Checkpoint });
export type WriteThreadCheckpointRequest = z.infer<typeof WriteThreadCheckpointRequest>;

/** Decides a proposal; it is applied in the shape that the deciding device holds. */
export const SettleThreadCheckpointRequest = z.discriminatedUnion('status', [
  strictRecord({ version: z.literal(1), status: z.literal('applied'), change: ProposalShape }),
  strictRecord({ version: z.literal(1), status: z.literal('rejected') }),
]);
export type SettleThreadCheckpointRequest = z.infer<typeof SettleThreadCheckpointRequest>;
export const SettledThreadCheckpoint = strictRecord({ status: CheckpointStatus });
export type SettledThreadCheckpoint = z.infer<typeof SettledThreadCheckpoint>;

export const ThreadText = strictRecord({ text: z.string() });
export type ThreadText = z.infer<typeof ThreadText>;
export const WriteThreadTextRequest = ThreadText.extend({ version: z.literal(1) });
export type WriteThreadTextRequest = z.infer<typeof WriteThreadTextRequest>;

export const AttachThreadFileRequest = strictRecord({ version: z.literal(1), blobId: BlobId });
export type AttachThreadFileRequest = z.infer<typeof AttachThreadFileRequest>;
export const ThreadFileDownload = BlobDownload;
export type ThreadFileDownload = BlobDownload;
