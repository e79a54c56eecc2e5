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
  readonly #left = new Emitter<void>();

  get ids(): string[] {
    return [...this.#runs.keys()];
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

  cancel(runId: string, reason?: unknown): boolean {
    const run = this.#runs.get(runId);
    run?.abort.abort(reason);
    return run !== undefined;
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
