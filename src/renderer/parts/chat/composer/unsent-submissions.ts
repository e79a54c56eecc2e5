import { inject, Service, signal } from '@angular/core';
import { unsentIn } from '../../../app/engine/chat/chat.ts';
import type { ConversationState } from '../../../app/engine/chat/conversation.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import type { ComposerComponent, ComposerSubmission } from './composer.ts';
import { joined, UnsentMessage } from './unsent-message.ts';

/** What the composer of the right panel's chat keeps its message as. */
export const MAIN_CHAT = 'chat';

interface Unsent {
  readonly conversation: ConversationState;
  readonly submission: ComposerSubmission;
}

/**
 * Takes messages back that could not be sent, wherever they were written, into the composer of the chat that shows why.
 * So each stands in one place, and is sent once.
 */
@Service()
export class UnsentSubmissions {
  readonly #engine = inject(EngineService);
  readonly #composers = new Map<string, ComposerComponent>();
  /** By what the chat's composer keeps its message as. */
  readonly #latest = signal<ReadonlyMap<string, Unsent>>(new Map());

  /** Answers how to say that it is shown no more. */
  shows(keptAs: string, composer: ComposerComponent): () => void {
    this.#composers.set(keptAs, composer);
    return () => this.#composers.get(keptAs) === composer && this.#composers.delete(keptAs);
  }

  giveBack(keptAs: string, unsent: Unsent): void {
    const { submission } = unsent;
    const composer = this.#composers.get(keptAs);
    if (composer) composer.restore(submission);
    else this.#keep(keptAs, submission);
    this.#latest.update((all) => new Map(all).set(keptAs, unsent));
  }

  latest(keptAs: string): Unsent | undefined {
    return this.#latest().get(keptAs);
  }

  forget(keptAs: string): void {
    this.#latest.update((all) => new Map([...all].filter(([place]) => place !== keptAs)));
  }

  /** For the next time that the chat is shown. */
  #keep(keptAs: string, { message: text, chips, attachments }: ComposerSubmission): void {
    const form = this.#engine.keptForm(unsentIn(keptAs), UnsentMessage);
    const files = attachments.map(({ file }) => file);
    form.keep(joined({ text, chips: [...chips], files }, form.left));
  }
}
