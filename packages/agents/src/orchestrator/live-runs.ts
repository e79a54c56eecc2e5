import type { AgentRun } from '@corvelane/protocol';
import { externalAgentOf } from '@corvelane/protocol/model/agents/external-agents';
import { Emitter } from '@corvelane/storage';

interface LiveRun {
  readonly abort: AbortController;
  readonly modelRef: string | undefined;
  readonly threadId: string;
  /** The agent that it runs as. */
  readonly agentId: string;
}

/** The runs that are going in this process, from their start to their end. */
export class LiveRuns {
  readonly #runs = new Map<string, LiveRun>();
  /** Turns whose runs are still to begin, with their conversations. */
  readonly #beginning = new Map<AbortController, string | undefined>();
  readonly #left = new Emitter<void>();

  get ids(): string[] {
    return [...this.#runs.keys()];
  }

  /** What is done before a run begins may take long, when other devices or servers are asked. */
  async begin<T>(threadId: string | undefined, abort: AbortController, turn: () => Promise<T>): Promise<T> {
    this.#beginning.set(abort, threadId);
    try {
      return await turn();
    } finally {
      this.#beginning.delete(abort);
    }
  }

  enter(run: AgentRun, abort: AbortController, agentId: string): void {
    this.#runs.set(run.id, { abort, modelRef: run.modelRef, threadId: run.threadId, agentId });
  }

  /** The listeners are told apart, once whoever follows this run has heard of its end. */
  leave(runId: string): boolean {
    return this.#runs.delete(runId);
  }

  tellLeft(): void {
    this.#left.emit();
  }

  onLeft = (listener: () => void): (() => void) => this.#left.on(listener);

  /** A run that has not begun is known by its conversation alone. */
  cancel(id: string, reason?: unknown): boolean {
    const run = this.#runs.get(id);
    const aborts = run
      ? [run.abort]
      : [...this.#beginning].flatMap(([abort, threadId]) => (threadId === id ? [abort] : []));
    for (const abort of aborts) abort.abort(reason);
    return aborts.length > 0;
  }

  some(test: (run: LiveRun, runId: string) => boolean): boolean {
    return [...this.#runs].some(([runId, run]) => test(run, runId));
  }

  runsOn = (programId: string): boolean =>
    this.some(({ modelRef }) => modelRef !== undefined && externalAgentOf(modelRef) === programId);

  /** Settles as soon as no live run passes the test. */
  async whenNone(test: (run: LiveRun, runId: string) => boolean): Promise<void> {
    if (!this.some(test)) return;
    const none = Promise.withResolvers<void>();
    const stop = this.#left.on(() => {
      if (!this.some(test)) none.resolve();
    });
    await none.promise.finally(stop);
  }
}
