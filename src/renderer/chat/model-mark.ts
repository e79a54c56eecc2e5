import { Component, input } from '@angular/core';
import { GATEWAY_PROVIDER_ID } from '@corvelane/protocol';
import { Icon } from '../ui/icon.ts';

/** The mark of who makes a model, by the vendor's id or the provider's. */
@Component({
  selector: 'cvl-model-mark',
  imports: [Icon],
  host: { class: 'contents' },
  template: `
    @if (maker() === own) {
      <img src="icon.svg" alt="" width="14" height="14" />
    } @else {
      <cvl-icon name="lucideServer" size="14" />
    }
  `,
})
export class ModelMark {
  readonly maker = input.required<string>();
  protected readonly own = GATEWAY_PROVIDER_ID;
}
