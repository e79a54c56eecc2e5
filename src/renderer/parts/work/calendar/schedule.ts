import {
  afterRenderEffect,
  Component,
  computed,
  ElementRef,
  inject,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { inBackground } from '../../../app/engine/connection/reads.ts';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { liveRead } from '../../../app/engine/live-read.ts';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { ClockService } from '../../../ui/behaviour/clock.ts';
import { Button } from '../../../ui/controls/button.ts';
import { IconButton } from '../../../ui/controls/icon-button.ts';
import { TOGGLE } from '../../../ui/controls/toggle.ts';
import { Tooltip } from '../../../ui/overlays/tooltip.ts';
import { type CalendarEntry, calendarEntries, entriesByDay, halfHours } from './calendar-entries.ts';
import {
  CALENDAR_MODES,
  type CalendarMode,
  daysOf,
  movePeriod,
  periodOf,
  periodTitle,
  startOfDay,
  weeksAround,
} from './calendar-period.ts';

/** As high as the styles make it. */
const HOUR_PX = 44;
const HOURS_ABOVE_NOW = 3;
const MOST_IN_CELL = 3;

/** When agents will work by themselves, and when they did. What else belongs in its first line is put inside. */
@Component({
  selector: 'cvl-schedule',
  imports: [...TOGGLE, Button, IconButton, Tooltip],
  template: `
    <div class="cvl-calendar-bar">
      <div class="flex items-center gap-0.5">
        <button
          cvlIconButton="lucideChevronLeft"
          iconSize="14"
          [cvlTooltip]="'Previous ' + mode()"
          (click)="move(-1)"
        ></button>
        <button cvlButton variant="ghost" (click)="anchor.set(now())">Today</button>
        <button
          cvlIconButton="lucideChevronRight"
          iconSize="14"
          [cvlTooltip]="'Next ' + mode()"
          (click)="move(1)"
        ></button>
      </div>
      <h2 aria-live="polite">{{ title() }}</h2>
      <div
        cvlToggleGroup
        aria-label="Calendar mode"
        [nullable]="false"
        [value]="mode()"
        (valueChange)="mode.set($any($event))"
      >
        @for (one of modes; track one) {
          <button cvlToggleItem class="capitalize" [value]="one">{{ one }}</button>
        }
      </div>
      <ng-content />
    </div>
    @if (legend()) {
      <div class="cvl-calendar-legend">
        <span data-kind="routine"><i></i>Routines</span>
        <span data-kind="task"><i></i>Tasks</span>
        <span data-kind="run"><i></i>Past runs</span>
        <button cvlIconButton="lucideX" small iconSize="12" cvlTooltip="Dismiss" (click)="legend.set(false)"></button>
      </div>
    }
    @if (mode() === 'month') {
      <div class="cvl-month-heads">
        @for (name of weekdays; track name) {
          <span>{{ name }}</span>
        }
      </div>
      <div class="cvl-month">
        @for (day of cells(); track day) {
          @let all = byDay().get(day) ?? [];
          <button
            [attr.data-outside]="day < period().start || day >= period().end ? '' : null"
            [attr.aria-current]="day === today() ? 'date' : null"
            (click)="openDay(day)"
          >
            <b>{{ dayNumber(day) }}</b>
            @for (entry of all.slice(0, mostInCell); track $index) {
              <span class="cvl-calendar-entry" [attr.data-kind]="entry.kind" [cvlTooltip]="titleOf(entry)">{{
                entry.label
              }}</span>
            }
            @if (all.length > mostInCell) {
              <span class="cvl-meta">+{{ all.length - mostInCell }} more</span>
            }
          </button>
        }
      </div>
    } @else {
      <div class="cvl-time-grid" [style.--days]="days().length">
        <div class="cvl-day-heads">
          <span></span>
          @for (day of days(); track day) {
            <span [attr.aria-current]="day === today() ? 'date' : null">
              {{ dayName(day) }}<b>{{ dayNumber(day) }}</b>
            </span>
          }
        </div>
        <div #hours class="cvl-hours" tabindex="0" role="group" aria-label="Hours">
          <div class="cvl-hour-lines" aria-hidden="true">
            @for (label of hourLabels; track label) {
              <i>{{ label }}</i>
            }
          </div>
          @for (day of days(); track day; let index = $index) {
            <div class="cvl-day" [style.grid-column]="index + 2">
              @for (group of halfHours(byDay().get(day), mode() === 'day' ? 4 : 1); track group.slot) {
                <div [style.--slot]="group.slot">
                  @for (entry of group.shown; track $index) {
                    <button
                      class="cvl-calendar-entry"
                      [attr.data-kind]="entry.kind"
                      [cvlTooltip]="titleOf(entry)"
                      (click)="open(entry)"
                    >
                      {{ entry.label }}
                    </button>
                  }
                  @if (group.extra && mode() === 'week') {
                    <button
                      class="cvl-calendar-more"
                      [attr.aria-label]="group.extra + ' more, open the day'"
                      (click)="openDay(day)"
                    >
                      +{{ group.extra }}
                    </button>
                  } @else if (group.extra) {
                    <span class="cvl-calendar-more" role="img" [attr.aria-label]="group.extra + ' more'"
                      >+{{ group.extra }}</span
                    >
                  }
                </div>
              }
            </div>
          }
          @if (days().includes(today())) {
            <div class="cvl-now" [style.top.px]="nowTop()"></div>
          }
        </div>
      </div>
    }
  `,
})
export class ScheduleComponent {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  protected readonly now = inject(ClockService).minute;

  protected readonly modes = CALENDAR_MODES;
  protected readonly weekdays = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];
  protected readonly hourLabels = Array.from(
    { length: 24 },
    (_, hour) => `${hour % 12 || 12} ${hour < 12 ? 'AM' : 'PM'}`,
  );
  protected readonly mostInCell = MOST_IN_CELL;
  protected readonly halfHours = halfHours;

  protected readonly mode = signal<CalendarMode>('week');
  /** A time within the shown period. */
  protected readonly anchor = signal(this.now());
  protected readonly legend = signal(true);

  readonly #runs = liveRead(() => {
    this.#engine.runsVersion();
    return this.#engine.allRuns();
  });
  readonly #threads = liveRead(() => {
    this.#engine.runsVersion();
    return this.#engine.threadsOf();
  });

  protected readonly period = computed(() => periodOf(this.mode(), this.anchor()));
  protected readonly title = computed(() => periodTitle(this.mode(), this.period()));
  protected readonly days = computed(() => daysOf(this.period()));
  protected readonly cells = computed(() => weeksAround(this.period()));
  protected readonly today = computed(() => startOfDay(this.now()));
  protected readonly nowTop = computed(() => {
    const now = new Date(this.now());
    return (now.getHours() + now.getMinutes() / 60) * HOUR_PX;
  });
  protected readonly byDay = computed(() => {
    const { routines, tasks, agentName } = this.#engine;
    const threadTitles = new Map(this.#threads()?.map(({ id, title }) => [id, title]));
    const work = { routines: routines(), tasks: tasks(), runs: this.#runs() ?? [], threadTitles, agentName };
    return entriesByDay(calendarEntries(work, this.period(), this.now()));
  });
  protected readonly hours = viewChild<ElementRef<HTMLElement>>('hours');

  constructor() {
    inBackground('Reading the tasks', this.#engine.refreshTasks());
    afterRenderEffect(() => {
      this.period();
      const hours = this.hours()?.nativeElement;
      if (hours) hours.scrollTop = untracked(this.nowTop) - HOURS_ABOVE_NOW * HOUR_PX;
    });
  }

  protected move(by: number): void {
    this.anchor.update((time) => movePeriod(this.mode(), time, by));
  }

  protected openDay(day: number): void {
    this.anchor.set(day);
    this.mode.set('day');
  }

  protected open({ kind, id }: CalendarEntry): void {
    if (kind === 'run') void this.#ui.openRun(id);
    else void (kind === 'task' ? this.#ui.openTask(id) : this.#ui.openAgent(id));
  }

  protected dayName(day: number): string {
    return new Date(day).toLocaleDateString(undefined, { weekday: 'short' });
  }

  protected dayNumber(day: number): number {
    return new Date(day).getDate();
  }

  protected titleOf({ label, kind, agent, time }: CalendarEntry): string {
    const clock = new Date(time).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
    return [label, kind, agent, clock].join(' · ');
  }
}
