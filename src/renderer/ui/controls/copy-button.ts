import { DestroyRef, Directive, inject, input, signal } from '@angular/core';
import { ToastService } from '../overlays/toast.ts';

const COPIED_MS = 1500;

/** Copies its text on a click; templates show a check mark while `copied` is true. */
@Directive({ selector: '[cvlCopyButton]', exportAs: 'cvlCopyButton', host: { '(click)': 'copy()' } })
export class CopyButton {
  readonly text = input('', { alias: 'cvlCopyButton' });
  readonly #copied = signal(false);
  readonly copied = this.#copied.asReadonly();
  readonly #toast = inject(ToastService);
  #reset?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => clearTimeout(this.#reset));
  }

  protected async copy(): Promise<void> {
    try {
      await navigator.clipboard.writeText(this.text());
    } catch {
      return; // the browser refused; the missing check mark says so
    }
    this.#copied.set(true);
    clearTimeout(this.#reset);
    this.#reset = setTimeout(() => this.#copied.set(false), COPIED_MS);
    this.#toast.success('Copied');
  }
}
