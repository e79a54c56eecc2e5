import { Service, signal } from '@angular/core';

/** What the application menu asks of an open task page. */
export interface TaskMenu {
  canMarkDone(): boolean;
  canRunNow(): boolean;
  canStopRun(): boolean;
  canDelete(): boolean;
  markDone(): void;
  runNow(): void;
  stopRun(): void;
  remove(): void;
}

/** Knows the open task page, as long as there is one. */
@Service()
export class TaskMenuRegistry {
  readonly #current = signal<TaskMenu | null>(null);
  readonly current = this.#current.asReadonly();

  register(page: TaskMenu): void {
    this.#current.set(page);
  }

  /** A late farewell leaves the next page where it is. */
  release(page: TaskMenu): void {
    if (this.#current() === page) this.#current.set(null);
  }
}
