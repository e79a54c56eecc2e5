import { inject, Service, signal } from '@angular/core';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { attempt } from '../../../app/errors/attempt.ts';
import { toggled } from '../../../ui/behaviour/toggled.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';

/** Answers what agents ask, each question once, whichever screen the answer comes from. */
@Service()
export class QuestionAnswersService {
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  /** By question. */
  readonly #drafts = signal<ReadonlyMap<string, string>>(new Map());
  readonly #inFlight = signal<ReadonlySet<string>>(new Set());
  readonly answeringIds = this.#inFlight.asReadonly();

  answering(questionId: string): boolean {
    return this.#inFlight().has(questionId);
  }

  draftFor(questionId: string): string {
    return this.#drafts().get(questionId) ?? '';
  }

  setDraft(questionId: string, text: string): void {
    this.#drafts.update((drafts) => new Map(drafts).set(questionId, text));
  }

  async answer(threadId: string, questionId: string, text: string): Promise<void> {
    const answer = text.trim();
    if (answer) await this.#settle(questionId, () => this.#engine.answerQuestion(threadId, questionId, answer));
  }

  /** Lets a connector's tool run: once, or for the rest of the conversation. */
  approve(threadId: string, questionId: string, allowForChat: boolean): Promise<void> {
    return this.#settle(questionId, () => this.#engine.answerQuestion(threadId, questionId, '', allowForChat));
  }

  dismiss(threadId: string, questionId: string): Promise<void> {
    return this.#settle(questionId, () => this.#engine.dismissQuestion(threadId, questionId));
  }

  /** The engine answers when the turn that takes the answer on has ended. */
  async #settle(questionId: string, send: () => Promise<void>): Promise<void> {
    if (this.answering(questionId)) return;
    this.#inFlight.update((ids) => toggled(ids, questionId, true));
    if (await attempt({ told: this.#toast }, send)) {
      this.#drafts.update((drafts) => new Map([...drafts].filter(([id]) => id !== questionId)));
    }
    this.#inFlight.update((ids) => toggled(ids, questionId, false));
  }
}
