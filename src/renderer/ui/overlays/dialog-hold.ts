import { computed, Service, signal } from '@angular/core';

/** Whether a dialog is open. What lies beneath it then hears no shortcut and no command. */
@Service()
export class DialogHold {
  readonly #dialogs = signal(0);
  readonly active = computed(() => this.#dialogs() > 0);

  /** Answers how to end it. */
  begin(): () => void {
    this.#dialogs.update((count) => count + 1);
    return () => this.#dialogs.update((count) => count - 1);
  }
}
