import { Service, signal } from '@angular/core';

/** The page that the window starts with comes before what stands around it. */
@Service()
export class FirstPage {
  readonly #waiting = Promise.withResolvers<void>();
  readonly #shown = signal(false);

  /** It can be written in, or there is none to wait for. */
  readonly shown = this.#shown.asReadonly();
  readonly whenShown = this.#waiting.promise;

  show(): void {
    this.#shown.set(true);
    this.#waiting.resolve();
  }
}
