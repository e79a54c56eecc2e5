/*
 * Shows a template in an overlay beside a button and treats the panel as a small dialog. The
 * `open` model is the one switch: the button's click, Escape and a click outside only set it, and
 * an effect then builds or removes the overlay to match. When the layer detaches, it clears its
 * own state and sets the model back to false, so the two agree after a navigation too.
 */
import { FocusTrapFactory } from '@angular/cdk/a11y';
import {
  createFlexibleConnectedPositionStrategy,
  createOverlayRef,
  createRepositionScrollStrategy,
  type OverlayRef,
} from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import {
  DestroyRef,
  Directive,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  model,
  type TemplateRef,
  untracked,
  ViewContainerRef,
} from '@angular/core';
import { type Align, belowOrAbove } from './position.ts';

/** Opens a template beside its button. The focus moves into it, stays there, and comes back to the button. */
@Directive({
  selector: '[cvlPopover]',
  exportAs: 'cvlPopover',
  host: { 'aria-haspopup': 'dialog', '[attr.aria-expanded]': 'open()', '(click)': 'open.set(!open())' },
})
export class Popover {
  readonly content = input.required<TemplateRef<unknown>>({ alias: 'cvlPopover' });
  readonly label = input.required<string>({ alias: 'cvlPopoverLabel' });
  readonly align = input<Align>('start', { alias: 'cvlPopoverAlign' });
  readonly open = model(false, { alias: 'cvlPopoverOpen' });

  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #injector = inject(Injector);
  readonly #view = inject(ViewContainerRef);
  readonly #traps = inject(FocusTrapFactory);
  readonly #lifetime = inject(DestroyRef);
  #layer: OverlayRef | undefined;

  constructor() {
    effect(() => {
      const open = this.open();
      // Untracked, because `#show` also reads content, label and alignment: a change to one of
      // them must not run this effect again.
      untracked(() => (open ? this.#show() : this.#hide()));
    });
    this.#lifetime.onDestroy(() => this.#hide());
  }

  #show(): void {
    if (this.#layer) return;
    const layer = createOverlayRef(this.#injector, {
      panelClass: ['cvl-popover', 'cvl-opens'],
      positionStrategy: createFlexibleConnectedPositionStrategy(this.#injector, this.#host)
        .withPositions(belowOrAbove(this.align()))
        .withFlexibleDimensions(false)
        .withViewportMargin(8)
        .withPush(true),
      scrollStrategy: createRepositionScrollStrategy(this.#injector),
      disposeOnNavigation: true,
    });
    this.#layer = layer;
    const panel = layer.overlayElement;
    panel.role = 'dialog';
    panel.ariaLabel = this.label();
    panel.tabIndex = -1;
    layer.attach(new TemplatePortal(this.content(), this.#view));
    const trap = this.#traps.create(panel);
    // Where the template holds nothing that can take the focus, the panel itself does, which its
    // `tabIndex` of -1 permits.
    void trap.focusInitialElementWhenReady().then((found) => found || panel.focus());

    layer.keydownEvents().subscribe((event) => {
      // A menu or an editor inside has then used the key for itself.
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      this.open.set(false);
    });
    layer.outsidePointerEvents().subscribe((event) => {
      // A click on the button also counts as outside the panel. Closing here too would set `open`
      // to false just before the button's own handler turns it back to true.
      if (!this.#host.contains(event.target as Node)) this.open.set(false);
    });
    layer.detachments().subscribe(() => {
      trap.destroy();
      this.#layer = undefined;
      // Once the directive is destroyed, its model may no longer emit.
      if (!this.#lifetime.destroyed) this.open.set(false);
    });
  }

  #hide(): void {
    const layer = this.#layer;
    if (!layer) return;
    // Asked before disposing, since removing the panel drops the focus from it. If the focus has
    // already gone elsewhere, it is left there.
    const hadFocus = layer.overlayElement.contains(document.activeElement);
    layer.dispose();
    if (hadFocus) this.#host.focus();
  }
}
