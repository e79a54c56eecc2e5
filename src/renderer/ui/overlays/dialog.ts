import { CdkDialogContainer, Dialog, DIALOG_DATA, type DialogConfig, DialogRef } from '@angular/cdk/dialog';
import { createGlobalPositionStrategy } from '@angular/cdk/overlay';
import { CdkPortalOutlet } from '@angular/cdk/portal';
import {
  booleanAttribute,
  Component,
  DestroyRef,
  Directive,
  effect,
  inject,
  Injectable,
  InjectionToken,
  Injector,
  input,
  output,
  type Signal,
  TemplateRef,
  type Type,
  untracked,
  ViewContainerRef,
} from '@angular/core';
import { firstValueFrom } from 'rxjs';
import { IconButton } from '../controls/icon-button.ts';
import { DialogHold } from './dialog-hold.ts';
import { Tooltip } from './tooltip.ts';

interface DialogLook {
  /** How wide it may get: to answer or name, to fill in or choose, to lay things side by side. */
  size?: 'sm' | 'md' | 'lg';
  /** Whether it has a button that closes it without an answer. */
  closeButton?: boolean;
  /** Its accessible name where it shows no `cvlDialogTitle`. */
  label?: string;
  /** Without inner spacing, for content that reaches to the edges. */
  flush?: boolean;
}

interface DialogOptions<Context> extends DialogLook {
  context?: Context;
}

@Injectable({ providedIn: 'root' })
export class DialogService {
  readonly #dialog = inject(Dialog);
  readonly #injector = inject(Injector);
  readonly #hold = inject(DialogHold);

  /** Shows the component over the window until it is answered; nothing when the person dismisses it. */
  async open<Result, Context = undefined>(
    content: Type<unknown>,
    options: DialogOptions<Context> = {},
  ): Promise<Result | undefined> {
    // An item of a menu may have asked: once its menu is closed, the focus is where it shall return to.
    await Promise.resolve();
    return firstValueFrom(this.show<Result, Context>(content, options).closed);
  }

  /** For what nobody asked for, which must not cover what the person is at. */
  allClosed(): Promise<void> {
    return firstValueFrom(this.#dialog.afterAllClosed);
  }

  show<Result, Context>(
    content: Type<unknown> | TemplateRef<unknown>,
    { context, label, ...look }: DialogOptions<Context>,
    viewContainerRef?: ViewContainerRef,
  ): DialogRef<Result> {
    const ref = this.#dialog.open<Result, Context>(
      content as Type<unknown>,
      {
        ...(viewContainerRef && { viewContainerRef }),
        data: context ?? null,
        ariaLabel: label ?? null,
        ariaModal: true,
        backdropClass: 'cvl-veil',
        disableClose: true, // both ways of dismissing are below
        positionStrategy: createGlobalPositionStrategy(this.#injector).centerHorizontally().top('6rem'),
        container: { type: DialogFrame, providers: () => [{ provide: DIALOG_LOOK, useValue: look }] },
      } as DialogConfig<Context, DialogRef<Result>>,
    ) as DialogRef<Result>;
    ref.closed.subscribe(this.#hold.begin());
    ref.backdropClick.subscribe(() => ref.close(undefined, { focusOrigin: 'mouse' }));
    ref.keydownEvents.subscribe((event) => {
      // A menu or an editor inside has then used the key for itself.
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      ref.close(undefined, { focusOrigin: 'keyboard' });
    });
    return ref;
  }
}

/** What a component in a dialog was given, and how it answers. */
export function injectDialog<Context, Result = void>(): { context: Context; close: (result?: Result) => void } {
  const ref = inject<DialogRef<Result>>(DialogRef);
  return { context: inject<Context>(DIALOG_DATA), close: (result) => ref.close(result) };
}

/** Keeps the dialog around this component open, unless it is answered, while something runs that cannot be stopped. */
export function holdDialogWhile(running: Signal<boolean>): void {
  inject(DialogRef).config.closePredicate = (answer) => answer !== undefined || !running();
}

/** Shows a template as a dialog while a signal holds something: `<ng-template [cvlDialog]="open" (closed)="…">`. */
@Directive({ selector: 'ng-template[cvlDialog]' })
export class DialogTemplate {
  /** The signal itself: a binding of its value would miss that it was closed and wanted again between two drawings. */
  readonly wanted = input.required<Signal<unknown>>({ alias: 'cvlDialog' });
  readonly closed = output();
  readonly label = input<string>();
  readonly size = input<DialogLook['size']>('sm');
  readonly closeButton = input(true, { transform: booleanAttribute });
  readonly flush = input(false, { transform: booleanAttribute });

  constructor() {
    const dialogs = inject(DialogService);
    const template = inject(TemplateRef);
    const view = inject(ViewContainerRef);
    const lifetime = inject(DestroyRef);
    let shown: DialogRef | undefined;
    effect(() => {
      const open = Boolean(this.wanted()());
      untracked(() => {
        if (open === Boolean(shown)) return;
        if (!open) return shown?.close();
        const look = { size: this.size(), closeButton: this.closeButton(), flush: this.flush() };
        shown = dialogs.show(template, { ...look, ...(this.label() && { label: this.label()! }) } as DialogLook, view);
        shown.closed.subscribe(() => {
          shown = undefined;
          if (!lifetime.destroyed) this.closed.emit();
        });
      });
    });
    lifetime.onDestroy(() => shown?.close());
  }
}

const DIALOG_LOOK = new InjectionToken<DialogLook>('dialog look');

@Component({
  selector: 'cvl-dialog-frame',
  imports: [CdkPortalOutlet, IconButton, Tooltip],
  host: {
    class: 'cvl-dialog cvl-opens',
    '[attr.data-size]': 'look.size ?? "sm"',
    '[attr.data-flush]': 'look.flush || null',
  },
  // The button comes last, so that the focus begins in the content.
  template: `
    <ng-template cdkPortalOutlet />
    @if (look.closeButton ?? true) {
      <button cvlIconButton="lucideX" small class="cvl-dialog-close" cvlTooltip="Close" (click)="ref.close()"></button>
    }
  `,
})
class DialogFrame extends CdkDialogContainer {
  protected readonly look = inject(DIALOG_LOOK);
  protected readonly ref = inject(DialogRef);
}

let titles = 0;

/** The heading of a dialog, which also names it. */
@Directive({ selector: '[cvlDialogTitle]', host: { class: 'cvl-dialog-title', '[id]': 'id' } })
export class DialogTitle {
  protected readonly id = `cvl-dialog-title-${++titles}`;

  constructor() {
    const frame = inject(DialogRef, { optional: true })?.containerInstance;
    if (frame instanceof CdkDialogContainer) frame._addAriaLabelledBy(this.id);
  }
}

/** The row of buttons that answers a dialog. */
@Directive({ selector: '[cvlPlainFooter]', host: { class: 'cvl-plain-footer' } })
export class PlainFooter {}

export const DIALOG = [DialogTemplate, DialogTitle, PlainFooter] as const;
