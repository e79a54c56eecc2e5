import {
  ApplicationRef,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { type Option, Options } from './options.ts';

/**
 * Offers what fits the text typed into an input; the text may also be something new.
 * A choice is written into the input as if typed, so the owner listens to `(input)` alone.
 */
@Component({
  selector: 'input[cvlCombobox]',
  imports: [Options],
  host: {
    role: 'combobox',
    autocomplete: 'off',
    'aria-autocomplete': 'list',
    '[attr.aria-expanded]': 'list().open()',
    '[attr.aria-controls]': 'list().open() ? list().id : null',
    '[attr.aria-activedescendant]': 'list().activeId()',
    '(click)': 'show()',
    '(input)': 'onInput()',
    '(keydown)': 'onKey($event)',
    '(blur)': 'list().open.set(false)',
  },
  template: `
    <cvl-options
      [origin]="host"
      [options]="fitting()"
      [label]="label()"
      [emptyText]="emptyText()"
      (picked)="pick($event)"
    />
  `,
})
export class Combobox {
  readonly options = input.required<readonly Option[]>({ alias: 'cvlCombobox' });
  readonly label = input.required<string>({ alias: 'cvlComboboxLabel' });
  /** Shown when nothing fits what was typed. */
  readonly emptyText = input('Nothing found', { alias: 'cvlComboboxEmpty' });
  readonly picked = output<Option>();

  protected readonly host = inject<ElementRef<HTMLInputElement>>(ElementRef).nativeElement;
  readonly #app = inject(ApplicationRef);
  protected readonly list = viewChild.required<Options<string>>(Options);
  /** Nothing yet: on opening, the whole list shows, whatever stands in the input. */
  readonly #query = signal('');
  protected readonly fitting = computed(() => {
    const query = this.#query().trim().toLowerCase();
    return query ? this.options().filter((option) => option.label.toLowerCase().includes(query)) : this.options();
  });

  protected show(): void {
    if (this.host.readOnly || this.list().open()) return;
    this.#query.set('');
    this.list().show();
  }

  protected onInput(): void {
    this.#query.set(this.host.value);
    this.list().show();
    this.list().active.set(-1);
  }

  protected onKey(event: KeyboardEvent): void {
    const list = this.list();
    const moves = event.key === 'ArrowDown' || event.key === 'ArrowUp';
    if (moves) {
      this.show();
      this.#app.tick(); // the list may not have caught up with the last letter
      list.move(event.key);
    } else if (event.key === 'Escape') {
      if (!list.close()) return;
    } else if (event.key !== 'Enter' || !list.pickActive()) {
      return;
    }
    event.preventDefault();
  }

  protected pick(option: Option): void {
    this.host.value = option.label;
    this.host.dispatchEvent(new Event('input', { bubbles: true }));
    this.list().open.set(false);
    this.picked.emit(option);
  }
}
