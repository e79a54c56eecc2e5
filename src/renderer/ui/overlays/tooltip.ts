/*
 * Shows one small text at a time beside the control that is hovered or focused from the keyboard.
 * Each `Tooltip` directive turns its host's events into calls on the shared `TooltipLayer`, which
 * holds the single timer, overlay and owner. Hover goes through `wait`, keyboard focus straight to
 * `show`, and both end in `leave`. Apart from that, the directive writes the text into the host's
 * ARIA attributes, since the visible tooltip is hidden from assistive technology.
 */
import {
  createFlexibleConnectedPositionStrategy,
  createOverlayRef,
  createRepositionScrollStrategy,
  type OverlayRef,
} from '@angular/cdk/overlay';
import { ComponentPortal } from '@angular/cdk/portal';
import {
  afterRenderEffect,
  booleanAttribute,
  Component,
  DestroyRef,
  Directive,
  ElementRef,
  inject,
  Injectable,
  Injector,
  input,
  signal,
} from '@angular/core';

interface Content {
  text: string;
  keys: string | undefined;
}

/**
 * Says what a control does, on hover and on keyboard focus, with its shortcut if it has one.
 * A control without words of its own, as an icon button, takes the text as its accessible name.
 */
@Directive({
  selector: '[cvlTooltip]',
  host: {
    '(pointerenter)': '$event.pointerType === "touch" || layer.wait(host, content())',
    '(pointerleave)': 'layer.leave(host)',
    '(pointerdown)': 'layer.leave(host)',
    '(focus)': 'host.matches(":focus-visible") && layer.show(host, content())',
    '(blur)': 'layer.leave(host)',
  },
})
export class Tooltip {
  readonly text = input<string | null>('', { alias: 'cvlTooltip' });
  readonly keys = input<string>(undefined, { alias: 'cvlTooltipKeys' });
  /** For a text that shows whole in its tooltip, where there is no room for all of it. */
  readonly whenCut = input(false, { alias: 'cvlTooltipWhenCut', transform: booleanAttribute });

  protected readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly layer = inject(TooltipLayer);
  #named = false;

  constructor() {
    // After rendering, because `#name` looks at the host's text content, which has to be there by
    // then.
    afterRenderEffect(() => this.#name(this.text() ?? ''));
    // A removed element may send no leave or blur, so its pending or open tooltip is ended here.
    inject(DestroyRef).onDestroy(() => this.layer.leave(this.host));
  }

  protected content(): Content {
    // Measured at each event. Content 180 wide in a box of 120 is cut and shows its tooltip; 120
    // in 120 is whole, and the empty text makes `show` decline.
    const isWhole = this.whenCut() && this.host.scrollWidth <= this.host.clientWidth;
    return { text: isWhole ? '' : (this.text() ?? ''), keys: this.keys() };
  }

  #name(text: string): void {
    const { host } = this;
    // Stays true once set: after the first run the host carries the label written here, and a
    // fresh test would take it for a name of its own.
    this.#named ||= !host.ariaLabel && !host.textContent?.trim() && !host.hasAttribute('aria-labelledby');
    if (this.#named) host.ariaLabel = text || null;
    else host.ariaDescription = [host.ariaLabel, host.textContent?.trim()].includes(text) ? null : text || null;
  }
}

const DELAY = 500;
/** Shortly after one tooltip, the next shows at once: the person is reading along a row of buttons. */
const READING_ON = 300;

/** The one tooltip of the window. */
@Injectable({ providedIn: 'root' })
class TooltipLayer {
  readonly #injector = inject(Injector);
  #owner: HTMLElement | undefined;
  #layer: OverlayRef | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Makes the first hover wait the full delay, as the time since then is infinite; 0 would count
   * the page's first 300 ms as reading on.
   */
  #left = -Infinity;

  wait(owner: HTMLElement, content: Content): void {
    if (performance.now() - this.#left < READING_ON) return this.show(owner, content);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.show(owner, content), DELAY);
  }

  show(owner: HTMLElement, content: Content): void {
    this.#close();
    // The old tooltip is closed by now even if no new one follows. The owner may have left the
    // document during the delay.
    if (!content.text || !owner.isConnected) return;
    const layer = createOverlayRef(this.#injector, {
      panelClass: 'cvl-tooltip-layer',
      positionStrategy: createFlexibleConnectedPositionStrategy(this.#injector, owner)
        .withPositions([
          { originX: 'center', overlayX: 'center', originY: 'bottom', overlayY: 'top', offsetY: 6 },
          { originX: 'center', overlayX: 'center', originY: 'top', overlayY: 'bottom', offsetY: -6 },
        ])
        .withFlexibleDimensions(false)
        .withViewportMargin(8)
        .withPush(true),
      scrollStrategy: createRepositionScrollStrategy(this.#injector, { autoClose: true }),
      disposeOnNavigation: true,
    });
    layer.attach(new ComponentPortal(TooltipText)).instance.content.set(content);
    this.#layer = layer;
    this.#owner = owner;
    document.addEventListener('keydown', this.#onKey, true);
  }

  leave(owner: HTMLElement): void {
    // Cancels a pending tooltip whoever asks, but only the owner of the open one closes it and
    // starts the 300 ms. Leaving before the 500 ms are over therefore does not speed up the next.
    clearTimeout(this.#timer);
    if (owner !== this.#owner) return;
    this.#close();
    this.#left = performance.now();
  }

  #close(): void {
    clearTimeout(this.#timer);
    document.removeEventListener('keydown', this.#onKey, true);
    this.#layer?.dispose();
    this.#layer = this.#owner = undefined;
  }

  /**
   * One function kept in a field, because removing the listener needs the same reference and the
   * same capture flag as adding it. Capturing lets it see Escape before handlers further in can
   * stop it; the key is not used up here.
   */
  readonly #onKey = (event: KeyboardEvent): void => {
    if (event.key === 'Escape') this.#close();
  };
}

@Component({
  selector: 'cvl-tooltip',
  host: { class: 'cvl-tooltip', 'aria-hidden': 'true' },
  template: `{{ content().text }}@if (content().keys; as keys) {<kbd class="cvl-key">{{ keys }}</kbd>
    }`,
})
class TooltipText {
  readonly content = signal<Content>({ text: '', keys: undefined });
}
