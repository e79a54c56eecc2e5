// Changes of pages that wait for the person travel with the conversation in which an agent proposed them.
import { MAX_JSON_BODY_BYTES } from '@corvelane/protocol/model/cloud/cloud-requests';
import type {
  SettledThreadCheckpoint,
  SettleThreadCheckpointRequest,
} from '@corvelane/protocol/model/cloud/cloud-threads';
import type { Checkpoint, CheckpointStatus, ProposalShape } from '@corvelane/protocol/model/pages/checkpoints';
import type { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { Emitter } from '@corvelane/storage';
import { inBackground } from '../background.ts';
import { owe } from './sharing.ts';
import type { ThreadSyncState } from './state.ts';

/** The history of changes, as far as proposals need it. */
interface History {
  readonly events: Emitter<{ kind: 'created' | 'updated'; checkpoint: Checkpoint }>;
  get(id: string): Checkpoint | null;
  list(filter: { status?: CheckpointStatus; threadIds?: readonly string[]; runIds?: readonly string[] }): Checkpoint[];
  import(checkpoint: Checkpoint): boolean;
  setStatus(id: string, status: CheckpointStatus, at?: string): Checkpoint;
  setRefused(id: string, refused: Checkpoint['refused'] | null): void;
  takeShape(id: string, shape: ProposalShape): Checkpoint;
  /** Made here, and never taken by the cloud. */
  unsent(): Checkpoint[];
  markSent(id: string): void;
}

interface Applied {
  readonly refused?: 'file_changed' | 'page_not_synced';
}

export interface Proposals {
  readonly checkpoints: History;
  readonly apply: (id: string) => Promise<Applied>;
  readonly reapply: (id: string) => Promise<Applied>;
  readonly settle: (
    threadId: string,
    checkpointId: string,
    body: SettleThreadCheckpointRequest,
  ) => Promise<SettledThreadCheckpoint>;
  /** Those that are being landed or decided now; what happens to them is no news for the cloud. */
  readonly landing: Set<string>;
  /** Why each was last not taken, so that the person reads every reason once. */
  readonly noted: Map<string, string>;
}

/** Where another device finds the page, even after it moved. */
export const resourceOf = ({ registry }: ThreadSyncState, { resourceId, pagePath }: Checkpoint): string | undefined =>
  resourceId ?? registry.live(pagePath)?.id;

/** Whether a change goes to the cloud. */
export function isShared(state: ThreadSyncState, change: Checkpoint): boolean {
  if (change.threadId === undefined || change.threadId === '') return false;
  const makesItsPage = change.intent === 'create_folder' || (change.intent === 'write' && change.before === '');
  if (!makesItsPage && resourceOf(state, change) === undefined) return false;
  return Buffer.byteLength(JSON.stringify({ version: 1, checkpoint: change })) <= MAX_JSON_BODY_BYTES;
}

export function oweChange(state: ThreadSyncState, change: Checkpoint): void {
  const { threadId } = change;
  if (threadId === undefined) return;
  const resourceId = resourceOf(state, change);
  owe(state, { kind: 'checkpoint', threadId, checkpoint: { ...change, ...(resourceId && { resourceId }) } });
}

/** A run may extend what it proposed until it ends. */
export function runEnded(state: ThreadSyncState, { id, threadId, status, ranOn }: AgentRun): void {
  if (status === 'running' || ranOn === 'cloud' || !state.proposals || !state.registry.binding()) return;
  const made = state.proposals.checkpoints.list({ status: 'pending', threadIds: [threadId], runIds: [id] });
  for (const change of made) if (isShared(state, change)) oweChange(state, change);
}

/** What a run in the cloud proposed the cloud knows. */
async function isFinal({ cache }: ThreadSyncState, { threadId, runId }: Checkpoint): Promise<boolean> {
  if (threadId === undefined || runId === undefined) return true;
  const run = await cache.readRunFile(threadId, runId);
  return !run || (run.ranOn !== 'cloud' && run.status !== 'running');
}

const waitingFor = ({ registry }: ThreadSyncState, { id, threadId = '' }: Checkpoint) =>
  registry.threadWritesWaiting(threadId)
    ? registry.pendingThreadWrites().filter(({ write }) => write.kind === 'checkpoint' && write.checkpoint.id === id)
    : [];

/** `send` is called once something new is owed. */
export function hearChanges(state: ThreadSyncState, proposals: Proposals, send: () => void): () => void {
  const { checkpoints, landing } = proposals;
  const oweIfFinal = async ({ id }: Checkpoint): Promise<void> => {
    const change = checkpoints.get(id);
    if (!change || !(await isFinal(state, change)) || landing.has(id)) return;
    oweChange(state, checkpoints.get(id) ?? change);
    send();
  };
  return checkpoints.events.on(({ kind, checkpoint }) => {
    const { id, threadId, status } = checkpoint;
    if (threadId === undefined || landing.has(id) || (kind === 'created' && status !== 'pending')) return;
    if (!state.registry.binding() || !isShared(state, checkpoint)) return;
    const waiting = waitingFor(state, checkpoint);
    if (waiting.length > 0 && status !== 'pending') {
      oweChange(state, checkpoint);
      send();
      return;
    }
    for (const { seq, body } of waiting) state.registry.settleThreadWrite(seq, body);
    inBackground(oweIfFinal(checkpoint), 'a proposed change could not be noted for the cloud');
  });
}

/** Made before the folder followed the workspace, or on a page that the cloud took only later. */
export async function oweUnsent(state: ThreadSyncState): Promise<void> {
  for (const change of state.proposals?.checkpoints.unsent() ?? []) {
    if (!isShared(state, change) || waitingFor(state, change).length > 0) continue;
    if (await isFinal(state, change).catch(() => false)) oweChange(state, change);
  }
}

/** Of a conversation that the cloud has never seen. */
export async function oweChangesOf(state: ThreadSyncState, threadId: string): Promise<void> {
  for (const change of state.proposals?.checkpoints.list({ status: 'pending', threadIds: [threadId] }) ?? []) {
    if (isShared(state, change) && (await isFinal(state, change))) oweChange(state, change);
  }
}

/** A change is decided here, and the caller tells the cloud itself. */
export async function withoutTelling<T>({ landing }: Proposals, id: string, work: () => Promise<T>): Promise<T> {
  landing.add(id);
  try {
    return await work();
  } finally {
    landing.delete(id);
  }
}

/** Whether this folder has no page any more for the change. */
export function isPageGone({ registry }: ThreadSyncState, { resourceId, pagePath }: Checkpoint): boolean {
  if (!registry.binding()) return true;
  if (resourceId === undefined) return registry.live(pagePath) === null;
  const page = placedAt(registry, resourceId);
  return !page || page.deletedAt !== null;
}

export function placedAt(registry: ThreadSyncState['registry'], resourceId: string) {
  const id = ResourceId.safeParse(resourceId).data;
  return id ? registry.resource(id) : null;
}
