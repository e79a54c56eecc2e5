import { Component, computed, input, signal } from '@angular/core';

const HEIGHT = 100;

/** How one figure went, from nothing upwards; the pointer reads single values. */
@Component({
  selector: 'cvl-line-chart',
  host: {
    role: 'img',
    '[attr.aria-label]': 'label()',
    '(pointermove)': 'point($event)',
    '(pointerleave)': 'pointed.set(null)',
  },
  template: `
    <svg [attr.viewBox]="'0 0 ' + last() + ' ${HEIGHT}'" preserveAspectRatio="none" aria-hidden="true">
      <polygon class="area" [attr.points]="'0,${HEIGHT} ' + line() + ' ' + last() + ',${HEIGHT}'" />
      <polyline [attr.points]="line()" />
    </svg>
    @if (read(); as read) {
      <output class="cvl-badge" [style.left.%]="read.at">{{ read.text }}</output>
    }
  `,
})
export class LineChart {
  readonly label = input.required<string>();
  readonly values = input.required<readonly number[]>();
  readonly format = input.required<(value: number) => string>();

  protected readonly last = computed(() => Math.max(1, this.values().length - 1));
  protected readonly line = computed(() => {
    const values = this.values().length === 1 ? [this.values()[0]!, this.values()[0]!] : this.values();
    const top = Math.max(...values, Number.MIN_VALUE) * 1.1;
    return values.map((value, index) => `${index},${(HEIGHT * (1 - value / top)).toFixed(1)}`).join(' ');
  });
  protected readonly pointed = signal<number | null>(null);
  protected readonly read = computed(() => {
    const index = Math.round((this.pointed() ?? 0) * this.last());
    const value = this.values()[index];
    if (this.pointed() === null || value === undefined) return null;
    return { at: (index / this.last()) * 100, text: this.format()(value) };
  });

  protected point({ clientX, currentTarget }: PointerEvent): void {
    const { left, width } = (currentTarget as HTMLElement).getBoundingClientRect();
    this.pointed.set(Math.min(1, Math.max(0, (clientX - left) / width)));
  }
}
