import type { ThreadStore } from '@corvelane/agents';
import type { AgentRun, Occurrence, Step } from '@corvelane/protocol';

type Known = Pick<AgentRun, 'id' | 'threadId' | 'subtaskId'>;

/** Finds the runs of occurrences without looking through every conversation each time. */
export class OccurrenceRuns {
  readonly #store: ThreadStore;
  readonly #threadOf = new Map<string, string>();
  /** Runs by the occurrence that they name, whether or not it came to list them. */
  readonly #naming = new Map<string, Known[]>();
  #earlier: Promise<void> | null = null;

  constructor(store: ThreadStore) {
    this.#store = store;
  }

  started({ id, threadId, subtaskId, occurrenceId }: AgentRun): void {
    if (this.#threadOf.has(id)) return;
    this.#threadOf.set(id, threadId);
    if (occurrenceId === undefined) return;
    const runs = this.#naming.get(occurrenceId) ?? [];
    this.#naming.set(occurrenceId, [...runs, { id, threadId, ...(subtaskId !== undefined && { subtaskId }) }]);
  }

  /** Null for a run whose conversation was deleted. */
  async read(runId: string): Promise<AgentRun | null> {
    await this.#known();
    const threadId = this.#threadOf.get(runId);
    return threadId === undefined ? null : this.#store.readRunFile(threadId, runId);
  }

  /** The application may end between the start of a step's run and the note of it in the step. */
  async unlisted({ id, steps }: Occurrence, { subtaskId }: Step): Promise<string | undefined> {
    await this.#known();
    const listed = new Set(steps.flatMap(({ runIds }) => runIds));
    return this.#naming.get(id)?.findLast((run) => run.subtaskId === subtaskId && !listed.has(run.id))?.id;
  }

  /** The conversations in which an occurrence is worked on. */
  async threadsOf({ id, steps }: Occurrence): Promise<string[]> {
    await this.#known();
    const listed = steps.flatMap(({ runIds }) => runIds.flatMap((runId) => this.#threadOf.get(runId) ?? []));
    return [...listed, ...(this.#naming.get(id) ?? []).map(({ threadId }) => threadId)];
  }

  occurrenceEnded(id: string): void {
    this.#naming.delete(id);
  }

  #known(): Promise<void> {
    this.#earlier ??= this.#readEarlier().catch((error: unknown) => {
      this.#earlier = null;
      throw error;
    });
    return this.#earlier;
  }

  /** Those of the time before this process, once. */
  async #readEarlier(): Promise<void> {
    for (const run of (await this.#store.listRuns()).toReversed()) this.started(run);
  }
}
