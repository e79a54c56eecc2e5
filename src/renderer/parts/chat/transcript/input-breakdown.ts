import { Component, computed, input } from '@angular/core';
import type { InputBreakdown } from '@corvelane/protocol';
import { formatTokens } from '../../../ui/format/costs.ts';
import { breakdownNote, breakdownRows } from './run-figures.ts';

/** Where the input tokens of a run went. */
@Component({
  selector: 'cvl-input-breakdown',
  host: { class: 'cvl-breakdown' },
  template: `
    <b>{{ heading() }}</b>
    <div class="cvl-breakdown-bar" aria-hidden="true">
      @for (row of rows(); track row.key) {
        <i [style.flex-grow]="row.share" [style.background]="row.color"></i>
      }
    </div>
    @if (breakdown().basis === 'handed') {
      <span class="cvl-hint">What we sent</span>
    }
    <dl class="cvl-figures">
      @for (row of rows(); track row.key) {
        <dt><i [style.background]="row.color"></i>{{ row.label }}</dt>
        <dd>{{ count(row.tokens) }}</dd>
      }
    </dl>
    <span class="cvl-hint">{{ note() }}</span>
  `,
})
export class InputBreakdownComponent {
  readonly breakdown = input.required<InputBreakdown>();
  readonly billedInput = input.required<number>();
  protected readonly count = formatTokens;
  protected readonly rows = computed(() => breakdownRows(this.breakdown()));
  protected readonly heading = computed(() => `Input · ${formatTokens(this.billedInput())} tokens`);
  protected readonly note = computed(() => breakdownNote(this.breakdown()));
}
