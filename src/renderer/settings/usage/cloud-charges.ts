import { Component, input } from '@angular/core';
import type { SpendAgentRow } from '@corvelane/protocol';
import { inputOutputTokens } from '@corvelane/protocol/model/agents/costs';
import type { WorkspaceUsage } from '@corvelane/protocol/model/cloud/ai-usage';
import { formatTokenCount, formatUsdOrZero } from '@corvelane/protocol/util/amounts';
import { Panel } from '../../ui/layout/panel.ts';

/** What the account paid for runs in the cloud, by the cloud's own account. */
@Component({
  selector: 'cvl-cloud-charges',
  imports: [Panel],
  template: `
    <p class="mb-3">
      Charged to plans for this workspace in this period: {{ money(usage().total.costUsd) }} over
      {{ usage().total.runs }} runs.
      @if (usage().total.ownKeyCostUsd > 0) {
        Runs on your own keys: {{ money(usage().total.ownKeyCostUsd) }} at the providers' list prices.
      }
    </p>
    @if (usage().agents.length === 0) {
      <p class="text-muted-foreground">Nothing charged yet.</p>
    } @else {
      <div cvlPanel="flush" class="overflow-x-auto">
        <table class="cvl-table">
          <thead>
            <tr>
              <th>Agent</th>
              <th class="end">Charged</th>
              <th class="end">Tokens</th>
              <th class="end">Runs</th>
            </tr>
          </thead>
          <tbody>
            @for (entry of usage().agents; track entry.agentId) {
              <tr>
                <td>{{ nameOf(entry.agentId) }}</td>
                <td class="end">{{ money(entry.costUsd) }}</td>
                <td class="end">{{ tokens(processed(entry.tokens)) }}</td>
                <td class="end">{{ entry.runs }}</td>
              </tr>
            }
          </tbody>
        </table>
      </div>
    }
  `,
})
export class CloudChargesComponent {
  readonly usage = input.required<WorkspaceUsage>();
  /** Those of the workspace, for their names. */
  readonly agents = input.required<readonly Pick<SpendAgentRow, 'agentId' | 'name'>[]>();

  protected readonly money = formatUsdOrZero;
  protected readonly tokens = formatTokenCount;
  protected readonly processed = inputOutputTokens;

  protected nameOf(id: string): string {
    return this.agents().find(({ agentId }) => agentId === id)?.name ?? 'An agent no longer here';
  }
}
