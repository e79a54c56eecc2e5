import { Component, computed, inject, signal } from '@angular/core';
import type { TaskStatus } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { triggersSentence } from '../../app/schedules/event-triggers.ts';
import { whenLabel } from '../../app/schedules/when-label.ts';
import { otherDeviceLabel } from '../../app/sync/sync-status.ts';
import { CloudMarkComponent } from '../../parts/work/cloud-mark.ts';
import { CloudRunsService } from '../../parts/work/cloud-runs.ts';
import { ranOnLabel } from '../../parts/work/ran-on.ts';
import { TaskActionsService } from '../../parts/work/task-actions.ts';
import { filterTaskRows } from '../../parts/work/task-lists.ts';
import { AgentAvatarComponent } from '../../ui/agents/agent-avatar.ts';
import { ClockService } from '../../ui/behaviour/clock.ts';
import { VirtualRows } from '../../ui/behaviour/virtual-rows.ts';
import { Select } from '../../ui/controls/select.ts';
import { formatRelativeTime } from '../../ui/format/time.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { ContextMenu, Menu, MenuItem } from '../../ui/overlays/menu.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { Badge } from '../../ui/status/badge.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Note } from '../../ui/status/note.ts';
import { countLanes, LISTED_LANES, type TaskRow, taskRows, unlistedSubtasks } from './task-rows.ts';
import { BeginTaskComponent } from '../begin-task.ts';

const STATUS_ICONS: Readonly<Record<string, string>> = {
  failed: 'lucideCircleX',
  waiting: 'lucideCircleHelp',
  cancelled: 'lucideSquare',
};
const LANES = [
  { value: 'all', label: 'All statuses' },
  ...Object.entries(LISTED_LANES).map(([value, label]) => ({ value, label })),
];

/** All tasks and their runs in one list, to find one of them. */
@Component({
  selector: 'cvl-tasks-list',
  imports: [
    BeginTaskComponent,
    AgentAvatarComponent,
    Badge,
    CloudMarkComponent,
    ContextMenu,
    EmptyState,
    Icon,
    Menu,
    MenuItem,
    Note,
    Select,
    Tooltip,
    VirtualRows,
  ],
  hostDirectives: [PageShell],
  host: { class: 'cvl-work' },
  template: `
    @if (engine.pending().length; as count) {
      <p cvlNote class="flex items-center gap-1.5">
        <cvl-icon class="text-warning" name="lucideShieldAlert" size="14" />
        <span> <b class="num">{{ count }}</b> {{ count === 1 ? 'proposal' : 'proposals' }} waiting for review. </span>
        <button class="cvl-link" (click)="ui.openTasksView('board')">open the board</button>
      </p>
    }
    <div class="flex flex-wrap items-center gap-2">
      <button
        cvlSelect
        class="w-34"
        aria-label="Agent"
        [options]="agents()"
        [value]="agent()"
        (valueChange)="agent.set($event ?? 'all')"
      ></button>
      <button
        cvlSelect
        class="w-34"
        aria-label="Status"
        [options]="lanes"
        [value]="lane()"
        (valueChange)="lane.set($event ?? 'all')"
      ></button>
      <cvl-begin-task />
    </div>
    <section class="cvl-lines cvl-task-rows" aria-label="Tasks">
      <header>
        <p class="cvl-meta" role="status">
          @for (lane of counts(); track lane.label; let first = $first) {
            {{ first ? '' : '·' }} <b>{{ lane.count }}</b> {{ lane.label }}
          } @empty {
            <b>0</b> tasks
          }
        </p>
      </header>
      <div #list="cvlVirtualRows" [cvlVirtualRows]="shown().length" rowHeight="36">
        @for (line of list.shownOf(shown()); track line.item.key) {
          @let row = line.item;
          @let task = row.task;
          <button
            class="cvl-line-item"
            [style.top.px]="list.topOf(line.index)"
            [cvlContextMenu]="menu"
            [cvlContextMenuData]="{ $implicit: task }"
            (click)="ui.openTask(task.id)"
          >
            @if (row.status === 'running') {
              <i class="cvl-spinner" role="img" aria-label="Running"></i>
            } @else {
              <cvl-icon [class.text-destructive]="row.status === 'failed'" [name]="iconOf(row)" />
            }
            <span> <b class="truncate">{{ task.name }}</b><cvl-cloud-mark [subject]="task.id" /> </span>
            @if (row.lane === 'your-turn') {
              <span cvlBadge="warning"><cvl-icon name="lucideShieldAlert" size="12" />Your turn</span>
            }
            @let note = noteOf(row);
            <span class="cvl-meta cvl-hint num truncate" cvlTooltipWhenCut [cvlTooltip]="note">{{ note }}</span>
            @if (row.agent; as agent) {
              <cvl-agent-avatar [agent]="engine.avatarFor(agent)" [cvlTooltip]="engine.agentName(agent)" />
            } @else {
              <i class="w-5"></i>
            }
          </button>
        }
      </div>
    </section>
    @if (!shown().length) {
      <div cvlEmptyState class="h-auto grow">
        <cvl-icon name="lucideInbox" size="24" />
        @if (agent() === 'all' && lane() === 'all') {
          No tasks yet. Start one with New task.
        } @else {
          Nothing matches these filters. Clear them, or start a task with New task.
        }
      </div>
    }
    @if (lost().length || engine.brokenTasks().length) {
      <section class="cvl-lost-tasks" aria-label="Tasks that never run">
        @for (page of engine.brokenTasks(); track page.path) {
          <button class="cvl-line-item" (click)="reveal(page.path)">
            <cvl-icon class="text-warning" name="lucideTriangleAlert" />
            <b class="truncate">{{ page.name }}</b>
            <span class="cvl-meta cvl-hint grow truncate text-end" [cvlTooltip]="page.problem">{{ page.problem }}</span>
          </button>
        }
        @for (task of lost(); track task.id) {
          <button class="cvl-line-item" (click)="ui.openTask(task.id)">
            <cvl-icon class="text-warning" name="lucideShieldAlert" />
            <b class="grow truncate">{{ task.name }}</b>
            <span class="cvl-meta cvl-hint">Not listed in {{ nameOf(task.parent) }}, so it never runs</span>
          </button>
        }
      </section>
    }
    <ng-template #menu let-task>
      <div cvlMenu>
        <button cvlMenuItem (chosen)="ui.openTask(task.id)">Open</button>
        <hr />
        <button cvlMenuItem variant="destructive" (chosen)="actions.remove(task)">Delete task</button>
      </div>
    </ng-template>
  `,
})
export class TasksListComponent {
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  protected readonly actions = inject(TaskActionsService);
  readonly #cloud = inject(CloudRunsService);
  readonly #clock = inject(ClockService);
  readonly #bridge = inject(BRIDGE);

  protected readonly lanes = LANES;
  protected readonly agent = signal('all');
  protected readonly lane = signal('all');

  readonly #rows = computed(() => taskRows(this.engine.tasks(), this.engine.occurrences(), this.#clock.minute()));
  protected readonly shown = computed(() => filterTaskRows(this.#rows(), this.agent(), this.lane()));
  protected readonly counts = computed(() => countLanes(this.shown()));
  protected readonly agents = computed(() => [
    { value: 'all', label: 'All agents' },
    ...[...new Set(this.#rows().flatMap(({ agent }) => agent ?? []))]
      .map((id) => ({ value: id, label: this.engine.agentName(id) }))
      .toSorted((a, b) => a.label.localeCompare(b.label)),
  ]);
  protected readonly lost = computed(() => unlistedSubtasks(this.engine.orphanTasks()));

  protected iconOf({ lane, status }: TaskRow): string {
    if (status) return STATUS_ICONS[status] ?? 'lucideCheck';
    return lane === 'scheduled' ? 'lucideCalendar' : 'lucideInbox';
  }

  protected nameOf(id: string | undefined): string {
    if (!id) return 'unknown';
    return [...this.engine.tasks(), ...this.engine.orphanTasks()].find((task) => task.id === id)?.name ?? id;
  }

  /** No screen shows a page that is no task; it can be mended where it lies. */
  protected reveal(path: string): void {
    void this.#bridge.revealInFinder(path);
  }

  /** When it was or will be, and where. */
  protected noteOf({ lane, task, occurrence, status, activity }: TaskRow): string {
    const now = this.#clock.minute();
    const device = occurrence
      ? ranOnLabel(occurrence, this.engine.occurrencesElsewhere())
      : !status && otherDeviceLabel(task.runsWhere);
    const time = status ? formatRelativeTime(new Date(activity).toISOString(), now) : this.#dueNote(task, lane, now);
    return [device, time].filter(Boolean).join(' · ');
  }

  #dueNote({ id, nextDueAt, on }: TaskStatus, lane: TaskRow['lane'], now: number): string | null {
    if (this.#cloud.pausedInCloud(id)) return 'Paused in the cloud';
    if (nextDueAt) return `Next: ${whenLabel(nextDueAt, now)}`;
    return lane === 'scheduled' ? triggersSentence(on) : null;
  }
}
