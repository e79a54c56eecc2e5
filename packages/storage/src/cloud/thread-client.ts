/*
 * Turns calls about threads into requests to the cloud and checks what comes back against a
 * schema. The client binds one credential into `command`, through which its methods go, the upload
 * ones included, so a refusal that carries a code reaches the caller as CommandRefused. Nothing is
 * remembered between calls: the caller keeps the moment that `list` answers and hands it back as
 * `since` the next time. Settling a checkpoint needs no client and makes its own calls from a
 * credential.
 */
import type { BlobId } from '@corvelane/protocol/model/cloud/cloud-blobs';
import {
  type CloudCredential,
  pathId,
  readAnswer,
  safeReadAnswer,
} from '@corvelane/protocol/model/cloud/cloud-requests';
import { MonthSpend } from '@corvelane/protocol/model/cloud/cloud-registrations';
import {
  type SettleThreadCheckpointRequest,
  SettledThreadCheckpoint,
  ThreadFileDownload,
  ThreadListEntry,
  ThreadRecord,
  ThreadRevision,
  ThreadText,
  type ThreadTextKind,
} from '@corvelane/protocol/model/cloud/cloud-threads';
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import type { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { type ThreadFileId, ThreadId } from '@corvelane/protocol/model/threads/thread-ids';
import type { ThreadMessage, ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { Instant, record, z } from '@corvelane/protocol/util/schema';
import { commandCalls, NO_ANSWER, pathText } from './request.ts';
import { uploadCalls } from './uploads.ts';

/**
 * The entries stay unchecked here, since a strict schema would fail the whole list over one of
 * them. listedThread then checks them one at a time.
 */
const ListedAnswer = record({ threads: z.array(z.unknown()), at: Instant });
/**
 * The least that an entry must carry to be listed at all: which thread it is and when it changed.
 */
const NamedEntry = record({ id: ThreadId, updatedAt: Instant });

/** A thread in a form that this device cannot read. It must not keep the others from it. */
type UnreadEntry = z.infer<typeof NamedEntry> & { unread: true };

/** Everything that a device asks of the cloud about the conversations of a workspace. */
export type CloudThreadClient = ReturnType<typeof cloudThreadClient>;
export function cloudThreadClient(credential: CloudCredential) {
  const command = commandCalls(credential);
  const thread = (id: ThreadId): string => `/api/threads/${pathId(id)}`;
  // A key of '', '.' or '..' makes pathText throw before anything is sent. A slash within a key is
  // encoded, so it cannot add a step to the path.
  const text = (id: ThreadId, kind: ThreadTextKind, key: string): string =>
    `${thread(id)}/texts/${kind}/${pathText(key)}`;
  const file = (id: ThreadId, fileId: ThreadFileId): string => `${thread(id)}/files/${pathText(fileId)}`;
  // Expects an empty answer: cloudRequest hands empty text to the schema as undefined, the one
  // value that NO_ANSWER accepts.
  const put = (path: string, body: object) => command(path, { method: 'PUT', body }, NO_ANSWER);
  return {
    /** What changed since the moment that the last answer named, or everything. */
    list: async (workspaceId: WorkspaceId, since: string | null) => {
      // Null leaves the query out and so asks for everything. A moment has to be encoded for its
      // colons and plus signs: '10:30' becomes `?since=10%3A30`.
      const query = since === null ? '' : `?since=${encodeURIComponent(since)}`;
      const path = `/api/workspaces/${workspaceId}/threads${query}`;
      const { at, threads } = await command(path, { method: 'GET' }, ListedAnswer);
      return { at, threads: threads.map(listedThread) };
    },
    read: (id: ThreadId) => command(thread(id), { method: 'GET' }, ThreadRecord),
    monthSpendUsd: (workspaceId: WorkspaceId, agentId: string) => {
      const path = `/api/workspaces/${workspaceId}/agents/${pathText(agentId)}/month-spend`;
      return command(path, { method: 'GET' }, MonthSpend);
    },

    writeMeta: (workspaceId: WorkspaceId, meta: ThreadMeta) =>
      put(`/api/workspaces/${workspaceId}/threads/${pathId(meta.id)}`, { version: 1, meta }),
    // Shares its path with replaceMessages, and the method alone tells them apart: POST adds to
    // the transcript, PUT puts another in its place.
    appendMessages: (id: ThreadId, messages: readonly ThreadMessage[]) =>
      command(`${thread(id)}/messages`, { method: 'POST', body: { version: 2, messages } }, ThreadRevision),
    /** Refused unless the transcript still stands at the revision. */
    replaceMessages: (id: ThreadId, messages: readonly ThreadMessage[], revision: number) =>
      command(`${thread(id)}/messages`, { method: 'PUT', body: { version: 2, messages, revision } }, ThreadRevision),
    writeRun: (id: ThreadId, run: AgentRun) => put(`${thread(id)}/runs/${pathId(run.id)}`, { version: 1, run }),
    writeCheckpoint: (id: ThreadId, checkpoint: Checkpoint) =>
      put(`${thread(id)}/checkpoints/${pathId(checkpoint.id)}`, { version: 1, checkpoint }),
    writeText: (id: ThreadId, kind: ThreadTextKind, key: string, written: string) =>
      put(text(id, kind, key), { version: 1, text: written }),
    readText: async (id: ThreadId, kind: ThreadTextKind, key: string): Promise<string> =>
      (await command(text(id, kind, key), { method: 'GET' }, ThreadText)).text,

    ...uploadCalls(command),
    // Only names a blob by its id; the bytes themselves travel through the upload calls.
    attachFile: (id: ThreadId, fileId: ThreadFileId, blobId: BlobId) => put(file(id, fileId), { version: 1, blobId }),
    file: (id: ThreadId, fileId: ThreadFileId) => command(file(id, fileId), { method: 'GET' }, ThreadFileDownload),
    delete: (id: ThreadId) => command(thread(id), { method: 'DELETE', body: {} }, NO_ANSWER),
  };
}

function listedThread(entry: unknown): ThreadListEntry | UnreadEntry {
  // An entry that fails the full schema is read again for its id and time alone, and marked
  // `unread`. If even those are missing, readAnswer throws, and `list` fails as a whole.
  const read = safeReadAnswer(ThreadListEntry, entry);
  return read.success ? read.data : { ...readAnswer(NamedEntry, entry), unread: true };
}

/** Tells the cloud how the person decided on a proposed change, and answers how it stands there now. */
export async function settleCheckpoint(
  credential: CloudCredential,
  threadId: ThreadId,
  checkpointId: string,
  body: SettleThreadCheckpointRequest,
): Promise<SettledThreadCheckpoint> {
  const path = `/api/threads/${pathId(threadId)}/checkpoints/${pathId(checkpointId)}/settle`;
  return commandCalls(credential)(path, { method: 'POST', body }, SettledThreadCheckpoint);
}
