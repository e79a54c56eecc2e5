import { Component, input } from '@angular/core';
import type { ThemeCard } from './theme-cards.ts';

/** How a theme looks, in small; several stand side by side. */
@Component({
  selector: 'cvl-theme-sample',
  host: { 'aria-hidden': 'true' },
  template: `
    @for (card of cards(); track card.name) {
      <span
        [style.--paper]="card.swatches[0]"
        [style.--side]="card.swatches[1]"
        [style.--mark]="card.swatches[2]"
        [style.--ink]="card.ink"
      >
        <b [style.font-family]="card.headingFont">Ag</b>
        <i></i>
        @if (cards().length === 1) {
          <i></i>
        }
        <u></u>
      </span>
    }
  `,
})
export class ThemeSample {
  readonly cards = input.required<readonly ThemeCard[]>();
}
