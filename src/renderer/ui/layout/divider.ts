import { Component, input, output } from '@angular/core';

const STEP = 16;

/** Between two parts side by side: dragging it, or its arrow keys, give the width wanted for one of them. */
@Component({
  selector: 'cvl-divider',
  host: {
    class: 'cvl-divider',
    role: 'separator',
    tabindex: '0',
    'aria-orientation': 'vertical',
    '[attr.aria-label]': 'label()',
    '[attr.aria-valuenow]': 'value()',
    '[attr.aria-valuemin]': 'min()',
    '[attr.aria-valuemax]': 'max()',
    '(pointerdown)': 'start($event)',
    '(pointermove)': 'drag($event)',
    '(lostpointercapture)': 'from = null',
    '(keydown)': 'onKey($event)',
  },
  template: '',
})
export class Divider {
  readonly label = input.required<string>();
  /** The width in pixels of the part that it sizes. */
  readonly value = input.required<number>();
  readonly min = input(0);
  readonly max = input<number>();
  /** Which part it sizes: the one before it or the one after. */
  readonly sizes = input<'before' | 'after'>('before');
  readonly valueChange = output<number>();
  protected from: { x: number; value: number } | null = null;

  protected start(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    (event.currentTarget as HTMLElement).setPointerCapture(event.pointerId);
    this.from = { x: event.clientX, value: this.value() };
  }

  protected drag(event: PointerEvent): void {
    if (this.from) this.#set(this.from.value + this.#sign() * (event.clientX - this.from.x));
  }

  protected onKey(event: KeyboardEvent): void {
    const step = { ArrowLeft: -STEP, ArrowRight: STEP }[event.key];
    if (!step) return;
    event.preventDefault();
    this.#set(this.value() + this.#sign() * step);
  }

  #sign(): number {
    return this.sizes() === 'before' ? 1 : -1;
  }

  #set(value: number): void {
    this.valueChange.emit(Math.min(Math.max(value, this.min()), this.max() ?? Infinity));
  }
}
