import { Component, computed, inject, input } from '@angular/core';
import type { SpendPlanRow, SpendSummary } from '@corvelane/protocol';
import { inputOutputTokens } from '@corvelane/protocol/model/agents/costs';
import { formatDollars, formatPercent, formatTokenCount, formatUsd, percentOf } from '@corvelane/protocol/util/amounts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { modelLabel } from '../../ui/format/model-labels.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { agentSeries, colourOf, type Metric } from './figures.ts';
import { usageColour } from './usage-colour.ts';

/** The same use, row by row: by agent, by model, or of the person's subscriptions. */
@Component({
  selector: 'cvl-spend-table',
  imports: [EmptyState, Icon, Panel],
  template: `
    <div cvlPanel="flush" class="overflow-x-auto">
      @switch (by()) {
        @case ('agents') {
          @if (summary().agents.length === 0) {
            <p cvlEmptyState><cvl-icon name="lucideUsers" size="24" />No agent usage yet.</p>
          } @else {
            <table class="cvl-table">
              <thead>
                <tr>
                  <th>Agent</th>
                  @for (name of ['Cost', 'Share', 'Tokens', 'Runs', 'Avg/run', 'Cache hit']; track name) {
                    <th class="end">{{ name }}</th>
                  }
                </tr>
              </thead>
              <tbody>
                @for (row of summary().agents; track row.agentId) {
                  <tr>
                    <td><i class="cvl-dot" [style.--agent]="colourOf(row)"></i>{{ row.name }}</td>
                    <td class="end">{{ dollars(row.costUsd) }}</td>
                    <td class="end">{{ percent(shares()[$index]!) }}</td>
                    <td class="end">{{ tokens(row.tokens) }}</td>
                    <td class="end">{{ row.runCount }}</td>
                    <td class="end">{{ dollars(row.avgUsd) }}</td>
                    @if (row.cacheHitPct === null) {
                      <td class="end text-muted-foreground">None</td>
                    } @else {
                      <td class="end text-primary">{{ percent(row.cacheHitPct) }}</td>
                    }
                  </tr>
                }
              </tbody>
              <tfoot>
                <tr>
                  <td>Total</td>
                  <td class="end">{{ dollars(summary().totalUsd) }}</td>
                  <td class="end">100%</td>
                  <td class="end">{{ tokens(processed()) }}</td>
                  <td class="end">{{ summary().runCount }}</td>
                  <td class="end">{{ dollars(summary().avgUsd) }}</td>
                  <td class="end">{{ hits() ? percent(hits()!) : '' }}</td>
                </tr>
              </tfoot>
            </table>
          }
        }
        @case ('models') {
          @if (summary().models.length === 0) {
            <p cvlEmptyState><cvl-icon name="lucideBox" size="24" />No model usage yet.</p>
          } @else {
            <table class="cvl-table">
              <thead>
                <tr>
                  <th>Model</th>
                  <th class="end">Cost</th>
                  <th class="end">Share</th>
                  <th class="end">Tokens</th>
                </tr>
              </thead>
              <tbody>
                @for (row of summary().models; track row.modelRef) {
                  <tr>
                    <td><i class="cvl-dot" [style.--agent]="colourBy(row.modelRef)"></i>{{ row.label }}</td>
                    <td class="end">{{ dollars(row.costUsd) }}</td>
                    <td class="end">{{ percent(row.pct) }}</td>
                    <td class="end">{{ tokens(row.tokens) }}</td>
                  </tr>
                }
              </tbody>
              <tfoot>
                <tr>
                  <td>Total</td>
                  <td class="end">{{ dollars(summary().totalUsd) }}</td>
                  <td class="end">100%</td>
                  <td class="end">{{ tokens(processed()) }}</td>
                </tr>
              </tfoot>
            </table>
          }
        }
        @case ('plans') {
          <table class="cvl-table">
            <thead>
              <tr>
                <th>Agent · model</th>
                <th class="end">Tokens</th>
                <th class="end">Share</th>
                <th class="end">At API prices</th>
              </tr>
            </thead>
            <tbody>
              @for (row of summary().plans; track row.modelRef) {
                <tr>
                  <td><i class="cvl-dot" [style.--agent]="colourBy(row.modelRef)"></i>{{ planLabel(row) }}</td>
                  <td class="end">{{ tokens(row.tokens) }}</td>
                  <td class="end">{{ percent(row.pct) }}</td>
                  <td class="end">{{ row.apiPriceUsd === null ? 'None' : '≈ ' + price(row.apiPriceUsd) }}</td>
                </tr>
              }
            </tbody>
          </table>
        }
      }
    </div>
  `,
})
export class SpendTableComponent {
  readonly summary = input.required<SpendSummary>();
  readonly metric = input.required<Metric>();
  readonly by = input.required<'agents' | 'models' | 'plans'>();

  readonly #catalogs = inject(EngineService).modelCatalog;
  protected readonly processed = computed(() => inputOutputTokens(this.summary().usage));
  protected readonly hits = computed(() => percentOf(this.summary().usage.input, this.summary().usage.cacheRead));
  protected readonly shares = computed(() => agentSeries(this.summary(), this.metric()).map(({ share }) => share));

  protected readonly dollars = formatDollars;
  protected readonly tokens = formatTokenCount;
  protected readonly percent = formatPercent;
  protected readonly price = formatUsd;
  protected readonly colourOf = colourOf;
  protected readonly colourBy = usageColour;

  protected planLabel({ modelRef }: SpendPlanRow): string {
    return modelLabel(modelRef, this.#catalogs());
  }
}
