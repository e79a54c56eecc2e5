// Conversations: each with a transcript that counts its writes, so that nobody replaces what they have not seen.
import { actionsIn } from '@corvelane/agents/actions/derive';
import { MonthSpend } from '@corvelane/protocol/model/cloud/cloud-registrations';
import {
  AttachThreadFileRequest,
  ReplaceThreadMessagesRequest,
  SettledThreadCheckpoint,
  SettleThreadCheckpointRequest,
  ThreadFileDownload,
  ThreadList,
  ThreadRecord,
  ThreadRevision,
  ThreadText,
  ThreadTextKind,
  WriteThreadCheckpointRequest,
  WriteThreadMessagesRequest,
  WriteThreadMetaRequest,
  WriteThreadRunRequest,
  WriteThreadTextRequest,
} from '@corvelane/protocol/model/cloud/cloud-threads';
import { laterShape, shapeOf, statusRises, type Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import type { AgentRun } from '@corvelane/protocol/model/threads/runs';
import type { ThreadMessage, ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import { textField } from '@corvelane/protocol/util/objects';
import { strictRecord } from '@corvelane/protocol/util/schema';
import { openThread, openWorkspace } from './access.ts';
import { downloadOf, uploadedFor, type Blob } from './blobs.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { keptFor, type Cloud, type Person } from './state.ts';

/**
 * Keeps each person's conversations in memory and answers the requests that read and write them.
 * Handlers change a thread in place, and most of them stamp `updatedAt`, by which the list finds
 * what is new since a given time. Messages have a revision that a full replacement must match,
 * while appending needs none. A checkpoint write that would fall back to a lower status is
 * ignored, so that copies from several devices can meet. A deleted thread is emptied but stays in
 * the map, so that the list can report it.
 */
export interface Thread {
  readonly workspaceId: string;
  /** Null once the thread is deleted. */
  meta: ThreadMeta | null;
  /**
   * Compared as text, so all stamps need the one format that the clock gives.
   */
  updatedAt: string;
  messages: ThreadMessage[];
  /**
   * Raised by writes of messages; metadata, runs and checkpoints leave it alone.
   */
  revision: number;
  /**
   * Each run has its own stamp, so that the list can give only the runs written since a given
   * time.
   */
  readonly runs: Map<string, { run: AgentRun; writtenAt: string }>;
  readonly checkpoints: Map<string, Checkpoint>;
  /** By kind and key. */
  readonly texts: Map<string, string>;
  readonly files: Map<string, Blob>;
}

/** One that was not deleted. */
export type LiveThread = Thread & { meta: ThreadMeta };

/**
 * Any one of three things makes a conversation wait: a pending checkpoint, a message part that
 * asks for approval, or a pending action derived from the messages.
 */
const waits = ({ messages, checkpoints }: Thread): boolean =>
  [...checkpoints.values()].some(({ status }) => status === 'pending') ||
  messages.some(({ parts }) => parts.some((part) => textField(part, 'state') === 'approval-requested')) ||
  actionsIn(messages).pending.length > 0;

/** Raises the revision, also when nothing is new. */
export function append(cloud: Cloud, thread: Thread, messages: readonly ThreadMessage[]): number {
  // A message whose id is already held is dropped, not updated, so a device may send it again.
  // Holding a and b, a write of b and c leaves a, b, c.
  const known = new Set(thread.messages.map(({ id }) => id));
  thread.messages.push(...messages.filter(({ id }) => !known.has(id)));
  thread.updatedAt = cloud.clock.instant();
  return ++thread.revision;
}

/**
 * Replaces what was held of the same run. Thread and run get the same stamp, because the list
 * first filters threads by theirs: a run with a newer stamp than its thread could go unreported.
 */
export function writeRun(cloud: Cloud, thread: Thread, run: AgentRun): void {
  thread.updatedAt = cloud.clock.instant();
  thread.runs.set(run.id, { run, writtenAt: thread.updatedAt });
}

/**
 * Files the thread under the person, in place of whatever they hold under that id, so a caller has
 * to check first that the id is free.
 */
export function newThread(cloud: Cloud, person: Person, workspaceId: string, meta: ThreadMeta): LiveThread {
  const thread: LiveThread = {
    workspaceId,
    meta,
    updatedAt: cloud.clock.instant(),
    messages: [],
    revision: 0,
    runs: new Map(),
    checkpoints: new Map(),
    texts: new Map(),
    files: new Map(),
  };
  keptFor(cloud, person).threads.set(meta.id, thread);
  return thread;
}

/**
 * A checkpoint with no run, or with one that this thread does not hold, does not count as the
 * cloud's, and a device may write it.
 */
const isCloudChange = ({ runs }: Thread, { runId = '' }: Checkpoint): boolean => runs.get(runId)?.run.ranOn === 'cloud';

export function threadRoutes(cloud: Cloud): Route[] {
  const touch = (thread: Thread): void => void (thread.updatedAt = cloud.clock.instant());
  // Only the answer is altered: the spread makes a copy, and the stored thread keeps its real
  // `meta`. A deleted thread has none and passes through as it is.
  const obscured = <Entry extends { meta: ThreadMeta | null }>(entry: Entry): object =>
    entry.meta && cloud.habits.unreadable.has(entry.meta.id) ? { ...entry, meta: { newer: true } } : entry;

  return [
    route(
      'GET /api/workspaces/:id/threads',
      { answer: ThreadList, last: (list) => ({ ...list, threads: list.threads.map(obscured) }) },
      ({ params, query, person }) => {
        const workspace = openWorkspace(cloud, person, params['id']);
        const since = query.get('since') ?? '';
        // Deleted threads are not filtered out, since their null `meta` tells a device of the
        // deletion. The order is by last change, oldest first.
        const threads = [...keptFor(cloud, person).threads]
          .filter(([, { workspaceId, updatedAt }]) => workspaceId === workspace.id && updatedAt >= since)
          .toSorted(([, a], [, b]) => (a.updatedAt < b.updatedAt ? -1 : 1))
          .map(([id, thread]) => ({
            id,
            updatedAt: thread.updatedAt,
            meta: thread.meta,
            waiting: waits(thread),
            runs: [...thread.runs.values()].filter(({ writtenAt }) => writtenAt >= since).map(({ run }) => run),
          }));
        // Asked again with this instant as `since`, the list repeats what was stamped at that very
        // instant rather than dropping it, because both comparisons include the bound.
        return { threads, at: cloud.clock.instant() };
      },
    ),

    route('GET /api/threads/:id', { answer: ThreadRecord, last: obscured }, ({ params, person }) => {
      const { meta, messages, revision, runs, checkpoints } = openThread(cloud, person, params['id']);
      return {
        meta,
        messages,
        revision,
        runs: [...runs.values()].map(({ run }) => run),
        checkpoints: [...checkpoints.values()],
      };
    }),

    route('PUT /api/workspaces/:id/threads/:thread', { body: WriteThreadMetaRequest }, ({ body, params, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      // The id stands in the address and in the body, and the two must agree.
      if (body.meta.id !== params['thread']) refuse('INVALID_REQUEST');
      // Finds deleted threads too, so writing to one goes on to `openThread` and does not create
      // it anew.
      if (!keptFor(cloud, person).threads.has(body.meta.id)) {
        newThread(cloud, person, workspace.id, body.meta);
        return;
      }
      const thread = openThread(cloud, person, body.meta.id);
      thread.meta = body.meta;
      touch(thread);
    }),

    route('DELETE /api/threads/:id', { body: strictRecord({}) }, ({ params, person }) => {
      // Read from the map directly, so that a thread already deleted is still found. Deleting it
      // again then succeeds and leaves its stamp alone, while an unknown id is refused.
      const thread = keptFor(cloud, person).threads.get(params['id'] ?? '') ?? refuse('not_found');
      if (!thread.meta) return;
      thread.meta = null;
      thread.messages = [];
      for (const kept of [thread.runs, thread.checkpoints, thread.texts, thread.files]) kept.clear();
      touch(thread);
    }),

    route(
      'POST /api/threads/:id/messages',
      { body: WriteThreadMessagesRequest, answer: ThreadRevision },
      ({ body, params, person }) => ({
        revision: append(cloud, openThread(cloud, person, params['id']), body.messages),
      }),
    ),

    route(
      'PUT /api/threads/:id/messages',
      { body: ReplaceThreadMessagesRequest, answer: ThreadRevision },
      ({ body, params, person }) => {
        const thread = openThread(cloud, person, params['id']);
        // A device that read revision 4 is refused once another write has made it 5, and has to
        // read again before it replaces anything.
        if (body.revision !== thread.revision) refuse('version_conflict');
        // Emptied first, so that `append` knows no ids and takes the whole list, including new
        // wording under an old id.
        thread.messages = [];
        return { revision: append(cloud, thread, body.messages) };
      },
    ),

    route('PUT /api/threads/:id/runs/:run', { body: WriteThreadRunRequest }, ({ body, params, person }) => {
      if (body.run.id !== params['run']) refuse('INVALID_REQUEST');
      writeRun(cloud, openThread(cloud, person, params['id']), body.run);
    }),

    route(
      'PUT /api/threads/:id/checkpoints/:checkpoint',
      { body: WriteThreadCheckpointRequest },
      ({ body: { checkpoint }, params, person }) => {
        const thread = openThread(cloud, person, params['id']);
        if (checkpoint.id !== params['checkpoint']) refuse('INVALID_REQUEST');
        // What a cloud run proposed is not for a device to write; the settle route below refuses
        // it in the same way.
        if (isCloudChange(thread, checkpoint)) refuse('proposed_in_cloud');
        const held = thread.checkpoints.get(checkpoint.id);
        // Of two devices' copies the one that rose higher holds.
        if (held && statusRises(checkpoint.status, held.status)) return;
        // At equal status the shape decides. When the held copy stays, the request still succeeds,
        // and the thread's stamp does not move.
        if (held?.status === checkpoint.status && laterShape(held, checkpoint)) return;
        thread.checkpoints.set(checkpoint.id, checkpoint);
        touch(thread);
      },
    ),

    route(
      'POST /api/threads/:id/checkpoints/:checkpoint/settle',
      { body: SettleThreadCheckpointRequest, answer: SettledThreadCheckpoint },
      ({ body, params, person }) => {
        const thread = openThread(cloud, person, params['id']);
        const held = thread.checkpoints.get(params['checkpoint'] ?? '') ?? refuse('not_found');
        if (isCloudChange(thread, held)) refuse('proposed_in_cloud');
        // A status that does not rise is no error. The answer carries the held one, so the later
        // of two devices learns how it was settled.
        if (!statusRises(held.status, body.status)) return { status: held.status };
        // Only applying brings a new shape; any other outcome keeps the shape that was proposed.
        const shape = body.status === 'applied' ? shapeOf(body.change) : {};
        thread.checkpoints.set(held.id, { ...held, ...shape, status: body.status });
        touch(thread);
        return { status: body.status };
      },
    ),

    route(
      'PUT /api/threads/:id/texts/:kind/:key',
      { body: WriteThreadTextRequest },
      ({ body, params, person }) => void openThread(cloud, person, params['id']).texts.set(textKey(params), body.text),
    ),

    route('GET /api/threads/:id/texts/:kind/:key', { answer: ThreadText }, ({ params, person }) => ({
      text: openThread(cloud, person, params['id']).texts.get(textKey(params)) ?? refuse('not_found'),
    })),

    route('PUT /api/threads/:id/files/:file', { body: AttachThreadFileRequest }, ({ body, params, person }) => {
      const { id = '', file = '' } = params;
      // The thread is opened before the upload is looked up, so a refusal of the thread comes
      // first.
      openThread(cloud, person, id).files.set(file, uploadedFor(cloud, id, body.blobId));
    }),

    route('GET /api/threads/:id/files/:file', { answer: ThreadFileDownload }, ({ params, person }) => {
      const { files } = openThread(cloud, person, params['id']);
      return downloadOf(cloud, files.get(params['file'] ?? '') ?? refuse('not_found'));
    }),

    route('GET /api/workspaces/:id/agents/:agent/month-spend', { answer: MonthSpend }, ({ params, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      // The first seven characters are year and month, and a run counts when its `startedAt`
      // begins with them.
      const month = cloud.clock.instant().slice(0, 7);
      // Covers only the asking person's threads in this workspace, so other members' spending is
      // not in the sum. With no runs the sum is 0.
      const spent = [...keptFor(cloud, person).threads.values()]
        .filter(({ workspaceId }) => workspaceId === workspace.id)
        .flatMap(({ runs }) => [...runs.values()])
        .filter(({ run }) => run.agentId === params['agent'] && run.startedAt.startsWith(month));
      return { month, usd: spent.reduce((sum, { run }) => sum + run.costUsd, 0) };
    }),
  ];
}

/**
 * Writing and reading both build their key here, so they agree on `kind/key`, and a kind outside
 * the schema is refused in both.
 */
const textKey = ({ kind, key }: Readonly<Record<string, string>>): string =>
  ThreadTextKind.safeParse(kind).success ? `${kind}/${key}` : refuse('INVALID_REQUEST');
