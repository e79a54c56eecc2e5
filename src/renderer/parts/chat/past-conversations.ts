import { Component, computed, inject, model, output } from '@angular/core';
import type { ThreadMeta } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { whenLabel } from '../../app/schedules/when-label.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { Button } from '../../ui/controls/button.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { chatTitle } from '../../ui/format/chat-title.ts';
import { costValue } from '../../ui/format/costs.ts';
import { counted } from '../../ui/format/counted.ts';
import { runStatusLabel } from '../../ui/format/labels.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { MENU } from '../../ui/overlays/menu.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { CHAT } from './chat-around.ts';

export type PastScope = 'all' | 'agent';

/** The stored conversations, to go on with one of them. */
@Component({
  selector: 'cvl-past-conversations',
  imports: [AgentAvatarComponent, Button, EmptyState, Icon, MENU, Tooltip],
  host: { class: 'flex min-h-full flex-col' },
  template: `
    <div class="flex items-center">
      <span class="cvl-meta grow">{{ threads() && count() }}</span>
      <button cvlButton variant="ghost" size="sm" edge="end" [cvlMenuTrigger]="filter" cvlMenuAlign="end">
        <cvl-icon name="lucideListFilter" size="12" />{{ scope() === 'agent' ? agentName() : 'All agents' }}
      </button>
    </div>
    @for (row of rows(); track row.thread.id) {
      <button class="cvl-past-row" (click)="openPast(row.thread)">
        <cvl-agent-avatar [agent]="row.agent" aria-hidden="true" />
        <span class="cvl-label">{{ chatTitle(row.thread.title) }}</span>
        <span class="cvl-meta">
          {{ row.agent.name }}
          @if (row.thread.runsOn === 'cloud') {
            <cvl-icon class="inline-block align-middle" name="lucideCloud" size="12" cvlTooltip="Runs in the cloud" />
          }
          · {{ row.facts }}
        </span>
      </button>
    } @empty {
      @if (threads()) {
        <div cvlEmptyState>
          <cvl-icon name="lucideHistory" size="24" />
          {{ scope() === 'agent' ? 'No conversations with ' + agentName() + ' yet.' : 'No conversations yet.' }}
        </div>
      }
    }
    <ng-template #filter>
      <div cvlMenu>
        <div cvlMenuGroup="Whose conversations" quiet>
          <button cvlMenuRadio [checked]="scope() === 'all'" (chosen)="scope.set('all')">All agents</button>
          <button cvlMenuRadio [checked]="scope() === 'agent'" (chosen)="scope.set('agent')">
            Only {{ agentName() }}
          </button>
        </div>
      </div>
    </ng-template>
  `,
})
export class PastConversations {
  /** Those of all agents, or of this conversation's alone. */
  readonly scope = model<PastScope>('all');
  readonly opened = output();
  protected readonly chatTitle = chatTitle;
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #clock = inject(ClockService);
  readonly #view = inject(CHAT).view;
  /** Nothing until they are read. */
  protected readonly threads = liveRead(() => this.#engine.threadsOf(), ['thread.changed', 'run.updated']);
  readonly #waiting = computed(() => new Set(this.#engine.waiting().map(({ threadId }) => threadId)));
  protected readonly agentName = computed(() => this.#engine.agentName(this.#view.agentId()));
  protected readonly rows = computed(() =>
    (this.threads() ?? [])
      .filter(({ agentId }) => this.scope() === 'all' || agentId === this.#view.agentId())
      .map((thread) => ({
        thread,
        agent: this.#engine.avatarFor(thread.agentId),
        facts: this.#factsOf(thread),
      })),
  );
  protected readonly count = computed(() => counted(this.rows().length, 'conversation'));

  #factsOf({ id, updatedAt, runCount, lastStatus, costUsd, costStatus }: ThreadMeta): string {
    const ended = lastStatus && lastStatus !== 'succeeded' ? runStatusLabel(lastStatus) : '';
    const waits = this.#waiting().has(id) || this.#engine.writesPendingIn(id);
    const status = waits ? 'Waiting for you' : ended;
    const parts = [
      whenLabel(updatedAt, this.#clock.minute()),
      counted(runCount, 'reply', 'replies'),
      status,
      costValue(costUsd, costStatus),
    ];
    return parts.filter(Boolean).join(' · ');
  }

  protected openPast({ id, agentId }: ThreadMeta): void {
    this.opened.emit();
    void this.#ui.openThread(id, agentId);
  }
}
