import { computed, DestroyRef, effect, inject, Service, signal, untracked } from '@angular/core';
import { type AccountState, type AccountUser, type ProfileChange, SIGNED_OUT } from '@corvelane/shared/bridge/account';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { inBackground } from '../engine/connection/reads.ts';
import { attempt } from '../errors/attempt.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { accountErrorText } from './account-errors.ts';

/** Who is signed in, as the shell last said. */
@Service()
export class AccountService {
  readonly #account = inject(BRIDGE).account;
  readonly #settings = inject(SettingsService);
  readonly #toast = inject(ToastService);
  readonly #state = signal<AccountState>(SIGNED_OUT);
  readonly #loaded = signal(false);

  readonly user = computed(() => this.#state().user);
  readonly signInFailed = computed(() => this.#state().signInFailed);
  /** Screens offer a sign-in only once it is known that nobody is signed in. */
  readonly loaded = this.#loaded.asReadonly();

  constructor() {
    inject(DestroyRef).onDestroy(this.#account.onState((state) => this.#show(state)));
    void this.#readState();
    effect(() => {
      const user = this.user();
      if (user && this.#settings.loaded())
        untracked(() => inBackground('Aligning the profile', this.alignProfile(user)));
    });
  }

  /** Opens the browser, or says why it cannot; the outcome arrives as a state of its own. */
  signIn(): void {
    void attempt({ told: this.#toast }, () => this.#account.signIn());
  }

  async signOut(): Promise<void> {
    this.#show(await this.#account.signOut());
    this.#toast.success('You are logged out.');
  }

  manage(): Promise<void> {
    return this.#account.manage();
  }

  /** Answers what was wrong, or null when the change was saved. */
  async updateProfile(change: ProfileChange): Promise<string | null> {
    const answer = await this.#account.updateProfile(change);
    if (!answer.saved) return accountErrorText(answer.code);
    this.#show(answer.state);
    return null;
  }

  /** The account's profile counts, except that an account without a name takes the one entered here. */
  async alignProfile(user: AccountUser): Promise<void> {
    const { name, role, email } = this.#settings;
    if (!user.name && name()) {
      await this.updateProfile({ name: name(), role: role() });
    } else if (user.name !== name() || user.role !== role() || user.email !== email()) {
      await this.#settings.setProfile({ name: user.name, role: user.role, email: user.email });
    }
  }

  #show(state: AccountState): void {
    this.#state.set(state);
    this.#loaded.set(true);
  }

  async #readState(): Promise<void> {
    const state = await this.#account.state().catch((error: unknown) => {
      console.error('the account could not be read', error);
      return SIGNED_OUT;
    });
    // A state that was pushed meanwhile is newer.
    if (!this.#loaded()) this.#show(state);
  }
}
