import { computed, inject, Injectable, signal } from '@angular/core';
import { AccountService } from '../app/account/account-service.ts';

/** How the sign-in goes that this one screen has started. */
@Injectable()
export class AccountSignInFlow {
  readonly #account = inject(AccountService);
  readonly #started = signal(false);

  readonly phase = computed(() => {
    if (!this.#started() || this.#account.user()) return 'idle';
    return this.#account.signInFailed() ? 'failed' : 'waiting';
  });

  start(): void {
    this.#started.set(true);
    this.#account.signIn();
  }
}
