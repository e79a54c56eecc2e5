import { Component, computed, inject } from '@angular/core';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { scheduleSentence } from '../../app/schedules/schedule-sentence.ts';
import { whenLabel } from '../../app/schedules/when-label.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { ListMeta } from '../../ui/layout/list.ts';
import { ContextMenu, Menu, MenuItem } from '../../ui/overlays/menu.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';

/** The agents that work by themselves, each with the switch that lets it rest. */
@Component({
  selector: 'cvl-team-routines',
  imports: [AgentAvatarComponent, Button, ContextMenu, EmptyState, Icon, ListMeta, Menu, MenuItem, Switch, Tooltip],
  host: { class: 'cvl-team-part' },
  template: `
    <div class="cvl-list-toolbar">
      <p class="cvl-list-count" role="status">
        <b>{{ running() }}</b> running · <b>{{ rows().length - running() }}</b> paused
      </p>
      @if (rows().length) {
        <button cvlButton variant="outline" (click)="switchAll()">{{ running() ? 'Pause all' : 'Resume all' }}</button>
      }
    </div>
    @if (rows().length) {
      <section class="cvl-task-rows" aria-label="Routines">
        @for (row of rows(); track row.agent.id) {
          <article
            class="cvl-line-item"
            [attr.aria-label]="row.agent.name"
            [attr.data-resting]="row.isRunning ? null : ''"
            [cvlContextMenu]="menu"
            [cvlContextMenuData]="{ $implicit: row }"
          >
            <cvl-icon [class.text-primary]="row.isRunning" name="lucideZap" />
            <span>
              <button class="cvl-opener truncate" (click)="ui.openAgent(row.agent.id)">{{ row.agent.name }}</button>
            </span>
            <cvl-agent-avatar [agent]="row.agent" [cvlTooltip]="row.agent.name" />
            <span cvlListMeta="moment">{{ row.moment }}</span>
            <span cvlListMeta="schedule" cvlTooltipWhenCut [cvlTooltip]="row.schedule">{{ row.schedule }}</span>
            <input
              cvlSwitch
              type="checkbox"
              [checked]="row.isOn"
              [disabled]="!row.isActive"
              [attr.aria-label]="(row.isOn ? 'Pause ' : 'Resume ') + row.agent.name + ' routine'"
              (change)="flip(row.agent.id, $any($event.target))"
            />
          </article>
        }
      </section>
    } @else {
      <div cvlEmptyState class="h-50">
        <cvl-icon name="lucideZap" size="24" />No routines yet. Open any agent, switch on "Works on its own" and give it
        a schedule or an event.
      </div>
    }
    <ng-template #menu let-row>
      <div cvlMenu>
        <button cvlMenuItem (chosen)="ui.openAgent(row.agent.id)">Open</button>
        <button cvlMenuItem [disabled]="!row.isActive" (chosen)="setEnabled(row.agent.id, !row.isOn)">
          {{ row.isOn ? 'Pause' : 'Resume' }}
        </button>
      </div>
    </ng-template>
  `,
})
export class TeamRoutinesComponent {
  readonly #engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #clock = inject(ClockService);

  protected readonly rows = computed(() => {
    const due = new Map(this.#engine.routines().map((routine) => [routine.agentId, routine.nextDueAt]));
    return this.#engine.personas().flatMap((agent) => {
      if (!agent.routine) return [];
      const isActive = agent.active !== false;
      const isOn = this.#engine.routineOn(agent.id);
      const isRunning = isOn && isActive;
      const next = due.get(agent.id);
      const coming = next ? `next ${whenLabel(next, this.#clock.minute())}` : '';
      const resting = isActive ? 'Paused' : 'Inactive';
      const moment = isRunning ? coming : resting;
      return [{ agent, isActive, isOn, isRunning, moment, schedule: scheduleSentence(agent.routine) }];
    });
  });
  protected readonly running = computed(() => this.rows().filter(({ isRunning }) => isRunning).length);

  constructor() {
    inBackground('Reading the routines', this.#engine.refreshRoutines());
  }

  protected async flip(agentId: string, control: HTMLInputElement): Promise<void> {
    await this.setEnabled(agentId, control.checked);
    control.checked = this.#engine.routineOn(agentId); // another device may have decided otherwise
  }

  protected async setEnabled(agentId: string, isOn: boolean): Promise<void> {
    await this.#engine
      .setRoutineEnabled(agentId, isOn)
      .catch(() => this.#toast.error('Could not change that routine.'));
  }

  protected async switchAll(): Promise<void> {
    const isOn = this.running() === 0;
    await Promise.all(this.rows().map(({ agent }) => this.setEnabled(agent.id, isOn)));
  }
}
