import { Component, computed, inject, input } from '@angular/core';
import { DomSanitizer } from '@angular/platform-browser';
import { ownEntry } from '@corvelane/protocol';
import { GATEWAY_PROVIDER_ID } from '@corvelane/protocol/model/agents/models';
import { MODEL_MARKS } from '../../../generated/model-marks.ts';
import { Icon } from '../../../ui/icons/icon.ts';

/** The mark of who makes a model, by the vendor's id or the provider's. */
@Component({
  selector: 'cvl-model-mark',
  imports: [Icon],
  host: { class: 'contents' },
  template: `
    @if (maker() === own) {
      <img src="icon.svg" alt="" width="14" height="14" />
    } @else if (mark(); as mark) {
      <span class="cvl-icon" data-size="14" aria-hidden="true" [innerHTML]="mark"></span>
    } @else {
      <cvl-icon name="lucideServer" size="14" />
    }
  `,
})
export class ModelMark {
  readonly maker = input.required<string>();
  protected readonly own = GATEWAY_PROVIDER_ID;
  readonly #sanitizer = inject(DomSanitizer);
  protected readonly mark = computed(() => {
    const svg = ownEntry(MODEL_MARKS, this.maker());
    return svg && this.#sanitizer.bypassSecurityTrustHtml(svg); // drawn when the application was built
  });
}
