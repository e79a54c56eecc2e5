import { InjectionToken, type Signal } from '@angular/core';

/** The chat in which a card or a message stands, for the pieces that lead out of it. */
export interface ChatAround {
  readonly threadId: Signal<string>;
  /** Threads that were handed work from here and have reported back. */
  readonly reported: Signal<ReadonlySet<string>>;
  openPage(path: string): void;
  openThread(thread: { threadId: string; agentId: string }): void;
}

export const CHAT = new InjectionToken<ChatAround>('the chat around');
