// The person's other devices show what this one does for its tasks.
import { createHash } from 'node:crypto';
import type { Occurrence } from '@corvelane/protocol';
import { CloudRefused, pathId } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  type DeviceOccurrenceRequest,
  type DeviceOccurrencesRemoval,
  OCCURRENCE_HISTORY_CAP,
  OCCURRENCE_LANES_WINDOW_MS,
} from '@corvelane/protocol/model/cloud/shared-occurrences';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { type CloudCall, NO_ANSWER } from '@corvelane/storage/cloud/request';
import type { CloudScope } from '@corvelane/storage/cloud/scope';
import { Repeated } from '../background.ts';
import { wasUnasked } from '../switches/holds/hold-server.ts';
import { type FileOccurrenceStore, isLive } from './store.ts';

/** A device's copy of a workspace, and whose it is. */
interface Copy {
  readonly workspaceId: WorkspaceId;
  readonly replicaId: string;
  readonly userId: string;
}

/** What the folder knows of the workspace that it follows, as far as occurrences go. */
interface OccurrenceRegistry {
  /** By occurrence the digest of what the cloud last took. */
  sentOccurrences(): ReadonlyMap<string, string>;
  occurrenceSent(id: string, digest: string): void;
  threadWritesWaiting(threadId: string): boolean;
  /** Workspaces that the folder has left, and which still show what it sent. */
  occurrenceTakeBacks(): readonly Copy[];
  queueOccurrenceTakeBack(copy: Copy): void;
  occurrencesTakenBack(copy: Copy): void;
}

interface OccurrenceSyncServices {
  readonly registry: OccurrenceRegistry;
  readonly binding: () => Copy | null;
  readonly occurrences: FileOccurrenceStore;
  /** The conversations in which it is worked on. */
  readonly threadsOf: (occurrence: Occurrence) => Promise<readonly string[]>;
  readonly request: CloudScope<never>['request'];
  /** Null while nobody is signed in. */
  readonly userId: () => string | null;
  readonly deviceName: () => string;
}

/** A record is looked at after each change of any, and never changes itself. */
const digests = new WeakMap<Occurrence, string>();
function digestOf(occurrence: Occurrence): string {
  const known = digests.get(occurrence) ?? createHash('sha256').update(JSON.stringify(occurrence)).digest('base64');
  digests.set(occurrence, known);
  return known;
}

export class OccurrenceSync {
  readonly #services: OccurrenceSyncServices;
  readonly #sending = new Repeated(() =>
    this.#sendAll().catch(logLate('the occurrences of this folder wait for the next sync')),
  );
  readonly #takingBack = new Repeated(() =>
    this.#takeBackAll().catch(logLate('what this folder sent could not be taken back yet')),
  );

  constructor(services: OccurrenceSyncServices) {
    this.#services = services;
  }

  /**
   * Sends what changed; what cannot go now goes with a later round. Answers whether something only waits for its
   * conversations to reach the cloud.
   */
  send = (): Promise<boolean> => this.#sending.ask();

  /** To be called while the folder still knows the workspace that it leaves. */
  leaving({ workspaceId, replicaId, userId }: Copy): void {
    this.#services.registry.queueOccurrenceTakeBack({ workspaceId, replicaId, userId });
  }

  async takeBackOwed(): Promise<void> {
    await this.#takingBack.ask();
  }

  async #sendAll(): Promise<boolean> {
    const { registry, binding, occurrences, threadsOf, userId, deviceName } = this.#services;
    const copy = binding();
    if (!copy || !userId()) return false;
    const isFollowed = (): boolean => binding()?.replicaId === copy.replicaId;
    const sent = registry.sentOccurrences();
    const all = await occurrences.list();
    const shown = shownOnServer(all, Date.now());
    let isWaiting = false;
    for (const occurrence of all) {
      const { id } = occurrence;
      const digest = digestOf(occurrence);
      if (sent.get(id) === digest) continue;
      if (shown.has(id)) {
        const threads = await threadsOf(occurrence);
        if (!isFollowed()) return false;
        // Other devices would find no conversation behind it.
        if (threads.some((threadId) => registry.threadWritesWaiting(threadId))) {
          isWaiting = true;
          continue;
        }
        const body = { version: 1, replicaId: copy.replicaId, deviceName: deviceName(), occurrence } as const;
        if (!(await this.#put(copy, body))) return false;
      }
      if (!isFollowed()) return false;
      registry.occurrenceSent(id, digest);
    }
    return isWaiting;
  }

  /** Answers whether to go on. What the cloud refuses for good is not offered again as it is. */
  async #put({ workspaceId }: Copy, body: DeviceOccurrenceRequest): Promise<boolean> {
    const { id } = body.occurrence;
    const path = `/api/workspaces/${workspaceId}/device-occurrences/${pathId(id)}`;
    try {
      await this.#ask(path, { method: 'PUT', body });
      return true;
    } catch (error) {
      if (!isRefusedForGood(error)) throw error;
      console.error(`the cloud does not take the occurrence ${id}`, error);
      return true;
    }
  }

  async #takeBackAll(): Promise<void> {
    // What is on its way would arrive after the removal.
    await this.send();
    const { registry, userId } = this.#services;
    for (const copy of registry.occurrenceTakeBacks()) {
      if (copy.userId !== userId()) continue;
      const body: DeviceOccurrencesRemoval = { version: 1, replicaId: copy.replicaId };
      await this.#ask(`/api/workspaces/${copy.workspaceId}/device-occurrences`, { method: 'DELETE', body });
      registry.occurrencesTakenBack(copy);
    }
  }

  async #ask(path: string, call: CloudCall): Promise<void> {
    await this.#services.request(path, call, NO_ANSWER);
  }
}

/** Of each task the newest, those still going, and those of the last day. */
export function shownOnServer(newestFirst: readonly Occurrence[], now: number): Set<string> {
  const before = new Map<string, number>();
  const since = now - OCCURRENCE_LANES_WINDOW_MS;
  const shown = newestFirst.filter((occurrence) => {
    const { taskId, endedAt } = occurrence;
    const newer = before.get(taskId) ?? 0;
    before.set(taskId, newer + 1);
    return newer < OCCURRENCE_HISTORY_CAP || isLive(occurrence) || Date.parse(endedAt ?? '') > since;
  });
  return new Set(shown.map(({ id }) => id));
}

const PASSING = new Set([401, 408, 429]);
const isRefusedForGood = (error: unknown): boolean =>
  error instanceof CloudRefused &&
  !error.request &&
  error.status >= 400 &&
  error.status < 500 &&
  !PASSING.has(error.status);

/** That the cloud is out of reach is nothing to look into. */
function logLate(failure: string): (error: unknown) => false {
  return (error) => {
    if (!wasUnasked(error)) console.error(failure, error);
    return false;
  };
}
