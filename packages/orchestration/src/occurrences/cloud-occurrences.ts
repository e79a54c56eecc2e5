import type { Occurrence } from '@corvelane/protocol';
import { pathId } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { CloudCredential } from '@corvelane/protocol/model/cloud/cloud-requests';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import {
  type ElsewhereOccurrence,
  OccurrenceList,
  OccurrenceReceipt,
  OccurrenceThreads,
} from '@corvelane/protocol/model/cloud/shared-occurrences';
import type { CloudScope } from '@corvelane/storage/cloud/scope';

/** Lists are read while people and due work wait for them. */
const PATIENCE_MS = 20_000;

/** What the cloud ran, and what other devices did. */
interface Listed {
  readonly inCloud: ReadonlyMap<string, Occurrence>;
  readonly onDevices: ReadonlyMap<string, ElsewhereOccurrence>;
}
const NOTHING: Listed = { inCloud: new Map(), onDevices: new Map() };

export type CloudDecision =
  | { action: 'verdict'; verdict: 'approve' | 'changes' | 'stop'; note?: string | undefined }
  | { action: 'tick' | 'retry' | 'cancel' };

/** Work on the tasks of this workspace that was not done on this device. */
export class CloudOccurrences {
  readonly #scope: CloudScope<CloudCredential>;
  readonly #replicaId: () => string | null;
  /** The cloud's list goes back for a day or so; the history of one task for as long as the cloud keeps it. */
  #recent = NOTHING;
  readonly #histories = new Map<string, Listed>();

  constructor(scope: CloudScope<CloudCredential>, replicaId: () => string | null) {
    this.#scope = scope;
    this.#replicaId = replicaId;
  }

  /** Whether the cloud runs it, so that the person's word goes there. */
  has = (id: string): boolean => this.#lists().some(({ inCloud }) => inCloud.has(id));

  inCloud(taskId?: string): Occurrence[] {
    const recent = Array.from(this.#recent.inCloud).filter(([, one]) => taskId === undefined || one.taskId === taskId);
    return [...new Map([...recent, ...this.#historyOf(taskId).inCloud]).values()];
  }

  onDevices(taskId?: string): ElsewhereOccurrence[] {
    const recent = Array.from(this.#recent.onDevices).filter(
      ([, { occurrence }]) => taskId === undefined || occurrence.taskId === taskId,
    );
    return [...new Map([...recent, ...this.#historyOf(taskId).onDevices]).values()];
  }

  /** The device that ran it, if it was another one. */
  deviceOf = (id: string): string | undefined =>
    this.#lists().flatMap(({ onDevices }) => onDevices.get(id)?.deviceName ?? [])[0];

  async refresh(): Promise<Occurrence[]> {
    const listed = await this.#list();
    if (!listed) this.#histories.clear();
    this.#recent = listed ?? NOTHING;
    return all(this.#recent);
  }

  async history(taskId: string): Promise<Occurrence[]> {
    const listed = await this.#list(taskId);
    if (listed) this.#histories.set(taskId, listed);
    else this.#histories.delete(taskId);
    return all(listed ?? NOTHING);
  }

  async threadsOf(id: string): Promise<string[]> {
    const path = `${this.#path()}/${pathId(id)}/threads`;
    return (await this.#scope.request(path, { method: 'GET' }, OccurrenceThreads)).threadIds;
  }

  /** Answers the occurrence as it then stands. */
  async decide(id: string, { action, ...fields }: CloudDecision): Promise<Occurrence> {
    const body = { version: 1, commandId: newCommandId(), ...fields };
    const path = `${this.#path()}/${pathId(id)}/${action}`;
    const { occurrence } = await this.#scope.request(path, { method: 'POST', body }, OccurrenceReceipt);
    const { inCloud } = this.#recent;
    this.#recent = { ...this.#recent, inCloud: new Map(inCloud).set(id, occurrence) };
    const history = this.#histories.get(occurrence.taskId);
    if (history) {
      this.#histories.set(occurrence.taskId, { ...history, inCloud: new Map(history.inCloud).set(id, occurrence) });
    }
    return occurrence;
  }

  #lists = (): Listed[] => [this.#recent, ...this.#histories.values()];
  #historyOf = (taskId = ''): Listed => this.#histories.get(taskId) ?? NOTHING;
  #path = (): string => `/api/workspaces/${this.#scope.required().workspaceId}/occurrences`;

  /** Null where nothing can be known. */
  async #list(taskId?: string): Promise<Listed | null> {
    if (!this.#scope.current()) return null;
    const path = taskId === undefined ? this.#path() : `${this.#path()}?taskId=${encodeURIComponent(taskId)}`;
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const { occurrences, elsewhere } = await this.#scope.request(path, { method: 'GET', signal }, OccurrenceList);
    const own = this.#replicaId();
    return {
      inCloud: new Map(occurrences.map((one) => [one.id, one])),
      onDevices: new Map(elsewhere.filter(({ replicaId }) => replicaId !== own).map((one) => [one.occurrence.id, one])),
    };
  }
}

const all = ({ inCloud, onDevices }: Listed): Occurrence[] => [
  ...inCloud.values(),
  ...Array.from(onDevices.values(), ({ occurrence }) => occurrence),
];

interface EndedRuns {
  /** Runs whose conversation was taken once they had ended. */
  endedRunsPulled(): ReadonlySet<string>;
  endedRunsWerePulled(runIds: readonly string[]): void;
}

/** Brings the conversations behind occurrences here, so that the person can read what was done. */
export async function takeConversations(
  occurrences: readonly Pick<Occurrence, 'id' | 'steps'>[],
  {
    runs,
    threadsOf,
    pull,
  }: {
    runs: EndedRuns;
    threadsOf: (occurrenceId: string) => Promise<readonly string[]>;
    pull: (threadId: string) => Promise<{ runs: readonly { id: string; status: string }[] } | null>;
  },
): Promise<void> {
  const taken = runs.endedRunsPulled();
  for (const { id, steps } of occurrences) {
    if (steps.every(({ runIds }) => runIds.every((runId) => taken.has(runId)))) continue;
    for (const threadId of await threadsOf(id)) {
      const there = await pull(threadId);
      if (there) runs.endedRunsWerePulled(there.runs.flatMap((run) => (run.status === 'running' ? [] : [run.id])));
    }
  }
}
