import { effect, inject, Service, signal, untracked } from '@angular/core';
import { inBackground } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { MonitoringService } from './monitoring-service.ts';

/** Reports how the first work of an agent ended, which the first start had begun. */
@Service()
export class FirstRunWatch {
  readonly #engine = inject(EngineService);
  readonly #monitoring = inject(MonitoringService);
  readonly #watched = signal<{ threadId: string } | null>(null);

  constructor() {
    effect(() => {
      this.#engine.runsVersion();
      const watched = this.#watched();
      if (watched) untracked(() => inBackground('Looking for the end of the first run', this.#report(watched)));
    });
  }

  watch(threadId: string): void {
    this.#watched.set({ threadId });
  }

  async #report(watched: { threadId: string }): Promise<void> {
    const runs = await this.#engine.allRuns();
    const ended = runs.find(({ threadId, status }) => threadId === watched.threadId && status !== 'running');
    if (!ended || this.#watched() !== watched) return;
    this.#watched.set(null);
    this.#monitoring.capture('first_run_ended', { status: ended.status, error: ended.errorKind ?? null });
  }
}
