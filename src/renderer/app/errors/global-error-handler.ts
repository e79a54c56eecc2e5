import { DOCUMENT, type ErrorHandler, inject, Service } from '@angular/core';
import { ToastService } from '../../ui/overlays/toast.ts';
import { errorSentence } from '../failure-sentences.ts';

const SAME_AGAIN_MS = 30_000;
const ANY_AGAIN_MS = 5_000;
const LONGEST = 140;

/** Tells the person of errors that nobody caught: one toast for a burst of them, and none for the same one again soon. */
@Service()
export class GlobalErrorHandler implements ErrorHandler {
  readonly #toast = inject(ToastService);
  readonly #window = inject(DOCUMENT).defaultView!;
  #lastShownAt = 0;
  #lastMessage = '';

  handleError(error: unknown): void {
    console.error(error);
    this.#surface(error);
  }

  attachWindowListeners(): void {
    this.#window.addEventListener('unhandledrejection', ({ reason }) => this.handleError(reason));
    this.#window.addEventListener('error', ({ error }: ErrorEvent) => {
      // The browser has written it to the console already. Some of its own notices carry no error.
      if (error) this.#surface(error);
    });
  }

  #surface(error: unknown): void {
    const message = error instanceof Error ? error.message : String(error);
    const sentence = errorSentence(error);
    const now = Date.now();
    const quiet = now - this.#lastShownAt;
    if (quiet < ANY_AGAIN_MS || (sentence === this.#lastMessage && quiet < SAME_AGAIN_MS)) return;
    this.#lastShownAt = now;
    this.#lastMessage = sentence;
    const cut = message.length > LONGEST ? `${message.slice(0, LONGEST)}…` : message;
    this.#toast.error(sentence === message ? `Something went wrong: ${cut}` : sentence);
  }
}
