/*
 * Asks a yes or no question in a dialog, with an optional checkbox, and gives the answer as a
 * promise. The service opens the component with the options as its context; the component closes
 * its dialog with a result, which the service passes on to the caller.
 */
import { Component, effect, inject, Injectable, signal, type Signal } from '@angular/core';
import { SecureRoot } from '../behaviour/secure-root.ts';
import { Button } from '../controls/button.ts';
import { Checkbox } from '../controls/choices.ts';
import { DIALOG, DialogService, injectDialog } from './dialog.ts';

export interface ConfirmOptions {
  title: string;
  body?: string;
  confirmLabel: string;
  cancelLabel?: string;
  /** A question is about something that cannot be had back, unless this is false. */
  destructive?: boolean;
  checkbox?: { label: string };
  /** The question is only about what lasts as long as this. Once that is over, the answer is yes. */
  while?: Signal<boolean>;
}

/**
 * The two are independent: checked can be true when the person cancels, so callers should look at
 * confirmed first.
 */
interface ConfirmResult {
  confirmed: boolean;
  checked: boolean;
}

@Component({
  selector: 'cvl-confirm',
  hostDirectives: [SecureRoot],
  imports: [Button, Checkbox, DIALOG],
  template: `
    <h2 cvlDialogTitle>{{ options.title }}</h2>
    @if (options.body) {
      <p class="whitespace-pre-line">{{ options.body }}</p>
    }
    @if (options.checkbox; as checkbox) {
      <div class="mt-3 flex items-center gap-2">
        <input
          cvlCheckbox
          type="checkbox"
          id="cvl-confirm-checkbox"
          [checked]="checked()"
          (change)="checked.set(!checked())"
        />
        <label for="cvl-confirm-checkbox">{{ checkbox.label }}</label>
      </div>
    }
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" [attr.cdkFocusInitial]="destructive ? '' : null" (click)="answer(false)">
        {{ options.cancelLabel ?? 'Cancel' }}
      </button>
      <button
        cvlButton
        [variant]="destructive ? 'destructive' : 'default'"
        [attr.cdkFocusInitial]="destructive ? null : ''"
        (click)="answer(true)"
      >
        {{ options.confirmLabel }}
      </button>
    </footer>
  `,
})
export class ConfirmDialogComponent {
  readonly #dialog = injectDialog<ConfirmOptions, ConfirmResult>();
  protected readonly options = this.#dialog.context;
  /**
   * Leaving the option out counts as destructive. The first focus then goes to the cancel button,
   * so that a hasty Enter does not confirm; with false it goes to the confirm button.
   */
  protected readonly destructive = this.options.destructive !== false;
  protected readonly checked = signal(false);

  constructor() {
    effect(() => {
      // Compares with false because a question without this signal gives undefined here and must
      // stay open. Reading the signal in the effect makes it run again when the signal changes.
      if (this.options.while?.() === false) this.answer(true);
    });
  }

  protected answer(confirmed: boolean): void {
    this.#dialog.close({ confirmed, checked: this.checked() });
  }
}

/** Asks before something that the person may not want. */
@Injectable({ providedIn: 'root' })
export class ConfirmService {
  readonly #dialogs = inject(DialogService);

  /**
   * For questions where the state of the checkbox does not matter, as it is dropped here.
   */
  async ask(options: ConfirmOptions): Promise<boolean> {
    return (await this.askWithCheckbox(options)).confirmed;
  }

  async askWithCheckbox(options: ConfirmOptions): Promise<ConfirmResult> {
    const answer = await this.#dialogs.open<ConfirmResult, ConfirmOptions>(ConfirmDialogComponent, {
      context: options,
    });
    // Escape or a click on the backdrop closes the dialog without a result. That counts as a no,
    // and a tick set before it is lost.
    return answer ?? { confirmed: false, checked: false };
  }
}
