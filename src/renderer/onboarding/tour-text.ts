import { Component, input } from '@angular/core';

/** What a screen of the tour says, beside its picture. */
@Component({
  selector: 'cvl-tour-text',
  template: `
    <small class="cvl-tag">{{ tag() }}</small>
    <h1>{{ heading() }}</h1>
    <p class="cvl-lead"><ng-content /></p>
  `,
})
export class TourText {
  readonly tag = input.required<string>();
  readonly heading = input.required<string>();
}
