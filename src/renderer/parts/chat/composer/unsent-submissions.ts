import { afterNextRender, inject, Injector, Service, type Signal, signal } from '@angular/core';
import { unsentIn } from '../../../app/engine/chat/chat.ts';
import type { ConversationState } from '../../../app/engine/chat/conversation.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import type { ComposerComponent, ComposerSubmission } from './composer.ts';
import { joined, messageOf, UnsentMessage } from './unsent-message.ts';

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
  readonly #injector = inject(Injector);
  /** Of the chats that are shown, with what each keeps its message as. */
  readonly #composers = new Map<ComposerComponent, Signal<string>>();
  /** By conversation. */
  readonly #latest = signal<ReadonlyMap<string, Unsent>>(new Map());

  /** Answers how to say that it is shown no more. */
  shows(keptAs: Signal<string>, composer: ComposerComponent): () => void {
    this.#composers.set(composer, keptAs);
    return () => this.#composers.delete(composer);
  }

  giveBack(unsent: Unsent): void {
    // By then a composer whose conversation has just changed has what was left in that one.
    afterNextRender(() => this.#place(unsent), { injector: this.#injector });
  }

  #place(unsent: Unsent): void {
    const { conversation, submission } = unsent;
    const keptAs = conversation.writtenAs();
    const [composer] = Array.from(this.#composers).find(([, name]) => name() === keptAs) ?? [];
    if (composer) composer.restore(submission);
    else this.keep(keptAs, messageOf(submission));
    this.#latest.update((all) => new Map(all).set(conversation.id, unsent));
  }

  latest(conversationId: string): Unsent | undefined {
    return this.#latest().get(conversationId);
  }

  forget(conversationId: string): void {
    this.#latest.update((all) => new Map([...all].filter(([id]) => id !== conversationId)));
  }

  /** For the next time that the chat is shown. */
  keep(keptAs: string, message: UnsentMessage): void {
    const form = this.#engine.keptForm(unsentIn(keptAs), UnsentMessage);
    form.keep(joined(message, form.left));
  }
}
