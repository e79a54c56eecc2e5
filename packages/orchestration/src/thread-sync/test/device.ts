// A folder of conversations on one device, which follows a workspace of the stand-in cloud.
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ThreadStore } from '@corvelane/agents';
import { ReplicaRegistry } from '@corvelane/core/replica/registry/registry';
import type { ThreadMessage } from '@corvelane/protocol';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { cloudThreadClient } from '@corvelane/storage/cloud/thread-client';
import type { CloudWorkspace, StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { ThreadSync } from '../thread-sync.ts';

/**
 * The store writes through the sync, and both keep their state under the same root, so opening
 * that root again brings the device back.
 */
export interface Device {
  readonly root: string;
  readonly registry: ReplicaRegistry;
  readonly sync: ThreadSync;
  readonly store: ThreadStore;
  readonly notes: CloudActivityEntry[];
  /** Conversations with a turn that is going. */
  readonly turns: Set<string>;
  /**
   * Read whenever the sync asks for its client; while false it gets null, just as if nobody were
   * signed in.
   */
  isOnline: boolean;
  close(): void;
}

export function bind(registry: ReplicaRegistry, cloud: StandInCloud, workspace: Pick<CloudWorkspace, 'id'>): void {
  registry.bind({ workspaceId: workspace.id, userId: cloud.mara.id, name: 'Studio', relayUrl: '', maxFileBytes: null });
}

/**
 * Without a workspace the folder stays as its registry has it, bound or not. A root that is given
 * is opened again, otherwise a fresh temporary folder is made.
 */
export function openDevice(
  cloud: StandInCloud,
  workspace: Pick<CloudWorkspace, 'id'> | null,
  root = mkdtempSync(join(tmpdir(), 'device-')),
): Device {
  const registry = ReplicaRegistry.open(root);
  // A binding that the folder already has is kept, so reopening does not bind it anew.
  if (workspace && !registry.binding()) bind(registry, cloud, workspace);
  const client = cloudThreadClient({ api: cloud.address, cookie: cloud.mara.cookie });
  const turns = new Set<string>();
  const notes: CloudActivityEntry[] = [];
  const sync = new ThreadSync({
    root,
    registry,
    // Looks at the device that is declared further down, so it must not be called before that
    // constant is set.
    client: () => (device.isOnline ? client : null),
    busy: (threadId) => turns.has(threadId),
    note: (entry) => void notes.push(entry),
    proposals: null,
  });
  let isClosed = false;
  const device: Device = {
    root,
    registry,
    sync,
    store: new ThreadStore(root, sync),
    notes,
    turns,
    isOnline: true,
    close() {
      // A second call does nothing. The sync goes first, since it works on the registry.
      if (isClosed) return;
      isClosed = true;
      sync.close();
      registry.close();
    },
  };
  return device;
}

export const message = (id: string, role: ThreadMessage['role'] = 'user', text = `${id}.`): ThreadMessage => ({
  id,
  role,
  parts: [{ type: 'text', text }],
});

/**
 * The facts come last and so replace the defaults; the whole is then parsed, which throws on a run
 * that the schema does not allow.
 */
export const aRun = (threadId: string, id: string, facts: Partial<AgentRun> = {}): AgentRun =>
  AgentRun.parse({
    id,
    agentId: 'agt_scout',
    threadId,
    trigger: 'chat',
    status: 'running',
    startedAt: new Date().toISOString(),
    title: 'Plan',
    ...facts,
  });
