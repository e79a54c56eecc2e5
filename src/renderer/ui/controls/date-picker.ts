/*
 * Shows the chosen day, or a placeholder, on a button that opens a calendar in a popover. The day
 * lives in the two-way `value`; a pick in the calendar closes the popover through `open` and then
 * writes `value`, which redraws the button.
 */
import { Component, effect, inject, input, model, signal } from '@angular/core';
import { Calendar } from './calendar.ts';
import { Field } from './field.ts';
import { Icon } from '../icons/icon.ts';
import { Popover } from '../overlays/popover.ts';

/** A day, chosen from a calendar; its `id` belongs to the button, for a label to point at. */
@Component({
  selector: 'cvl-date-picker',
  imports: [Calendar, Icon, Popover],
  host: { class: 'block', '[attr.id]': 'null' },
  template: `
    <button
      type="button"
      class="cvl-input"
      [id]="id() ?? field?.controlId() ?? null"
      [cvlPopover]="month"
      cvlPopoverLabel="Choose a date"
      [(cvlPopoverOpen)]="open"
    >
      <span [class.cvl-placeholder]="!value()">{{ value() ? format(value()!) : placeholder() }}</span>
      <cvl-icon name="lucideCalendar" size="14" />
    </button>
    <ng-template #month>
      <cvl-calendar [value]="value()" (picked)="pick($event)" />
    </ng-template>
  `,
})
export class DatePicker {
  readonly value = model<Date | null>(null);
  readonly id = input<string>();
  readonly placeholder = input('Pick a date');
  protected readonly open = signal(false);
  protected readonly field = inject(Field, { optional: true });

  constructor() {
    // The label of the surrounding field follows `controlId`, so an id given by the caller is
    // handed up to it. Without one, the button takes the field's id instead.
    effect(() => {
      const id = this.id();
      if (id) this.field?.controlId.set(id);
    });
  }

  protected format(date: Date): string {
    // `undefined` takes the default locale of the runtime.
    return date.toLocaleDateString(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
  }

  protected pick(day: Date): void {
    this.open.set(false);
    this.value.set(day);
  }
}
