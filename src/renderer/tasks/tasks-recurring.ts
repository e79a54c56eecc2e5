import { Component, computed, inject } from '@angular/core';
import type { TaskStatus } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { scheduleSentence } from '../app/schedules/schedule-sentence.ts';
import { whenLabel } from '../app/schedules/when-label.ts';
import { CloudMarkComponent } from '../parts/work/cloud-mark.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import { TaskActionsService } from '../parts/work/task-actions.ts';
import { recurringTasks } from '../parts/work/task-lists.ts';
import { AgentAvatarComponent } from '../ui/agents/agent-avatar.ts';
import { ClockService } from '../ui/behaviour/clock.ts';
import { VirtualRows } from '../ui/behaviour/virtual-rows.ts';
import { Switch } from '../ui/controls/choices.ts';
import { Icon } from '../ui/icons/icon.ts';
import { ListMeta } from '../ui/layout/list.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { ContextMenu, Menu, MenuItem } from '../ui/overlays/menu.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { EmptyState } from '../ui/status/empty-state.ts';
import { BeginTaskComponent } from './begin-task.ts';

/** The tasks that repeat, each with the switch that lets it rest. */
@Component({
  selector: 'cvl-tasks-recurring',
  imports: [
    BeginTaskComponent,
    AgentAvatarComponent,
    CloudMarkComponent,
    ContextMenu,
    EmptyState,
    Icon,
    ListMeta,
    Menu,
    MenuItem,
    Switch,
    Tooltip,
    VirtualRows,
  ],
  hostDirectives: [PageShell],
  host: { class: 'cvl-work' },
  template: `
    <div class="flex items-center gap-2">
      <p class="num" role="status"><b>{{ running() }}</b> running · <b>{{ rows().length - running() }}</b> paused</p>
      <cvl-begin-task />
    </div>
    @if (rows().length) {
      <section class="cvl-task-rows" aria-label="Recurring tasks">
        <div #list="cvlVirtualRows" [cvlVirtualRows]="rows().length" rowHeight="36">
          @for (line of list.shownOf(rows()); track line.item.id) {
            @let task = line.item;
            @let schedule = sentenceOf(task);
            <article
              class="cvl-line-item"
              [attr.aria-label]="task.name"
              [attr.data-resting]="task.enabled ? null : ''"
              [style.top.px]="list.topOf(line.index)"
              [cvlContextMenu]="menu"
              [cvlContextMenuData]="{ $implicit: task }"
            >
              <cvl-icon [class.text-primary]="task.enabled" name="lucideRepeat" />
              <span>
                <button class="cvl-opener truncate" (click)="ui.openTask(task.id)">{{ task.name }}</button>
                <cvl-cloud-mark [subject]="task.id" />
              </span>
              @if (task.agent; as agent) {
                <cvl-agent-avatar [agent]="engine.avatarFor(agent)" [cvlTooltip]="engine.agentName(agent)" />
              }
              <span cvlListMeta="moment">{{ noteOf(task) }}</span>
              <span cvlListMeta="schedule" cvlTooltipWhenCut [cvlTooltip]="schedule">{{ schedule }}</span>
              <input
                cvlSwitch
                type="checkbox"
                [checked]="task.enabled"
                [attr.aria-label]="(task.enabled ? 'Pause ' : 'Resume ') + task.name"
                (change)="flip(task, $any($event.target))"
              />
            </article>
          }
        </div>
      </section>
    } @else {
      <div cvlEmptyState class="h-auto grow">
        <cvl-icon name="lucideRepeat" size="24" />No recurring tasks yet. Create a task and choose the Recurring
        schedule.
      </div>
    }
    <ng-template #menu let-task>
      <div cvlMenu>
        <button cvlMenuItem (chosen)="ui.openTask(task.id)">Open</button>
        <button
          cvlMenuItem
          [disabled]="cloud.runNowBlocked(task.id, task.cloud === true) !== null"
          (chosen)="actions.runNow(task)"
        >
          Run now
        </button>
        <button cvlMenuItem (chosen)="actions.setEnabled(task, !task.enabled)">
          {{ task.enabled ? 'Pause' : 'Resume' }}
        </button>
        <hr />
        <button cvlMenuItem variant="destructive" (chosen)="actions.remove(task)">Delete task</button>
      </div>
    </ng-template>
  `,
})
export class TasksRecurringComponent {
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly cloud = inject(CloudRunsService);
  protected readonly actions = inject(TaskActionsService);
  readonly #clock = inject(ClockService);

  protected readonly sentenceOf = scheduleSentence;
  protected readonly rows = computed(() => recurringTasks(this.engine.tasks()));
  protected readonly running = computed(() => this.rows().filter(({ enabled }) => enabled).length);

  protected noteOf({ id, enabled, nextDueAt }: TaskStatus): string {
    if (!enabled) return 'Paused';
    if (this.cloud.pausedInCloud(id)) return 'Paused in the cloud';
    return nextDueAt ? `Next: ${whenLabel(nextDueAt, this.#clock.minute())}` : '';
  }

  /** The switch shows what holds in the end, also where the change was refused. */
  protected async flip(task: TaskStatus, control: HTMLInputElement): Promise<void> {
    await this.actions.setEnabled(task, control.checked);
    control.checked = this.rows().find(({ id }) => id === task.id)?.enabled ?? false;
  }
}
