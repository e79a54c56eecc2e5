import type { ThreadStore } from '@corvelane/agents';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { ThreadWrite } from '@corvelane/protocol/model/cloud/thread-writes';
import type { AgentRun } from '@corvelane/protocol/model/threads/runs';
import type { ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import type { Emitter } from '@corvelane/storage';
import type { CloudThreadClient } from '@corvelane/storage/cloud/thread-client';
import type { Proposals } from './proposals.ts';

export interface QueuedWrite {
  readonly seq: number;
  readonly write: ThreadWrite;
  /** As it is stored; a newer one may take its place while this one is on its way. */
  readonly body: string;
}

interface Placed {
  readonly id: ResourceId;
  readonly path: string;
  readonly deletedAt: string | null;
}

/** What the folder knows of the workspace that it follows, as far as conversations go. */
interface ThreadRegistry {
  binding(): { readonly workspaceId: WorkspaceId; readonly replicaId: string } | null;
  threadsSyncedAt(): string | null;
  setThreadsSyncedAt(at: string): void;

  enqueueThreadWrite(write: ThreadWrite): void;
  nextThreadWrite(after: number): QueuedWrite | null;
  pendingThreadWrites(): readonly QueuedWrite[];
  threadWritesWaiting(threadId: string): boolean;
  settleThreadWrite(seq: number, body: string): void;
  dropThreadWrites(threadId: string): void;

  /** The cloud's revision of the transcript that stands in this folder. */
  threadRevision(threadId: string): number;
  setThreadRevision(threadId: string, revision: number): void;
  /** Conversations that this version could not read. */
  unreadThreads(): readonly string[];
  setThreadUnread(threadId: string): void;

  resource(id: ResourceId): Placed | null;
  live(path: string): Placed | null;
  together<T>(work: () => T): T;
}

/** The exchange of a folder's conversations with the cloud. */
export interface ThreadSyncState {
  readonly registry: ThreadRegistry;
  /** Null while nobody is signed in. */
  readonly client: () => CloudThreadClient | null;
  /** Whether a turn of the conversation is going in this process. */
  readonly busy: (threadId: string) => boolean;
  readonly note: (entry: CloudActivityEntry) => void;
  readonly isClosed: () => boolean;
  readonly proposals: Proposals | null;
  /** Writes what came from the cloud, of which the cloud is then not told. */
  readonly cache: ThreadStore;
  /** Something of a conversation came from the cloud, or the conversation went. */
  readonly pulled: Emitter<{ threadId: string }>;
  readonly runPulled: Emitter<AgentRun>;

  /** How many changes of a conversation are being written to its folder now. */
  readonly writing: Map<string, number>;
  /** From which revision to which the own writes of a conversation have moved the cloud, while more of them wait. */
  readonly ownSteps: Map<string, Map<number, number>>;
  /** Why the cloud did not take what was last said in a conversation. */
  readonly refusals: Map<string, string>;
  /** The digest of the cloud's copy that was last taken, for as long as nothing is written here. */
  readonly taken: Map<string, string>;
  /** Conversations with a change that this device could not take yet. */
  readonly due: Set<string>;
}

/** This folder is ahead of the cloud, whose copy is not to take its place. */
export const isHeld = ({ busy, registry, writing }: ThreadSyncState, threadId: string): boolean =>
  busy(threadId) || writing.has(threadId) || registry.threadWritesWaiting(threadId);

/** The folder has left the workspace, or is closed, while something was still on its way. */
export class NoLongerFollowed extends Error {
  constructor() {
    super('this folder no longer follows the workspace');
  }
}

export interface Connection {
  readonly cloud: CloudThreadClient;
  readonly workspaceId: WorkspaceId;
  /** Serves only as long as the folder follows this workspace, so that nothing is noted for the next one. */
  readonly state: ThreadSyncState;
}

/** The way to the workspace that the folder follows, while there is one. */
export function connected(state: ThreadSyncState): Connection | null {
  if (state.isClosed()) return null;
  const cloud = state.client();
  const binding = state.registry.binding();
  if (!cloud || !binding) return null;
  const { workspaceId, replicaId } = binding;
  const isFollowed = (): boolean => !state.isClosed() && state.registry.binding()?.replicaId === replicaId;
  const registry = new Proxy(state.registry, {
    get(target, name) {
      if (!isFollowed()) throw new NoLongerFollowed();
      return Reflect.get(target, name);
    },
  });
  return { cloud, workspaceId, state: { ...state, registry } };
}

export const now = (): string => new Date().toISOString();
