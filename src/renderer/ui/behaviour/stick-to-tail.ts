import {
  afterEveryRender,
  booleanAttribute,
  DestroyRef,
  Directive,
  ElementRef,
  inject,
  input,
  signal,
} from '@angular/core';

const STICK_THRESHOLD_PX = 32;
const KEYS_UP: ReadonlySet<string> = new Set(['ArrowUp', 'PageUp', 'Home']);

/** A scroll container that follows what is added at its end, until the person scrolls up. */
@Directive({
  selector: '[cvlStickToTail]',
  exportAs: 'cvlStickToTail',
  // The browser would hold on to what is in sight when something above changes, which looks like the person's scrolling.
  host: { '[style.overflow-anchor]': "stuck() ? 'none' : null" },
})
export class StickToTail {
  /** The element whose growth is watched; the container's first child when left out. */
  readonly content = input<Element | null | undefined>(undefined, { alias: 'cvlStickToTailContent' });
  readonly paused = input(false, { alias: 'cvlStickToTailPaused', transform: booleanAttribute });

  readonly #stuck = signal(true);
  readonly stuck = this.#stuck.asReadonly();
  readonly #container = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** Where the container last scrolled by itself, to tell its own scroll events from the person's. */
  #pinned?: number;
  /** How high all of it was when that was last looked at. */
  #height = 0;
  /** How far from the end the person was when they last scrolled. */
  #away = 0;

  constructor() {
    const container = this.#container;
    const observer = new ResizeObserver(() => {
      if (this.#stuck()) this.toTail();
    });
    observer.observe(container);
    let watched: Element | null = null;
    afterEveryRender(() => {
      const content = this.content() ?? container.firstElementChild;
      if (content === watched) return;
      if (watched) observer.unobserve(watched);
      if (content) observer.observe(content);
      watched = content;
    });

    // Not as host listeners: those would have the window drawn anew on every scroll event.
    const ended = new AbortController();
    const options = { passive: true, signal: ended.signal };
    container.addEventListener('scroll', () => this.#scrolled(), options);
    container.addEventListener('scrollend', () => this.#rested(), options);
    // While the content grows, only these tell the person's scrolling from what the growth itself moves.
    container.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && this.#leave(), options);
    container.addEventListener('keydown', (event) => isKeyUp(event) && this.#leave(), options);
    container.addEventListener('pointerdown', (event) => isOnScrollbar(event) && this.#leave(), options);
    inject(DestroyRef).onDestroy(() => {
      observer.disconnect();
      ended.abort();
    });
  }

  toTail(): void {
    if (this.paused()) return;
    this.#stuck.set(true);
    this.#scrollToEnd();
    // Images and late styles may have moved the end by then.
    requestAnimationFrame(() => {
      if (!this.paused() && this.#stuck() && this.#container.isConnected) this.#scrollToEnd();
    });
  }

  release(): void {
    this.#stuck.set(false);
  }

  #leave(): void {
    if (!this.paused() && this.#container.scrollTop > 0) this.release();
  }

  #toEnd(): number {
    const { scrollTop, scrollHeight, clientHeight } = this.#container;
    return scrollHeight - scrollTop - clientHeight;
  }

  #scrollToEnd(): void {
    this.#container.scrollTop = this.#container.scrollHeight;
    this.#pinned = this.#container.scrollTop;
    this.#height = this.#container.scrollHeight;
    this.#away = 0;
  }

  #scrolled(): void {
    const { scrollTop, scrollHeight } = this.#container;
    if (this.paused() || scrollTop === this.#pinned) return;
    this.#pinned = undefined; // so that a return to the very same place counts
    // Content that went, before more came, has moved the place by itself. The observer is about to follow.
    const hasChanged = scrollHeight !== this.#height;
    this.#height = scrollHeight;
    if (hasChanged && this.#stuck()) return;
    const [before, now] = [this.#away, this.#toEnd()];
    this.#away = now;
    // Who leaves the end is still near it at first.
    if (now < before || now >= STICK_THRESHOLD_PX) this.#stuck.set(now < STICK_THRESHOLD_PX);
  }

  /** Whoever scrolled up by a hair's breadth has not left the end. */
  #rested(): void {
    const isOwn = this.#pinned !== undefined;
    if (!isOwn && !this.paused() && this.#toEnd() < STICK_THRESHOLD_PX) this.#stuck.set(true);
  }
}

/** Keys that scroll up, unless they are for a text. */
function isKeyUp({ key, shiftKey, target, defaultPrevented }: KeyboardEvent): boolean {
  const isText = (target as Element).matches('input, textarea, [contenteditable=true]');
  return !isText && !defaultPrevented && (KEYS_UP.has(key) || (key === ' ' && shiftKey));
}

const isOnScrollbar = ({ target, currentTarget, offsetX }: PointerEvent): boolean =>
  target === currentTarget && offsetX >= (target as Element).clientWidth;
