import { setTimeout as pause } from 'node:timers/promises';
import { ThreadStore } from '@corvelane/agents';
import type { ThreadChange, ThreadRemote } from '@corvelane/agents/threads/remote';
import { CLOUD_UNREACHABLE, RpcError } from '@corvelane/protocol';
import type { ThreadRecord } from '@corvelane/protocol/model/cloud/cloud-threads';
import { type Checkpoint, shapeOf } from '@corvelane/protocol/model/pages/checkpoints';
import { Emitter } from '@corvelane/storage';
import { cloudFailureKind, CommandRefused } from '@corvelane/storage/cloud/failures';
import { notInCloud } from '@corvelane/storage/cloud/scope';
import { fetchVerified } from '@corvelane/storage/cloud/uploads';
import { Repeated } from '../background.ts';
import * as proposals from './proposals.ts';
import { pullReadable, takeListed } from './round.ts';
import { sendAll } from './sending.ts';
import { catchUp, share } from './sharing.ts';
import { connected, NoLongerFollowed, type ThreadSyncState } from './state.ts';
import { pull, UNREADABLE } from './taking.ts';

/** How long somebody waits for other devices' words before they go on without them. */
const PATIENCE_MS = 2500;

interface ThreadSyncOptions extends Pick<ThreadSyncState, 'registry' | 'client' | 'busy' | 'note'> {
  readonly root: string;
  readonly proposals: Omit<proposals.Proposals, 'landing' | 'noted'> | null;
}

/** Keeps the conversations of a folder and those of the cloud workspace that it follows the same. */
export class ThreadSync implements ThreadRemote {
  readonly #state: ThreadSyncState;
  readonly #sending = new Repeated(() => sendAll(this.#state));
  readonly #stopHearing: () => void;
  #rounds = 0;
  #isClosed = false;
  /** Something of a conversation came from the cloud, or the conversation was deleted elsewhere. */
  readonly pulled: ThreadSyncState['pulled'];
  readonly runPulled: ThreadSyncState['runPulled'];
  /** The person rejected a change here that was approved on another device, and so applied. */
  readonly overruled = new Emitter<Checkpoint>();
  /** A round has taken all that there was. */
  readonly upToDate = new Emitter();

  constructor({ root, proposals: decided, ...options }: ThreadSyncOptions) {
    this.#state = {
      ...options,
      proposals: decided && { ...decided, landing: new Set(), noted: new Map() },
      isClosed: () => this.#isClosed,
      cache: new ThreadStore(root),
      pulled: new Emitter(),
      runPulled: new Emitter(),
      writing: new Map(),
      ownSteps: new Map(),
      refusals: new Map(),
      taken: new Map(),
      due: new Set(),
    };
    this.pulled = this.#state.pulled;
    this.runPulled = this.#state.runPulled;
    this.#stopHearing = this.#state.proposals
      ? proposals.hearChanges(this.#state, this.#state.proposals, this.#send)
      : () => undefined;
  }

  get replicaId(): string | null {
    return this.#isClosed ? null : (this.#state.registry.binding()?.replicaId ?? null);
  }

  follows = (): boolean => this.replicaId !== null;

  /** Finishes what an earlier process began to write. Before anything else looks at the conversations. */
  catchUp = (): Promise<void> => catchUp(this.#state);

  async share<T>(change: ThreadChange, write: () => Promise<T>): Promise<T> {
    if (!this.follows()) return write();
    try {
      const written = await share(this.#state, change, write);
      if (change.kind === 'run') proposals.runEnded(this.#state, change.run);
      return written;
    } finally {
      this.#send();
    }
  }

  /** What cannot go now waits for the next change or round, which says why. */
  #send = (): void => void this.#sending.ask().catch(logUnexpected);

  /** Sends what waits. Fails when the cloud is out of reach. */
  flush = (): Promise<void> => this.#sending.ask();

  /** Fails unless the cloud has everything that was said in the conversation. */
  async flushThread(threadId: string): Promise<void> {
    await this.flush();
    const refusal = this.#state.refusals.get(threadId);
    if (refusal !== undefined) throw new CommandRefused(refusal as CommandRefused['code']);
    if (this.#state.registry.threadWritesWaiting(threadId)) throw notInCloud();
  }

  /** Answers the cloud's copy, or null when there is none to have now. */
  async pull(threadId: string): Promise<ThreadRecord | null> {
    const there = await this.#pull(threadId);
    return there === UNREADABLE ? null : there;
  }

  async tellOthers(): Promise<void> {
    if (this.follows())
      await Promise.race([this.flush(), pause(PATIENCE_MS, null, { ref: false })]).catch(logUnexpected);
  }

  /**
   * Takes what was said on other devices, unless the cloud takes long to answer. Fails for a conversation of which this
   * device has only the name: nobody could go on with that.
   */
  bringUpToDate = async (threadId: string): Promise<void> => {
    if (!this.follows()) return;
    const taken = this.flush().then(() => this.pull(threadId));
    const isHere = await Promise.race([taken, pause(PATIENCE_MS, null, { ref: false })]).catch(logUnexpected);
    if (isHere) return;
    const { cache } = this.#state;
    const meta = await cache.readMeta(threadId);
    if (!meta?.runCount || (await cache.readMessages(threadId)).length > 0) return;
    throw new RpcError('This conversation has not arrived on this device yet.', CLOUD_UNREACHABLE);
  };

  #pull = (threadId: string) => pull(this.#state, threadId, (change) => this.overruled.emit(change));

  async reconcile(): Promise<void> {
    const connection = connected(this.#state);
    if (!connection) return;
    await proposals.oweUnsent(connection.state);
    await this.flush();
    if (this.#rounds++ === 0) await this.#readAnew(connection.state);
    await takeListed(connection, this.#pull);
    await this.flush();
    this.upToDate.emit();
  }

  /** Since the last start this application may have become able to read them. */
  async #readAnew(state: ThreadSyncState): Promise<void> {
    for (const threadId of state.registry.unreadThreads()) await pullReadable(state, threadId, this.#pull);
  }

  async fetchText(threadId: string, kind: 'extract' | 'result', key: string): Promise<string | null> {
    return unlessMissing(this.#connected?.cloud.readText(threadId, kind, key));
  }

  async fetchFile(threadId: string, fileId: string): Promise<Uint8Array | null> {
    const found = await unlessMissing(this.#connected?.cloud.file(threadId, fileId));
    return found && fetchVerified(found.url, found.checksum);
  }

  async monthSpendUsd(agentId: string): Promise<number | null> {
    const way = this.#connected;
    const spent = await way?.cloud.monthSpendUsd(way.workspaceId, agentId).catch(() => null);
    return spent?.usd ?? null;
  }

  get #connected() {
    return connected(this.#state);
  }

  /** Whether the cloud hears of a proposed change at all. */
  shares = (change: Checkpoint): boolean => proposals.isShared(this.#state, change);
  isPageGone = (change: Checkpoint): boolean => proposals.isPageGone(this.#state, change);

  /** Notes a decision that was made here. */
  decided = (change: Checkpoint): void => {
    proposals.oweChange(this.#state, change);
    this.#send();
  };

  withoutTelling = <T>(id: string, work: () => Promise<T>): Promise<T> =>
    this.#state.proposals ? proposals.withoutTelling(this.#state.proposals, id, work) : work();

  /** Tells the cloud of a decision at once, and answers how the change stands there now. */
  async report(threadId: string, change: Checkpoint, status: 'applied' | 'rejected'): Promise<Checkpoint['status']> {
    const { proposals: decided } = this.#state;
    if (!decided) throw new Error('this folder reports no proposed change to the server');
    const body = { version: 1, ...(status === 'applied' ? { status, change: shapeOf(change) } : { status }) } as const;
    return (await decided.settle(threadId, change.id, body)).status;
  }

  /** What is under way stops at its next step, and goes on at the next start. */
  close(): void {
    this.#isClosed = true;
    this.#stopHearing();
  }
}

/** That the cloud is out of reach the rounds tell already. */
function logUnexpected(error: unknown): null {
  const isExpected = error instanceof NoLongerFollowed || cloudFailureKind(error) !== 'app_error';
  if (!isExpected) console.error('conversations could not be exchanged with the cloud', error);
  return null;
}

async function unlessMissing<T>(found: Promise<T> | undefined): Promise<T | null> {
  try {
    return (await found) ?? null;
  } catch (error) {
    if (error instanceof CommandRefused && error.code === 'not_found') return null;
    throw error;
  }
}
