import { Component, computed, inject, input } from '@angular/core';
import type { SpendSummary } from '@corvelane/protocol';
import { inputOutputTokens } from '@corvelane/protocol/model/agents/costs';
import { formatDollars, formatPercent, formatTokenCount, formatUsd, percentOf } from '@corvelane/protocol/util/amounts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { modelLabel } from '../../ui/format/model-labels.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { agentSeries, colourOf, type Metric } from './figures.ts';
import { usageColour } from './usage-colour.ts';

interface SpendRow {
  readonly name: string;
  readonly colour: string;
  /** One for each column after the name. */
  readonly amounts: readonly string[];
}

const NONE = 'None';
const COLUMNS = {
  agents: ['Agent', 'Cost', 'Share', 'Tokens', 'Runs', 'Avg/run', 'Cache hit'],
  models: ['Model', 'Cost', 'Share', 'Tokens'],
  plans: ['Agent · model', 'Tokens', 'Share', 'At API prices'],
};
const EMPTY = {
  agents: { icon: 'lucideUsers', text: 'No agent usage yet.' },
  models: { icon: 'lucideBox', text: 'No model usage yet.' },
  plans: { icon: 'lucideBox', text: 'No plan usage yet.' },
};

/** The same use, row by row: by agent, by model, or of the person's subscriptions. */
@Component({
  selector: 'cvl-spend-table',
  imports: [EmptyState, Icon, Panel],
  template: `
    <div cvlPanel="flush" class="overflow-x-auto">
      @if (rows().length) {
        <table class="cvl-table">
          <thead>
            <tr>
              @for (name of columns[by()]; track name) {
                <th [class.end]="!$first">{{ name }}</th>
              }
            </tr>
          </thead>
          <tbody>
            @for (row of rows(); track $index) {
              <tr>
                <td><i class="cvl-dot" [style.--agent]="row.colour"></i>{{ row.name }}</td>
                @for (amount of row.amounts; track $index) {
                  @let isCacheHit = by() === 'agents' && $last;
                  <td
                    class="end"
                    [class.text-muted-foreground]="amount === none"
                    [class.text-primary]="isCacheHit && amount !== none"
                  >
                    {{ amount }}
                  </td>
                }
              </tr>
            }
          </tbody>
          @if (by() !== 'plans') {
            <tfoot>
              <tr>
                <td>Total</td>
                @for (amount of totals(); track $index) {
                  <td class="end">{{ amount }}</td>
                }
              </tr>
            </tfoot>
          }
        </table>
      } @else {
        <p cvlEmptyState><cvl-icon size="24" [name]="empty[by()].icon" />{{ empty[by()].text }}</p>
      }
    </div>
  `,
})
export class SpendTableComponent {
  readonly summary = input.required<SpendSummary>();
  readonly metric = input.required<Metric>();
  readonly by = input.required<'agents' | 'models' | 'plans'>();

  readonly #catalogs = inject(EngineService).modelCatalog;
  protected readonly columns = COLUMNS;
  protected readonly empty = EMPTY;
  protected readonly none = NONE;

  protected readonly rows = computed(() =>
    ({ agents: this.#agents, models: this.#models, plans: this.#plans })[this.by()](),
  );
  /** Models have no more columns than these begin with. */
  protected readonly totals = computed(() => {
    const { usage, totalUsd, runCount, avgUsd } = this.summary();
    const cacheHits = percentOf(usage.input, usage.cacheRead);
    const tokens = formatTokenCount(inputOutputTokens(usage));
    const ofAgents = [String(runCount), formatDollars(avgUsd), cacheHits ? formatPercent(cacheHits) : ''];
    return [formatDollars(totalUsd), '100%', tokens, ...(this.by() === 'agents' ? ofAgents : [])];
  });

  readonly #agents = (): SpendRow[] => {
    const shares = agentSeries(this.summary(), this.metric()).map(({ share }) => share);
    return this.summary().agents.map((agent, place) => ({
      name: agent.name,
      colour: colourOf(agent),
      amounts: [
        formatDollars(agent.costUsd),
        formatPercent(shares[place]!),
        formatTokenCount(agent.tokens),
        String(agent.runCount),
        formatDollars(agent.avgUsd),
        agent.cacheHitPct === null ? NONE : formatPercent(agent.cacheHitPct),
      ],
    }));
  };

  readonly #models = (): SpendRow[] =>
    this.summary().models.map(({ modelRef, label, costUsd, pct, tokens }) => ({
      name: label,
      colour: usageColour(modelRef),
      amounts: [formatDollars(costUsd), formatPercent(pct), formatTokenCount(tokens)],
    }));

  readonly #plans = (): SpendRow[] =>
    this.summary().plans.map(({ modelRef, tokens, pct, apiPriceUsd }) => ({
      name: modelLabel(modelRef, this.#catalogs()),
      colour: usageColour(modelRef),
      amounts: [
        formatTokenCount(tokens),
        formatPercent(pct),
        apiPriceUsd === null ? NONE : `≈ ${formatUsd(apiPriceUsd)}`,
      ],
    }));
}
