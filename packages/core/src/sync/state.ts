import type { Actor } from '@corvelane/protocol';
import type { CloudCredential, DeviceCredential } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { CloudActivityEntry, CloudSyncStatus, SyncFailure } from '@corvelane/protocol/model/cloud/cloud-sync';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { ALREADY_CONNECTED, NOT_CONNECTED, RpcError, SIGNED_OUT } from '@corvelane/protocol';
import type { CloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';
import type { Engine } from '../engine/engine.ts';
import type { Binding } from '../replica/registry/binding.ts';
import type { Queue } from '../replica/registry/outbox.ts';
import { ReplicaRegistry } from '../replica/registry/registry.ts';
import type { Replica } from '../replica/replica.ts';

/** Of the person who is signed in on this device. */
export interface SyncSession extends DeviceCredential {
  userId: string;
}

/** The folder follows a cloud workspace in somebody's name. It ends when either changes. */
export interface Followed {
  readonly session: SyncSession;
  readonly client: CloudWorkspaceClient;
  readonly replica: Replica;
  /** Fails once this has ended, so that whatever is still under way cannot write into what came after it. */
  readonly registry: ReplicaRegistry;
  /** Settles when nothing of it goes on any more. */
  readonly end: () => Promise<void>;
}

/** What else every round brings into step, once the files are. */
export type RoundPart = (followed: Followed) => Promise<void>;

export interface SyncOptions {
  engine: Engine;
  /** The person, in whose name stands what they choose to keep. */
  actor: Actor;
  session: SyncSession | null;
  everyMs?: number;
  syncTimeoutMs?: number;
}

/** One folder and the cloud workspace that it follows, if any. The files beside this one work on it. */
export interface SyncState {
  readonly engine: Engine;
  readonly actor: Actor;
  readonly everyMs: number;
  readonly syncTimeoutMs: number | undefined;
  readonly registry: ReplicaRegistry;
  session: SyncSession | null;
  followed: Followed | null;
  hasStopped: boolean;

  /** One change at a time of what is followed, and for whom. Nobody waits in it for a round. */
  readonly changes: Mutex;
  readonly rounds: Mutex;
  readonly parts: Set<RoundPart>;
  timer: NodeJS.Timeout | null;
  /** The next look for a cloud that is out of reach. */
  lookingForCloud: NodeJS.Timeout | null;
  /** The stream on which the cloud says that something changed. */
  signals: AbortController | null;
  /** The first round since sync was last switched on. */
  firstRound: Promise<CloudSyncStatus> | null;
  /** Somebody wants another round. Any number of wishes makes one. */
  isAsked: boolean;
  isAnswering: boolean;
  /** Commands that waited when last looked. */
  queuedBefore: Queue;

  failure: SyncFailure | null;
  attention: number;
  isTransferring: boolean;
  hasReached: boolean;
  /** The next look at what waits comes when this has run out. */
  looking: NodeJS.Timeout | null;
  isLookDue: boolean;
  isCountDue: boolean;
  /** Newest last. */
  readonly log: CloudActivityEntry[];

  readonly sessionRefused: Emitter<void>;
  /** The folder is about to follow nothing any more; its record is still there. */
  readonly leaving: Emitter<Binding>;
  readonly registrations: Emitter<void>;
  readonly holds: Emitter<void>;
  readonly occurrences: Emitter<void>;
  readonly reachable: Emitter<void>;
  readonly answered: Emitter<void>;
}

const EVERY_MS = 30_000;

export const newSync = ({ engine, actor, session, everyMs = EVERY_MS, syncTimeoutMs }: SyncOptions): SyncState => ({
  engine,
  actor,
  everyMs,
  syncTimeoutMs,
  registry: ReplicaRegistry.open(engine.root),
  session,
  followed: null,
  hasStopped: false,
  changes: new Mutex(),
  rounds: new Mutex(),
  parts: new Set(),
  timer: null,
  lookingForCloud: null,
  signals: null,
  firstRound: null,
  isAsked: false,
  isAnswering: false,
  queuedBefore: { count: 0, newest: 0 },
  failure: null,
  attention: 0,
  isTransferring: false,
  hasReached: false,
  looking: null,
  isLookDue: false,
  isCountDue: false,
  log: [],
  sessionRefused: new Emitter(),
  leaving: new Emitter(),
  registrations: new Emitter(),
  holds: new Emitter(),
  occurrences: new Emitter(),
  reachable: new Emitter(),
  answered: new Emitter(),
});

/** What the folder follows. Null also when all has ended. */
export const binding = ({ registry, hasStopped }: SyncState): Binding | null =>
  hasStopped ? null : registry.binding();

export function signedIn({ session }: SyncState): SyncSession {
  if (!session) throw signedOut();
  return session;
}
export const signedOut = (): RpcError => new RpcError('nobody is signed in on this device', SIGNED_OUT);

export function connected(sync: SyncState): Binding {
  const bound = binding(sync);
  if (!bound) throw new RpcError('this folder follows no cloud workspace', NOT_CONNECTED);
  return bound;
}
export const alreadyConnected = (): RpcError =>
  new RpcError('this folder already follows a cloud workspace', ALREADY_CONNECTED);

export function following({ followed }: SyncState): Followed {
  if (!followed) throw signedOut();
  return followed;
}

/** The workspace client loads with the first session that needs it. */
export async function clientFor(credential: CloudCredential, signal?: AbortSignal): Promise<CloudWorkspaceClient> {
  const { cloudWorkspaceClient } = await import('@corvelane/storage/cloud/workspace-client');
  return cloudWorkspaceClient(credential, signal);
}
