import {
  afterNextRender,
  Component,
  computed,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  output,
} from '@angular/core';
import { IconButton } from '../controls/icon-button.ts';
import { Tooltip } from '../overlays/tooltip.ts';

/** The days that a key leads away from the one in focus; pages turn by a month. */
const DAYS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

/** A month to pick a day from, in the person's own language and week. */
@Component({
  selector: 'cvl-calendar',
  imports: [IconButton, Tooltip],
  host: { class: 'cvl-calendar' },
  template: `
    <div>
      <b aria-live="polite">{{ format(month(), { month: 'long', year: 'numeric' }) }}</b>
      <button cvlIconButton="lucideChevronLeft" small cvlTooltip="Previous month" (click)="turn(-1)"></button>
      <button cvlIconButton="lucideChevronRight" small cvlTooltip="Next month" (click)="turn(1)"></button>
    </div>
    <table role="grid" [attr.aria-label]="format(month(), { month: 'long', year: 'numeric' })">
      <thead>
        <tr>
          @for (day of weeks()[0]; track $index) {
            <th scope="col" [attr.abbr]="format(day, { weekday: 'long' })">{{ format(day, { weekday: 'narrow' }) }}</th>
          }
        </tr>
      </thead>
      <tbody (keydown)="onKey($event)">
        @for (week of weeks(); track week[0]!.getTime()) {
          <tr>
            @for (day of week; track day.getTime()) {
              <td role="gridcell" [attr.aria-selected]="isSame(day, value())">
                <button
                  type="button"
                  [attr.aria-label]="format(day, { dateStyle: 'full' })"
                  [attr.aria-current]="isSame(day, today) ? 'date' : null"
                  [attr.data-outside]="day.getMonth() !== month().getMonth() || null"
                  [attr.data-day]="isSame(day, focused()) || null"
                  [attr.cdkFocusInitial]="isSame(day, focused()) ? '' : null"
                  [tabindex]="isSame(day, focused()) ? 0 : -1"
                  (click)="picked.emit(day)"
                >
                  {{ day.getDate() }}
                </button>
              </td>
            }
          </tr>
        }
      </tbody>
    </table>
  `,
})
export class Calendar {
  readonly value = input<Date | null>(null);
  readonly picked = output<Date>();

  protected readonly today = new Date();
  protected readonly focused = linkedSignal(() => this.value() ?? this.today);
  protected readonly month = computed(() => new Date(this.focused().getFullYear(), this.focused().getMonth(), 1));
  protected readonly weeks = computed(() => {
    const first = this.month();
    const before = (first.getDay() - firstWeekday() + 7) % 7;
    const days = before + new Date(first.getFullYear(), first.getMonth() + 1, 0).getDate();
    return Array.from({ length: Math.ceil(days / 7) }, (_, week) =>
      Array.from({ length: 7 }, (_, day) => addDays(first, week * 7 + day - before)),
    );
  });
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #injector = inject(Injector);

  protected format(date: Date, options: Intl.DateTimeFormatOptions): string {
    return date.toLocaleDateString(undefined, options);
  }

  protected isSame(day: Date, other: Date | null): boolean {
    return day.toDateString() === other?.toDateString();
  }

  /** The same day of another month, or that month's last. */
  protected turn(months: number): void {
    const from = this.focused();
    const last = new Date(from.getFullYear(), from.getMonth() + months + 1, 0);
    this.focused.set(new Date(last.getFullYear(), last.getMonth(), Math.min(from.getDate(), last.getDate())));
  }

  protected onKey(event: KeyboardEvent): void {
    const from = this.focused();
    if (event.key in DAYS) this.focused.set(addDays(from, DAYS[event.key]!));
    else if (event.key === 'PageUp') this.turn(-1);
    else if (event.key === 'PageDown') this.turn(1);
    else if (event.key === 'Home') this.focused.set(addDays(from, -((from.getDay() - firstWeekday() + 7) % 7)));
    else if (event.key === 'End') this.focused.set(addDays(from, 6 - ((from.getDay() - firstWeekday() + 7) % 7)));
    else return;
    event.preventDefault();
    afterNextRender(() => this.#host.querySelector<HTMLElement>('[data-day]')?.focus(), { injector: this.#injector });
  }
}

const addDays = (date: Date, days: number): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);

/** 0 is Sunday, as dates count. */
function firstWeekday(): number {
  const locale = new Intl.Locale(navigator.language) as Intl.Locale & { getWeekInfo?: () => { firstDay: number } };
  return (locale.getWeekInfo?.().firstDay ?? 1) % 7;
}
