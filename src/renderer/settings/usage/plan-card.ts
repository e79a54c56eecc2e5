import { Component, computed, inject, input } from '@angular/core';
import type { ExternalAgentCard, PlanLimitsResult, PlanLimitWindow } from '@corvelane/protocol';
import { EXTERNAL_AGENT_LABELS } from '@corvelane/protocol/model/agents/external-agents';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { ModelMark } from '../../parts/chat/composer/model-mark.ts';
import { agentPrograms } from '../../parts/programs/agent-programs.ts';
import { planName } from '../../parts/programs/program-words.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import { formatTimeUntil } from '../../ui/format/time.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Progress } from '../../ui/status/progress.ts';

/** What one of the person's plans has left, by the word of its maker's program. */
@Component({
  selector: 'article[cvlPlan]',
  imports: [Badge, ModelMark, Progress],
  hostDirectives: [Panel],
  host: { class: 'cvl-plan', '[attr.data-plan-card]': 'card().id', '[attr.aria-label]': 'labels().agent' },
  template: `
    <header>
      <cvl-model-mark [maker]="card().id" />
      <h3 class="grow font-semibold">{{ labels().agent }}</h3>
      @if (tier(); as tier) {
        <span cvlBadge>{{ planName(tier) }}</span>
      }
    </header>
    @if (card().account; as account) {
      <p class="cvl-meta truncate">{{ account }}</p>
    }
    @for (window of windows(); track window.kind + window.label) {
      <div>
        <p class="flex items-baseline gap-2">
          <span class="grow">{{ window.label }}</span>
          <span class="cvl-meta tabular-nums">{{ used(window) }}</span>
        </p>
        <cvl-progress [attr.aria-label]="window.label" [value]="window.usedPercent" />
      </div>
    } @empty {
      <p class="cvl-meta" role="status">{{ unavailable() }}</p>
    }
  `,
})
export class PlanCardComponent {
  readonly card = input.required<ExternalAgentCard>();

  readonly #programs = agentPrograms(inject(EngineService));
  readonly #now = inject(ClockService).minute;
  /** Programs are started for it, so each card fills when its own has answered. */
  readonly #limits = liveRead(
    (): Promise<PlanLimitsResult> =>
      this.#programs.planLimits(this.card().id).catch(() => ({ unavailable: 'read_failed' })),
    ['external.changed'],
  );
  readonly #read = computed(() => {
    const limits = this.#limits();
    return limits && 'windows' in limits ? limits : null;
  });

  protected readonly planName = planName;
  protected readonly labels = computed(() => EXTERNAL_AGENT_LABELS[this.card().id]);
  protected readonly tier = computed(() => this.#read()?.tier ?? this.card().plan);
  protected readonly windows = computed(() => this.#read()?.windows ?? []);
  protected readonly unavailable = computed(() => {
    const limits = this.#limits();
    if (!limits) return 'Reading the plan…';
    return 'unavailable' in limits && limits.unavailable === 'no_limits_surface'
      ? `${this.labels().program} does not report plan limits.`
      : 'Limits could not be read. Open the plan card in AI providers and test the sign-in.';
  });

  protected used({ usedPercent, resetsAt }: PlanLimitWindow): string {
    const until = resetsAt === null ? '' : formatTimeUntil(resetsAt, new Date(this.#now()));
    return `${Math.round(usedPercent)}% used${until && until !== 'now' ? ` · resets in ${until}` : ''}`;
  }
}
