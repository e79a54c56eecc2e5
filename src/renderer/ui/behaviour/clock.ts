import { DestroyRef, inject, Service, signal } from '@angular/core';

/** The current time in ms, for everything that says how long ago, how soon or since when. */
@Service()
export class ClockService {
  readonly #minute = signal(Date.now());
  readonly #second = signal(Date.now());
  readonly minute = this.#minute.asReadonly();
  readonly second = this.#second.asReadonly();

  constructor() {
    const timers = [
      setInterval(() => this.#minute.set(Date.now()), 60_000),
      setInterval(() => this.#second.set(Date.now()), 1000),
    ];
    inject(DestroyRef).onDestroy(() => timers.forEach(clearInterval));
  }
}
