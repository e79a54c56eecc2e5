import { Component, computed, DestroyRef, ElementRef, inject, input, signal } from '@angular/core';
import { formatPercent } from '@corvelane/protocol/util/amounts';
import { apart, curve, labelStep, topOfAxis } from './chart-lines.ts';

export interface Series {
  name: string;
  colour: string;
  total: number;
  /** Of all series together, in percent. */
  share: number;
  /** One for each day. */
  values: readonly number[];
}

const [LEFT, TOP, BOTTOM, HEIGHT] = [42, 10, 168, 190];
const NAME_GAP = 15;
/** What fits beside the plot. */
const NAMES = Math.floor((BOTTOM - TOP) / NAME_GAP) + 1;
const LETTER = 6.5;
const LONGEST_NAME = 14;

/**
 * How much each had on each day. Nobody needs the colours to read it: a line ends in its name, and pointing at a day, or
 * going there by the arrow keys, lists all that it holds.
 */
@Component({
  selector: 'cvl-day-chart',
  host: { class: 'block' },
  template: `
    <div
      class="cvl-day-chart"
      role="slider"
      tabindex="0"
      aria-valuemin="1"
      [attr.aria-label]="label()"
      [attr.aria-valuemax]="days().length"
      [attr.aria-valuenow]="(day() ?? days().length - 1) + 1"
      [attr.aria-valuetext]="spoken()"
      (pointermove)="point($event)"
      (pointerleave)="day.set(null)"
      (blur)="day.set(null)"
      (keydown)="onKey($event)"
    >
      <svg [attr.viewBox]="'0 0 ' + width() + ' ${HEIGHT}'" aria-hidden="true">
        @for (line of grid(); track line.y) {
          <path class="grid" [attr.d]="'M${LEFT} ' + line.y + 'H' + right()" />
          <text x="${LEFT - 8}" [attr.y]="line.y + 4" text-anchor="end">{{ line.text }}</text>
        }
        @for (mark of marks(); track mark.x) {
          <text [attr.x]="mark.x" y="${HEIGHT - 4}" text-anchor="middle">{{ mark.text }}</text>
        }
        @if (pointed(); as pointed) {
          <path class="grid at" [attr.d]="'M' + pointed.x + ' ${TOP}V${BOTTOM}'" />
        }
        @for (line of lines(); track $index) {
          <g [style.--agent]="line.colour">
            <path class="series" [attr.d]="line.path" />
            @if (pointed(); as pointed) {
              <circle r="4" [attr.cx]="pointed.x" [attr.cy]="line.heights[pointed.day]" />
            }
          </g>
        }
        @for (name of names(); track $index) {
          <text class="name" [style.--agent]="name.colour" [attr.x]="right() + 8" [attr.y]="name.y">
            {{ name.text }}
          </text>
        }
      </svg>
      @if (pointed(); as pointed) {
        <div class="cvl-day-values" [attr.data-side]="pointed.side" [style.left.px]="pointed.x" aria-hidden="true">
          <b>{{ days()[pointed.day] }}</b>
          @for (one of series(); track $index) {
            <span
              ><i class="cvl-dot" [style.--agent]="one.colour"></i>{{ one.name }}:
              {{ format()(one.values[pointed.day]!) }}</span
            >
          }
        </div>
      }
    </div>
    <ul class="flex flex-wrap gap-x-5 gap-y-1">
      @for (one of series(); track $index) {
        <li class="flex items-center gap-1.5 tabular-nums">
          <i class="cvl-dot" [style.--agent]="one.colour"></i><b class="font-medium">{{ one.name }}</b>
          {{ format()(one.total) }}<span class="cvl-meta">{{ percent(one.share) }}</span>
        </li>
      }
    </ul>
  `,
})
export class DayChart {
  readonly label = input.required<string>();
  readonly days = input.required<readonly string[]>();
  readonly series = input.required<readonly Series[]>();
  readonly format = input.required<(value: number) => string>();

  protected readonly percent = formatPercent;
  protected readonly width = signal(606);
  /** The one that is pointed at. */
  protected readonly day = signal<number | null>(null);

  readonly #shownNames = computed(() =>
    this.series()
      .slice(0, NAMES)
      .map(({ name }) => (name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME - 1)}…` : name)),
  );
  protected readonly right = computed(
    () => this.width() - 12 - LETTER * Math.max(0, ...this.#shownNames().map((name) => name.length)),
  );
  readonly #top = computed(() => topOfAxis(Math.max(0, ...this.series().flatMap(({ values }) => values))));

  protected readonly grid = computed(() =>
    [0, 0.5, 1].map((part) => ({ y: BOTTOM - part * (BOTTOM - TOP), text: this.format()(part * this.#top()) })),
  );
  protected readonly marks = computed(() => {
    const days = this.days();
    const step = labelStep(days.length, this.right() - LEFT, 48);
    return days.flatMap((text, day) => (day % step === 0 ? [{ x: this.#x(day), text }] : []));
  });
  protected readonly lines = computed(() =>
    this.series().map(({ colour, values }) => {
      const heights = values.map((value) => BOTTOM - (value / this.#top()) * (BOTTOM - TOP));
      return { colour, heights, path: curve(heights.map((y, day) => [this.#x(day), y])) };
    }),
  );
  protected readonly names = computed(() => {
    const names = this.#shownNames();
    const ends = this.lines().map(({ heights }) => (heights.at(-1) ?? BOTTOM) + 4);
    const heights = apart(ends.slice(0, names.length), NAME_GAP, BOTTOM + 4);
    return names.map((text, at) => ({ text, colour: this.series()[at]!.colour, y: heights[at]! }));
  });
  protected readonly pointed = computed(() => {
    const day = this.day();
    if (day === null || day >= this.days().length) return null;
    const x = this.#x(day);
    return { day, x, side: x > (LEFT + this.right()) / 2 ? 'before' : 'after' };
  });
  protected readonly spoken = computed(() => {
    const day = this.day() ?? this.days().length - 1;
    const values = this.series().map(({ name, values: all }) => `${name}: ${this.format()(all[day] ?? 0)}`);
    return `${this.days()[day]}. ${values.join(', ')}`;
  });

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // Drawn in real pixels, so that its text is as large as any other.
    const sizes = new ResizeObserver(() => this.width.set(Math.max(240, host.clientWidth)));
    sizes.observe(host);
    inject(DestroyRef).onDestroy(() => sizes.disconnect());
  }

  #x(day: number): number {
    return LEFT + (day / Math.max(1, this.days().length - 1)) * (this.right() - LEFT);
  }

  protected point({ clientX, currentTarget }: PointerEvent): void {
    const { left } = (currentTarget as HTMLElement).getBoundingClientRect();
    const part = (clientX - left - LEFT) / (this.right() - LEFT);
    this.#go(Math.round(part * (this.days().length - 1)));
  }

  protected onKey(event: KeyboardEvent): void {
    const last = this.days().length - 1;
    const day = this.day() ?? last;
    const places: Readonly<Record<string, number>> = {
      ArrowLeft: day - 1,
      ArrowDown: day - 1,
      ArrowRight: day + 1,
      ArrowUp: day + 1,
      PageDown: day - 7,
      PageUp: day + 7,
      Home: 0,
      End: last,
    };
    const place = places[event.key];
    if (place === undefined) return;
    event.preventDefault();
    this.#go(place);
  }

  #go(day: number): void {
    this.day.set(Math.min(this.days().length - 1, Math.max(0, day)));
  }
}
