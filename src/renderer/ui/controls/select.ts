/*
 * A button that acts as a combobox over the `Options` list in its own template. The list holds the
 * open state and the active place; the button passes clicks and keys on to it and writes `value`
 * when the list emits a pick. Focus stays on the button, so losing it closes the list, and letters
 * typed there search the labels.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  contentChild,
  ElementRef,
  inject,
  input,
  model,
  TemplateRef,
  viewChild,
} from '@angular/core';
import { FieldControl } from './field.ts';
import { Icon } from '../icons/icon.ts';
import { type Option, Options } from './options.ts';

/** How long letters typed one after another count as one word. */
const TYPING = 600;

/** One of a list. A template inside draws an option, in the list and in the button. */
@Component({
  selector: 'button[cvlSelect]',
  imports: [Icon, NgTemplateOutlet, Options],
  hostDirectives: [FieldControl],
  host: {
    class: 'cvl-input cvl-select',
    type: 'button',
    role: 'combobox',
    'aria-haspopup': 'listbox',
    '[attr.aria-expanded]': 'options().open()',
    '[attr.aria-controls]': 'options().open() ? options().id : null',
    '[attr.aria-activedescendant]': 'options().activeId()',
    '(click)': 'toggle()',
    '(keydown)': 'onKey($event)',
    '(blur)': 'options().open.set(false)',
  },
  template: `
    @if (face(); as face) {
      <ng-container [ngTemplateOutlet]="face" />
    } @else if (chosen(); as option) {
      @if (template(); as template) {
        <ng-container [ngTemplateOutlet]="template" [ngTemplateOutletContext]="{ $implicit: option }" />
      } @else {
        @if (option.icon) {
          <cvl-icon [name]="option.icon" size="14" />
        }
        <span class="cvl-label">{{ option.label }}</span>
      }
    } @else {
      <span class="cvl-label cvl-placeholder">{{ placeholder() }}</span>
    }
    <cvl-icon name="lucideChevronDown" size="12" />
    <cvl-options
      [origin]="host"
      [options]="choices()"
      [value]="value()"
      [template]="template()"
      (picked)="value.set($event.value)"
    />
  `,
})
export class Select<T> {
  /**
   * Called `options` from outside; inside, that name belongs to the list component.
   */
  readonly choices = input.required<readonly Option<T>[]>({ alias: 'options' });
  readonly value = model<T | null>();
  readonly placeholder = input('Choose…');
  /** Draws the button, where that is not simply the chosen option. */
  readonly face = input<TemplateRef<unknown>>();

  protected readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly template = contentChild<TemplateRef<{ $implicit: Option<T> }>>(TemplateRef);
  /**
   * Undefined when no choice has the value, and then the placeholder shows.
   */
  protected readonly chosen = computed(() => this.choices().find((option) => option.value === this.value()));
  protected readonly options = viewChild.required<Options<T>>(Options);
  #typed = '';
  #typedAt = 0;

  protected toggle(): void {
    const options = this.options();
    if (options.open()) options.open.set(false);
    else options.show();
  }

  protected onKey(event: KeyboardEvent): void {
    const options = this.options();
    // Comes before the test for letters, or Ctrl+C would search for "c".
    if (event.ctrlKey || event.metaKey) return;
    // A space belongs to the word only while one is being typed, as in "new york"; otherwise it
    // picks or opens like Enter.
    const isLetter = event.key.length === 1 && (event.key !== ' ' || this.#isTyping());
    if (isLetter) {
      // Opening sets the active place to the chosen option, so the search has to come after it.
      options.show();
      this.#find(event.key);
    } else if (event.key === 'Enter' || event.key === ' ') {
      if (!options.pickActive()) return; // the click that follows opens the list
    } else if (event.key === 'Escape') {
      // With the list closed, Escape keeps its default action.
      if (!options.close()) return;
    } else if (!options.open() && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
      options.show();
      // With a chosen option the first arrow only opens the list on it; without one it also moves
      // to an option.
      if (options.active() < 0) options.move(event.key);
    } else if (!options.open() || !options.move(event.key)) {
      return;
    }
    // Reached only by keys that were used. It stops arrows from scrolling the page and Enter from
    // clicking the button as well.
    event.preventDefault();
  }

  #isTyping(): boolean {
    return performance.now() - this.#typedAt < TYPING;
  }

  #find(letter: string): void {
    // Asks for the time before `#typedAt` is renewed, or each letter would seem to continue a
    // word. "b" and "e" 200 ms apart search for "be"; after a longer pause "e" starts anew.
    this.#typed = (this.#isTyping() ? this.#typed : '') + letter.toLowerCase();
    this.#typedAt = performance.now();
    const place = this.choices().findIndex(
      (option) => !option.disabled && option.label.toLowerCase().startsWith(this.#typed),
    );
    // Without a match the active option stays.
    if (place >= 0) this.options().active.set(place);
  }
}
