import { inject, Service, signal } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { toggled } from '../../ui/behaviour/toggled.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { taskChanges } from './task-changes.ts';

/** Settles what tasks leave to the person, each once, whichever screen the word comes from. */
@Service()
export class TaskVerdictService {
  readonly #changes = taskChanges(inject(EngineService));
  readonly #toast = inject(ToastService);
  /** What is to change, by occurrence. */
  readonly #drafts = signal<ReadonlyMap<string, string>>(new Map());
  readonly #inFlight = signal<ReadonlySet<string>>(new Set());

  draftFor(occurrenceId: string): string {
    return this.#drafts().get(occurrenceId) ?? '';
  }

  setDraft(occurrenceId: string, text: string): void {
    this.#drafts.update((drafts) => new Map(drafts).set(occurrenceId, text));
  }

  isVerdicting(occurrenceId: string): boolean {
    return this.#inFlight().has(occurrenceId);
  }

  approve(occurrenceId: string): Promise<void> {
    return this.#settle(occurrenceId, () => this.#changes.taskVerdict(occurrenceId, 'approve'));
  }

  stop(occurrenceId: string): Promise<void> {
    return this.#settle(occurrenceId, () => this.#changes.taskVerdict(occurrenceId, 'stop'));
  }

  requestChanges(occurrenceId: string): Promise<void> {
    return this.#settle(occurrenceId, async () => {
      await this.#changes.taskVerdict(occurrenceId, 'changes', this.draftFor(occurrenceId).trim());
      this.#drafts.update((drafts) => new Map([...drafts].filter(([id]) => id !== occurrenceId)));
    });
  }

  tickManualStep(occurrenceId: string): Promise<void> {
    return this.#settle(occurrenceId, () => this.#changes.tickManual(occurrenceId));
  }

  retryOccurrence(occurrenceId: string): Promise<void> {
    return this.#settle(occurrenceId, () => this.#changes.retryOccurrence(occurrenceId));
  }

  cancelOccurrence(occurrenceId: string): Promise<void> {
    return this.#settle(occurrenceId, () => this.#changes.cancelOccurrence(occurrenceId));
  }

  async #settle(occurrenceId: string, send: () => Promise<void>): Promise<void> {
    if (this.isVerdicting(occurrenceId)) return;
    this.#inFlight.update((ids) => toggled(ids, occurrenceId, true));
    await attempt({ told: this.#toast }, send);
    this.#inFlight.update((ids) => toggled(ids, occurrenceId, false));
  }
}
