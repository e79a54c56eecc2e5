import { booleanAttribute, Component, computed, input, output } from '@angular/core';
import { CronPickerComponent } from '../parts/work/cron-picker.ts';
import { Radio } from '../ui/controls/choices.ts';
import { DatePicker } from '../ui/controls/date-picker.ts';
import { Field } from '../ui/controls/field.ts';
import { TextInput } from '../ui/controls/input.ts';
import { type FormSchedule, isoToLocal, localToIso, type ScheduleMode } from './task-schedule.ts';

const MODES: readonly { mode: ScheduleMode; label: string }[] = [
  { mode: 'none', label: 'Unscheduled' },
  { mode: 'now', label: 'Run on save' },
  { mode: 'at', label: 'Scheduled' },
  { mode: 'cron', label: 'Recurring' },
];

/** When a task runs: by hand, once, or again and again. */
@Component({
  selector: 'cvl-task-schedule-editor',
  imports: [CronPickerComponent, DatePicker, Field, Radio, TextInput],
  host: { class: 'grid gap-3' },
  template: `
    <div role="radiogroup" class="cvl-modes" aria-label="Task schedule">
      @for (choice of modes(); track choice.mode) {
        <label>
          <input
            cvlRadio
            type="radio"
            name="task-schedule"
            [checked]="choice.mode === schedule().mode"
            (change)="changed.emit({ mode: choice.mode })"
          />{{ choice.label }}
        </label>
      }
    </div>
    @switch (schedule().mode) {
      @case ('at') {
        <div class="cvl-pair">
          <cvl-field label="Date">
            <cvl-date-picker id="task-scheduled-date" [value]="date()" (valueChange)="setDate($event)" />
          </cvl-field>
          <cvl-field label="Time">
            <input
              cvlInput
              id="task-scheduled-time"
              type="time"
              [value]="time()"
              (input)="setTime($any($event.target).value)"
            />
          </cvl-field>
        </div>
      }
      @case ('cron') {
        <cvl-cron-picker [value]="schedule().cron" (valueChange)="changed.emit({ cron: $event })" />
      }
      @case ('now') {
        <p class="cvl-hint">Saving starts one run immediately.</p>
      }
      @default {
        <p class="cvl-hint">This task waits in To-Do until it is run.</p>
      }
    }
  `,
})
export class TaskScheduleEditorComponent {
  readonly schedule = input.required<FormSchedule>();
  /** Only a new task can run as it is saved. */
  readonly isNew = input(false, { transform: booleanAttribute });
  readonly changed = output<Partial<FormSchedule>>();

  protected readonly modes = computed(() => MODES.filter(({ mode }) => mode !== 'now' || this.isNew()));
  protected readonly date = computed(() => {
    const iso = localToIso(this.schedule().atLocal);
    return iso ? new Date(iso) : null;
  });
  protected readonly time = computed(() => /T(\d{2}:\d{2})/.exec(this.schedule().atLocal)?.[1] ?? '09:00');

  protected setDate(day: Date | null): void {
    this.#setAt(day, this.time());
  }

  protected setTime(time: string): void {
    this.#setAt(this.date() ?? new Date(), time);
  }

  #setAt(day: Date | null, time: string): void {
    const [hour = 0, minute = 0] = time.split(':').map(Number);
    const at = day && new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour, minute);
    this.changed.emit({ atLocal: at ? isoToLocal(at.toISOString()) : '' });
  }
}
