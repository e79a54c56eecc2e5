import { type DestroyRef, effect, inject, Injector, Service, type Signal } from '@angular/core';
import { type CanDeactivateFn, Router } from '@angular/router';
import { ConfirmService } from '../../ui/overlays/confirm.ts';

const APPROVAL_KEY = 'cvlUnsavedApproval';

/** The extra state of a navigation that the person has already agreed to. */
export const approvedBy = (token: string | null): Record<string, string> =>
  token === null ? {} : { [APPROVAL_KEY]: token };

/** Whoever waits longer for a save is told so, and need not. */
const SAVING_MS = 3000;

interface Form {
  /** Its changes are on their way: there is nothing to ask, and nothing to let go, unless that fails. */
  saving?: Signal<boolean>;
  /** Lets the changes go when the person leaves. */
  letGo?: () => void;
}

/** Keeps a screen whose edits are not saved, unless the person lets them go. */
@Service()
export class UnsavedChangesService {
  readonly #confirm = inject(ConfirmService);
  readonly #router = inject(Router);
  readonly #injector = inject(Injector);
  readonly #approved = new Set<string>();
  #approvals = 0;
  #isDirty: (() => boolean) | undefined;
  #saving: Signal<boolean> | undefined;
  #waiting = 0;

  /** The screen now shown says whether it has edits, as long as it lives. */
  register(isDirty: () => boolean, lifetime: DestroyRef, { saving, letGo }: Form = {}): void {
    this.#isDirty = isDirty;
    this.#saving = saving;
    lifetime.onDestroy(() => {
      // Who goes to another screen has agreed. The window may also lose this one by itself.
      if (letGo && !saving?.() && isDirty() && this.#router.currentNavigation()) letGo();
      if (this.#isDirty === isDirty) this.#isDirty = undefined;
    });
  }

  /** Whether the person has left a screen, or does as soon as it has saved. It is not to lead them on by itself then. */
  hasLeft(screen: DestroyRef): boolean {
    return screen.destroyed || this.#waiting > 0;
  }

  async allowLeave(): Promise<boolean> {
    if (this.#isDirty?.() && this.#saving?.()) {
      const leaves = await this.#afterSaving(this.#saving);
      if (leaves !== null) return leaves;
    }
    if (!this.#isDirty?.()) return true;
    return this.#confirm.ask({
      title: 'Leave without saving?',
      body: 'Leaving discards the changes you have not saved.',
      confirmLabel: 'Discard changes',
      cancelLabel: 'Keep editing',
    });
  }

  /** The person's answer if they did not wait for the end of the save. */
  async #afterSaving(saving: Signal<boolean>): Promise<boolean | null> {
    this.#waiting += 1;
    try {
      await this.#saved(saving);
      if (!saving()) return null;
      const leaves = await this.#confirm.ask({
        title: 'Still saving',
        body: 'You go on as soon as your changes are saved.',
        confirmLabel: 'Leave now',
        cancelLabel: 'Stay here',
        while: saving,
      });
      return leaves && !saving() ? null : leaves;
    } finally {
      this.#waiting -= 1;
    }
  }

  async #saved(saving: Signal<boolean>): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, SAVING_MS);
    const watching = effect(() => saving() || resolve(), { injector: this.#injector });
    await promise;
    clearTimeout(timer);
    watching.destroy();
  }

  /** Asks ahead of a navigation, which then carries the token; null keeps the screen. */
  async preauthorizeNavigation(): Promise<string | null> {
    return (await this.allowLeave()) ? this.approveNavigation() : null;
  }

  /** For a screen that has just saved and moves on by itself. */
  approveNavigation(): string {
    const token = `unsaved-${++this.#approvals}`;
    this.#approved.add(token);
    return token;
  }

  discardNavigationApproval(token: string | null): void {
    if (token !== null) this.#approved.delete(token);
  }

  /** The guard's question. A token counts once, and not for going back to where it was used. */
  async allowNavigation(): Promise<boolean> {
    const navigation = this.#router.currentNavigation();
    const token: unknown = navigation?.trigger === 'imperative' && navigation.extras.state?.[APPROVAL_KEY];
    return (typeof token === 'string' && this.#approved.delete(token)) || this.allowLeave();
  }
}

/** For the routes of screens that can hold unsaved edits. */
export const unsavedChangesGuard: CanDeactivateFn<unknown> = () => inject(UnsavedChangesService).allowNavigation();
