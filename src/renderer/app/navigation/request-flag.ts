import { signal } from '@angular/core';

/** A wish that another part of the window fulfils, once for each time it is raised. */
export class RequestFlag {
  readonly #raised = signal(false);
  readonly raised = this.#raised.asReadonly();

  raise(): void {
    this.#raised.set(true);
  }

  take(): boolean {
    const raised = this.#raised();
    this.#raised.set(false);
    return raised;
  }
}
