import { Component, input } from '@angular/core';

/** How far something has come, in percent; without a value it only says that something goes on. */
@Component({
  selector: 'cvl-progress',
  host: {
    class: 'cvl-progress',
    role: 'progressbar',
    'aria-label': 'Progress',
    'aria-valuemin': '0',
    'aria-valuemax': '100',
    '[attr.aria-valuenow]': 'value()',
  },
  template: '<i [style.width.%]="value()"></i>',
})
export class Progress {
  readonly value = input<number | null>(null);
}

@Component({
  selector: 'cvl-progress-ring',
  host: {
    class: 'cvl-progress-ring',
    role: 'progressbar',
    'aria-label': 'Progress',
    'aria-valuemin': '0',
    'aria-valuemax': '100',
    '[attr.aria-valuenow]': 'value()',
  },
  // This radius makes the ring 100 units long.
  template: `
    <svg viewBox="0 0 36 36" aria-hidden="true">
      <circle cx="18" cy="18" r="15.9155" />
      <circle class="value" cx="18" cy="18" r="15.9155" [attr.stroke-dasharray]="value() + ' 100'" />
    </svg>
  `,
})
export class ProgressRing {
  readonly value = input.required<number>();
}
