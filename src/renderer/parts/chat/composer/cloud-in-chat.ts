import { InjectionToken, type Signal, signal } from '@angular/core';
import type { Persona } from '@corvelane/protocol';

/** What a chat must know to run in the cloud. */
export interface CloudInChat {
  /** Whether that is offered right now. */
  readonly offered: Signal<boolean>;
  /** Providers for which the account holds a key. */
  readonly providers: Signal<readonly string[]>;
  /** Tells, if need be, what the agent would lack there; false when the person would rather not. */
  noticeRead(persona: Persona, modelRef: string, modelLabel: string): Promise<boolean>;
}

/** Whoever starts runs in the cloud provides it. */
export const CLOUD_IN_CHAT = new InjectionToken<CloudInChat>('the cloud in the chat', {
  factory: () => ({ offered: signal(false), providers: signal([]), noticeRead: async () => true }),
});
