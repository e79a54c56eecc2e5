import { booleanAttribute, Component, computed, input, output, signal } from '@angular/core';
import {
  cronOfPreset,
  DEFAULT_SCHEDULE,
  presetOfCron,
  SCHEDULE_INTERVALS,
  SCHEDULE_PRESET_KINDS,
  type SchedulePreset,
  type SchedulePresetKind,
  WEEKDAY_NAMES,
  WEEKDAY_NUMBERS,
  withPresetKind,
} from '@corvelane/protocol/model/work/schedules';
import { cronToHuman, ordinal } from '@corvelane/protocol/util/schedule-words';
import { TextInput } from '../../ui/controls/input.ts';
import type { Option } from '../../ui/controls/options.ts';
import { Select } from '../../ui/controls/select.ts';
import { TOGGLE } from '../../ui/controls/toggle.ts';
import { Icon } from '../../ui/icons/icon.ts';

type Kind = SchedulePresetKind | 'none';
type Interval = Extract<SchedulePreset, { kind: 'interval' }>;

const KIND_LABELS: Readonly<Record<Kind, string>> = {
  none: 'No schedule',
  interval: 'Interval',
  daily: 'Daily',
  weekdays: 'Weekdays',
  weekly: 'Weekly',
  monthly: 'Monthly',
  custom: 'Custom',
};

const twoDigits = (value: number): string => String(value).padStart(2, '0');
const numbers = (count: number, label: (value: number) => string, step = 1, from = 0): Option<number>[] =>
  Array.from({ length: count }, (_, place) => from + place * step).map((value) => ({ value, label: label(value) }));
const intervalOption = (every: number, unit: Interval['unit']): Option => ({
  value: `${every}:${unit}`,
  label: `${every} ${every === 1 ? unit.slice(0, -1) : unit}`,
});
/** What is set but not offered is offered too, so that it shows. */
const including = <T>(options: readonly Option<T>[], own: Option<T>): readonly Option<T>[] =>
  options.some(({ value }) => value === own.value) ? options : [own, ...options];

const INTERVALS = (['minutes', 'hours'] as const).flatMap((unit) =>
  SCHEDULE_INTERVALS[unit].map((every) => intervalOption(every, unit)),
);
const MINUTES = numbers(12, twoDigits, 5);

/** A repeating schedule, chosen as people speak of it. What it means stands below in words. */
@Component({
  selector: 'cvl-cron-picker',
  imports: [Icon, Select, TextInput, TOGGLE],
  host: { class: 'cvl-cron' },
  template: `
    <span class="font-medium">Frequency</span>
    <div
      cvlToggleGroup
      type="single"
      [nullable]="false"
      aria-label="Frequency"
      [value]="kind()"
      (valueChange)="setKind($any($event))"
    >
      @for (option of kinds(); track option.value) {
        <button cvlToggleItem type="button" [value]="option.value">{{ option.label }}</button>
      }
    </div>
    <button
      cvlSelect
      class="cvl-narrow"
      aria-label="Frequency"
      [options]="kinds()"
      [value]="kind()"
      (valueChange)="setKind($event!)"
    ></button>
    @if (kind() !== 'none') {
      @let preset = shape();
      <div class="cvl-cron-line">
        @if (preset.kind === 'interval') {
          <span>
            Every
            <button
              cvlSelect
              class="w-32"
              aria-label="Interval"
              [options]="intervals()"
              [value]="preset.every + ':' + preset.unit"
              (valueChange)="setInterval($event!)"
            ></button>
          </span>
        } @else if (preset.kind === 'custom') {
          <input
            cvlInput
            class="w-48 font-mono"
            aria-label="Cron expression"
            placeholder="0 9 * * 1-5"
            [value]="preset.cron"
            (input)="setCustom($any($event.target).value)"
          />
          <span class="cvl-meta">minute hour day month weekday</span>
        } @else {
          @if (preset.kind === 'weekly') {
            <span>
              On
              <button
                cvlSelect
                class="w-32"
                aria-label="Weekday"
                [options]="weekdays"
                [value]="preset.weekday"
                (valueChange)="set({ weekday: $event! })"
              ></button>
            </span>
          } @else if (preset.kind === 'monthly') {
            <span>
              On the
              <button
                cvlSelect
                class="w-20"
                aria-label="Day of the month"
                [options]="days"
                [value]="preset.day"
                (valueChange)="set({ day: $event! })"
              ></button>
            </span>
          }
          <span>
            At
            <button
              cvlSelect
              class="w-15"
              aria-label="Hour"
              [options]="hours"
              [value]="preset.hour"
              (valueChange)="set({ hour: $event! })"
            ></button>
            <i aria-hidden="true">:</i>
            <button
              cvlSelect
              class="w-15"
              aria-label="Minute"
              [options]="minutes()"
              [value]="preset.minute"
              (valueChange)="set({ minute: $event! })"
            ></button>
          </span>
        }
      </div>
      <p class="cvl-meta flex items-center gap-1.5" role="status">
        <cvl-icon name="lucideClock" size="12" />{{ echo() }}
      </p>
    }
  `,
})
export class CronPickerComponent {
  /** A cron expression; empty for no schedule, where that is a choice. */
  readonly value = input.required<string>();
  readonly allowNone = input(false, { transform: booleanAttribute });
  readonly valueChange = output<string>();

  /** Keeps a custom expression a text, even while it reads like one of the familiar kinds. */
  readonly #chosenKind = signal<SchedulePresetKind | null>(null);

  protected readonly shape = computed((): SchedulePreset => {
    const cron = this.value().trim();
    const preset = presetOfCron(!cron && this.allowNone() ? DEFAULT_SCHEDULE : this.value());
    return withPresetKind(preset, this.#chosenKind() ?? preset.kind);
  });
  protected readonly kind = computed((): Kind =>
    this.allowNone() && !this.value().trim() ? 'none' : this.shape().kind,
  );
  protected readonly echo = computed(() => cronToHuman(cronOfPreset(this.shape())));

  protected readonly kinds = computed((): Option<Kind>[] =>
    [...(this.allowNone() ? (['none'] as const) : []), ...SCHEDULE_PRESET_KINDS].map((value) => ({
      value,
      label: KIND_LABELS[value],
    })),
  );
  protected readonly intervals = computed(() => {
    const shape = this.shape();
    return shape.kind === 'interval' ? including(INTERVALS, intervalOption(shape.every, shape.unit)) : INTERVALS;
  });
  protected readonly minutes = computed(() => {
    const shape = this.shape();
    return 'minute' in shape ? including(MINUTES, { value: shape.minute, label: twoDigits(shape.minute) }) : MINUTES;
  });
  protected readonly hours = numbers(24, twoDigits);
  protected readonly days = numbers(31, ordinal, 1, 1);
  protected readonly weekdays = WEEKDAY_NUMBERS.map((value, place) => ({ value, label: WEEKDAY_NAMES[place]! }));

  protected setKind(kind: Kind): void {
    if (kind === 'none') {
      this.#chosenKind.set(null);
      this.valueChange.emit('');
      return;
    }
    const preset = withPresetKind(this.shape(), kind);
    this.#chosenKind.set(kind);
    this.valueChange.emit(cronOfPreset(preset));
  }

  protected setInterval(reference: string): void {
    const [every, unit] = reference.split(':');
    this.valueChange.emit(cronOfPreset({ kind: 'interval', every: Number(every), unit: unit as Interval['unit'] }));
  }

  protected set(fields: { hour?: number; minute?: number; weekday?: number; day?: number }): void {
    this.valueChange.emit(cronOfPreset({ ...this.shape(), ...fields } as SchedulePreset));
  }

  /** An emptied field leaves the last schedule as it was. */
  protected setCustom(cron: string): void {
    if (cron.trim()) this.valueChange.emit(cron);
  }
}
