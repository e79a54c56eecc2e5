import { InputModalityDetector, InteractivityChecker } from '@angular/cdk/a11y';
import { DOCUMENT } from '@angular/common';
import { DestroyRef, inject, Injectable } from '@angular/core';
import { type Gap, gapAfter, gapLeftBy, isAfter } from './gap.ts';

interface Held {
  element: HTMLElement;
  /** The dialog, menu or popover in which it stands. */
  layer: Element | null;
  /** One of several things to settle, as a whole. */
  item: Element | null;
  /** What can go on in another place. */
  card: Element | null;
  /** Where it stood, once it has gone. */
  gap?: Gap | undefined;
  /** What had the focus before the layer opened. */
  opener: Held | null;
}

const LAYER = '.cdk-overlay-pane';
/** The focus never leaves these by itself. */
const REGION = `main, aside, header, [role=dialog], ${LAYER}, body`;
/** What belongs together: the next thing is looked for in the smallest first. */
const GROUP = `ul, ol, tbody, [role=list], [role=listbox], [role=tablist], [role=tree], [role=toolbar], .cvl-card, [data-item], ${REGION}`;
const FOCUSABLE = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable=true]';
/** What a region is there for: its text, or the first field of its form. */
const GO_ON = '[data-go-on], [data-go-on] [contenteditable=true]';
const HEADING = 'h1, h2, h3, [role=heading]';

/**
 * Keeps the keyboard where the person works. When what has the focus goes away, because it was answered, applied,
 * closed or deleted, the focus moves to the next thing instead of falling to the document, where keys do nothing and a
 * screen reader starts again from the top.
 *
 * The next thing is what shows the same in another place, as a card that went to the next lane: its `data-follow` has one
 * of the same names, the most exact first. Else it is the next `data-item` if the person settled one; else the control
 * that follows in the same list or card, or the one before it; else what the region marks with `data-go-on`; else the
 * control that follows there; else its heading. A closed layer gives the focus back. Whoever knows a better place focuses
 * it, at once or later.
 */
@Injectable({ providedIn: 'root' })
export class FocusKeeper {
  readonly #document = inject(DOCUMENT);
  readonly #checker = inject(InteractivityChecker);
  readonly #modality = inject(InputModalityDetector);
  #held: Held | null = null;
  #given: HTMLElement | null = null;
  /** The person waits for what they have asked for, and has not gone on elsewhere. */
  #waits = false;
  #frame = 0;

  constructor() {
    const { body } = this.#document;
    const changes = new MutationObserver((records) => this.#follow(records));
    changes.observe(body, { childList: true, subtree: true, attributeFilter: ['disabled', 'hidden'] });
    const note = ({ target }: FocusEvent): void => this.#note(target as HTMLElement);
    const leave = ({ relatedTarget }: FocusEvent): void => {
      if (!relatedTarget) queueMicrotask(() => this.#leave());
    };
    const goOn = (): unknown => (this.#waits = false);
    // Some press a button twice.
    const point = ({ target }: PointerEvent): unknown =>
      (!this.#isLost() && this.#document.activeElement!.contains(target as Node)) || goOn();
    const ended = new AbortController();
    const { signal } = ended;
    body.addEventListener('focusin', note, { signal });
    body.addEventListener('focusout', leave, { signal });
    body.addEventListener('input', goOn, { signal, capture: true });
    body.addEventListener('pointerdown', point, { signal, capture: true });
    inject(DestroyRef).onDestroy(() => {
      changes.disconnect();
      cancelAnimationFrame(this.#frame);
      ended.abort();
    });
  }

  /** Whether the person has put the focus nowhere: then something that has just opened may take it. */
  isFree(): boolean {
    const { activeElement } = this.#document;
    return this.#isLost() || activeElement === this.#given || activeElement!.matches(':disabled');
  }

  /** The person has asked for something that may take its time to open. */
  expect(): void {
    this.#waits = true;
  }

  /** Asked by what has opened at last: not if the person has begun to write or clicked elsewhere meanwhile. */
  isAwaited(): boolean {
    return this.#waits || this.isFree();
  }

  #note(element: HTMLElement): void {
    const layer = element.closest(LAYER);
    let beneath = this.#held;
    while (beneath && beneath.layer !== layer) beneath = beneath.opener;
    const opener = beneath ? beneath.opener : layer && this.#held;
    const [item, card] = [element.closest('[data-item]'), element.closest('[data-follow]')];
    this.#held = { element, layer, item, card, opener };
  }

  /** The person may have gone away from it, as by a click on nothing; what is removed loses the focus in the same way. */
  #leave(): void {
    const isAway = this.#isLost() && this.#document.hasFocus();
    if (isAway && this.#held && this.#checker.isFocusable(this.#held.element)) this.#held = null;
  }

  #follow(records: readonly MutationRecord[]): void {
    for (let held = this.#held; held; held = held.opener) held.gap = gapLeftBy(held.element, records, held.gap);
    // A frame later what takes the place of the old has come, and others have moved the focus if they do.
    if (this.#held && this.#isLost() && !this.#frame) this.#frame = requestAnimationFrame(() => this.#moveOn());
  }

  #moveOn(): void {
    this.#frame = 0;
    for (let held = this.#held; held && this.#isLost(); held = held.opener) {
      // What is disabled waits for the end of the work that it started.
      if (held.element.isConnected && held.element.matches(':disabled')) return;
      this.#give(this.#nextOf(held));
    }
    // A layer may have opened when nothing had the focus.
    const screen = this.#document.querySelector('main');
    if (this.#held && screen && this.#isLost()) this.#give(this.#chiefOf(screen));
  }

  #give(element: HTMLElement | null): void {
    this.#given = element;
    // With the mouse, what the person looks at stays where it is.
    element?.focus({ preventScroll: this.#modality.mostRecentModality === 'mouse' });
  }

  #nextOf({ element, layer, item, card, gap = gapAfter(element) }: Held): HTMLElement | null {
    if (layer && !layer.isConnected) return null;
    if (element.isConnected && this.#checker.isFocusable(element)) return element;
    const around = gap.parent instanceof Element ? gap.parent : gap.parent.parentElement;
    if (!around?.isConnected) return null;
    const region = around.closest(REGION)!;
    // The whole window is another one, and what it is there for has still to come.
    if (region === this.#document.body && this.#document.querySelector('main')?.querySelector(FOCUSABLE) === null)
      return null;
    const isSettled = item !== null && !item.isConnected;
    return (
      around.closest<HTMLElement>('[contenteditable=true]') ??
      this.#otherPlaceOf(card, region) ??
      (isSettled ? this.#neighbour(gap, region, '[data-item]') : null) ??
      this.#nextInGroup(gap, around, region) ??
      this.#neighbour(gap, region, GO_ON) ??
      this.#neighbour(gap, region, FOCUSABLE) ??
      this.#chiefOf(region)
    );
  }

  #otherPlaceOf(card: Element | null, region: Element): HTMLElement | null {
    const names = card?.isConnected === false ? card.getAttribute('data-follow')!.split(' ') : [];
    const places = names.map((name) => region.querySelector<HTMLElement>(`[data-follow~="${CSS.escape(name)}"]`));
    return places.find((place) => place && this.#checker.isFocusable(place)) ?? null;
  }

  #chiefOf(region: Element): HTMLElement | null {
    const chief = Array.from(region.querySelectorAll<HTMLElement>(GO_ON)).find((each) =>
      this.#checker.isFocusable(each),
    );
    if (chief) return chief;
    const heading = region.querySelector<HTMLElement>(HEADING);
    if (heading && !heading.hasAttribute('tabindex')) heading.tabIndex = -1;
    return heading;
  }

  #nextInGroup(gap: Gap, around: Element, region: Element): HTMLElement | null {
    for (let group = around.closest(GROUP); group && group !== region; group = group.parentElement!.closest(GROUP)) {
      const next = this.#neighbour(gap, group, FOCUSABLE);
      if (next) return next;
    }
    return null;
  }

  /** The first that follows the gap, else the last before it. */
  #neighbour(gap: Gap, group: Element, selector: string): HTMLElement | null {
    const fits = (element: HTMLElement): boolean =>
      this.#checker.isFocusable(element) && (selector !== FOCUSABLE || this.#checker.isTabbable(element));
    const all = Array.from(group.querySelectorAll<HTMLElement>(selector));
    const place = all.findIndex((element) => isAfter(gap, element));
    const [before, after] = place < 0 ? [all, []] : [all.slice(0, place), all.slice(place)];
    return after.find(fits) ?? before.findLast(fits) ?? null;
  }

  #isLost(): boolean {
    const { activeElement, body } = this.#document;
    return !activeElement || activeElement === body;
  }
}
