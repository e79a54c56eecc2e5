import type { ThreadStore } from '@corvelane/agents';
import type { EngineClient, EngineEvent, Persona } from '@corvelane/protocol';
import type { DeviceCredential } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { Emitter } from '@corvelane/storage';
import type { CloudScope } from '@corvelane/storage/cloud/scope';
import type { ThreadSync } from '../thread-sync/thread-sync.ts';

export interface CloudTurnsOptions {
  readonly scope: CloudScope<DeviceCredential>;
  readonly store: ThreadStore;
  readonly threads: ThreadSync;
  readonly events: Emitter<EngineEvent>;
  readonly client: EngineClient;
  /** Whether the built-in Assistant writes without review. */
  readonly assistantTrusted: () => Promise<boolean>;
  readonly persona: (agentId: string) => Promise<Pick<Persona, 'id' | 'model'>>;
  readonly workspaceModelRef: () => Promise<string>;
}

/** A run in the cloud whose stream this device reads. */
interface FollowedRun {
  readonly threadId: string;
  /** Ends the reading; what came of the run is then read from the conversation. */
  readonly over: AbortController;
}

export interface CloudTurnsState extends CloudTurnsOptions {
  /** By conversation: how the person gives up a turn whose run the cloud has yet to grant. */
  readonly beginning: Map<string, AbortController>;
  readonly following: Map<string, FollowedRun>;
  /** Conversations whose run ended, or was lost, without this device having read what came of it. */
  readonly unsettled: Set<string>;
}
