import { signal } from '@angular/core';
import {
  type AttentionItem,
  type CloudActivityEntry,
  type CloudSyncStatus,
  type EngineClient,
  isRefusal,
} from '@corvelane/protocol';
import type { Concern } from './concerns.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { inBackground, turns } from './connection/reads.ts';
import type { Params } from './contract.ts';

const KEPT_ACTIVITY = 500;
const ATTEMPTS = 20;
const RETRY_MS = 500;

/** How this folder, and the person's own, follow the cloud. */
export function cloud(client: EngineClient, refreshUnread: () => Promise<void>) {
  const cloudSyncStatus = signal<CloudSyncStatus | null>(null);
  const cloudActivityLog = signal<CloudActivityEntry[]>([]);
  const cloudAttention = signal<AttentionItem[]>([]);
  const personalFolderStatus = signal<CloudSyncStatus | null>(null);
  const arrivals = new Emitter<AttentionItem[]>('New items that need attention could not be told');
  const mayOnlyRead = signal(false);
  const attentionTurn = turns();
  /** For what the rights were last asked. */
  let rightsOf = '';
  /** Null until a first status: what waited before the window looked is no news. */
  let seen: ReadonlySet<string> | null = null;

  /** Rights change while a folder is followed: who lost some gets items that need attention, who had none hears it soon. */
  async function learnRights({ workspaceId, failure, paused, syncedAt, attention }: CloudSyncStatus): Promise<void> {
    if (workspaceId && (failure || paused || !syncedAt)) return; // what was known holds meanwhile
    const rights = workspaceId ? `${workspaceId} ${attention} ${mayOnlyRead() ? syncedAt : ''}` : '';
    if (rights === rightsOf) return;
    rightsOf = rights;
    const answer = workspaceId ? await client['cloud.mayOnlyRead']({}) : { mayOnlyRead: false };
    if (rights === rightsOf) mayOnlyRead.set(answer.mayOnlyRead);
  }

  async function setCloudStatus(status: CloudSyncStatus): Promise<void> {
    cloudSyncStatus.set(status);
    inBackground('Asking what may be changed', learnRights(status));
    const isNewest = attentionTurn();
    const { items } = await client['cloud.attention']({});
    if (!isNewest()) return;
    cloudAttention.set(items);
    const before = seen;
    seen = new Set(items.map(({ id }) => id));
    const arrived = before ? items.filter(({ id }) => !before.has(id)) : [];
    if (arrived.length) arrivals.emit(arrived);
  }

  async function readActivity(): Promise<void> {
    const { entries } = await client['cloud.activity']({});
    cloudActivityLog.set(entries); // at once: what is told from now on comes after them
  }

  async function readCloud(attempts: number): Promise<void> {
    seen = null;
    try {
      const status = await client['cloud.status']({});
      await Promise.all([readActivity(), setCloudStatus(status)]);
    } catch (error) {
      if (isRefusal(error, 'not_ready') && attempts > 1) {
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
        return readCloud(attempts - 1);
      }
      cloudSyncStatus.set(null);
      cloudAttention.set([]);
    }
  }

  const refreshCloud = () => readCloud(ATTEMPTS);

  async function withStatus(answer: Promise<CloudSyncStatus>): Promise<CloudSyncStatus> {
    const status = await answer;
    inBackground('Reading what needs attention', setCloudStatus(status));
    return status;
  }
  const cloudStatus = () => withStatus(client['cloud.status']({}));

  return {
    offers: {
      cloudSyncStatus: cloudSyncStatus.asReadonly(),
      cloudActivityLog: cloudActivityLog.asReadonly(),
      cloudAttention: cloudAttention.asReadonly(),
      personalFolderStatus: personalFolderStatus.asReadonly(),
      onAttentionArrived: arrivals.on,
      /** Whether the cloud takes no change of this person's to the workspace. Their own folder is still theirs. */
      mayOnlyRead: mayOnlyRead.asReadonly(),

      cloudStatus,
      /** For a change that answers with the state it led to. */
      withCloudStatus: withStatus,
      showCloudStatus: setCloudStatus,
      showPersonalStatus: (status: CloudSyncStatus): void => personalFolderStatus.set(status),
      /** Tells the engine when the workspace was renamed in the cloud. */
      adoptCloudName: async (workspaces: readonly { id: string; name: string }[]): Promise<void> => {
        const status = cloudSyncStatus();
        const name = workspaces.find(({ id }) => id === status?.workspaceId)?.name;
        if (name && name !== status?.workspaceName) await withStatus(client['cloud.named']({ name }));
      },
      exchangeReadMarks: async (marks: Params<'cloud.readMarks'>['marks']) => {
        const { changed, here } = await client['cloud.readMarks']({ marks });
        if (changed) await refreshUnread();
        return here;
      },

      personalStatus: async (): Promise<CloudSyncStatus> => {
        const status = await client['personal.status']({});
        personalFolderStatus.set(status);
        return status;
      },
    },
    hears: {
      'cloud.status': ({ status }) => inBackground('Reading what needs attention', setCloudStatus(status)),
      'cloud.activity': ({ entry }) => cloudActivityLog.update((entries) => [...entries, entry].slice(-KEPT_ACTIVITY)),
    },
    later: [refreshCloud],
  } satisfies Concern<object>;
}
