import { Component, computed, inject } from '@angular/core';
import { cronToHuman } from '@corvelane/protocol/util/schedule-words';
import { EngineService } from '../app/engine/engine-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { whenLabel } from '../app/schedules/when-label.ts';
import { runsWhereLabel, untilOnlineNote } from '../app/sync/sync-status.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import { TaskActionsService } from '../parts/work/task-actions.ts';
import { taskChanges } from '../parts/work/task-changes.ts';
import { Button } from '../ui/controls/button.ts';
import { Switch } from '../ui/controls/choices.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { RelativeTimePipe } from '../ui/format/time-pipes.ts';
import { Icon } from '../ui/icons/icon.ts';
import { IconTile } from '../ui/icons/icon-tile.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { Badge } from '../ui/status/badge.ts';
import { SavedTask } from './saved-task.ts';
import { TaskActionsBar } from './task-actions-bar.ts';
import { TaskEditing } from './task-editing.ts';
import { TASK_LANES } from './task-lane.ts';

/** What a task is called, where it stands, and what can be done with it. */
@Component({
  selector: 'cvl-task-head',
  imports: [Badge, Button, Icon, IconButton, IconTile, RelativeTimePipe, Switch, TaskActionsBar, Tooltip],
  host: { class: 'cvl-task-head' },
  template: `
    <header>
      <span cvlIconTile><cvl-icon name="lucideListChecks" size="20" /></span>
      <div>
        <h1>{{ saved.isNew() ? 'New task' : editing.form().name || 'Untitled task' }}</h1>
        <p class="cvl-facts-line">
          @if (saved.isNew()) {
            <span cvlBadge>Not saved yet</span>
          }
          @if (lane(); as lane) {
            <span [cvlBadge]="lane.tone">{{ lane.label }}</span>
          }
          @if (runsOn(); as where) {
            <span
              ><cvl-icon [name]="saved.cloud.inCloud() ? 'lucideCloud' : 'lucideLaptop'" size="12" />{{ where }}</span
            >
          }
          @if (saved.status()?.missedAt; as missed) {
            <span class="text-foreground">Missed {{ when(missed) }}</span>
          }
          @if (saved.cloud.nextDueAt(); as next) {
            <span><cvl-icon name="lucideClock" size="12" />next {{ next | relativeTime }}</span>
          }
          @if (saved.cost(); as cost) {
            <span><cvl-icon name="lucideWallet" size="12" />{{ cost }} so far</span>
          }
          @if (saved.task()?.schedule; as schedule) {
            <span><cvl-icon name="lucideRepeat" size="12" />{{ words(schedule) }}</span>
          }
          @if (saved.cloud.pauseNote(); as note) {
            <span>{{ note }}</span>
            <button cvlButton variant="outline" size="sm" (click)="saved.cloud.set(true)">Approve again</button>
          }
          @if (saved.task()?.disabledReason; as reason) {
            <span>{{ reason }}</span>
          }
        </p>
      </div>
      @if (saved.task()) {
        <cvl-task-actions />
      }
      <button cvlIconButton="lucideX" edge="end" cvlTooltip="Close this task" (click)="editing.close()"></button>
    </header>
    @if (saved.isRecurring() && !saved.isTemplate()) {
      <div class="cvl-facts-line">
        @if (heldLine(); as held) {
          <span><cvl-icon name="lucideLaptop" size="12" />{{ held }}</span>
        }
        @if (stillElsewhere(); as sentence) {
          <span>{{ sentence }}</span>
        }
        @if (heldElsewhere()) {
          <button
            cvlButton
            variant="outline"
            size="sm"
            [disabled]="editing.dirty()"
            (click)="actions.runHere('task', saved.id())"
          >
            Run on this device instead
          </button>
        }
        <label class="ms-auto flex items-center gap-2">
          {{ saved.task()?.enabled ? 'Active' : 'Paused' }}
          <input
            cvlSwitch
            type="checkbox"
            id="task-enabled"
            [checked]="saved.task()?.enabled"
            [disabled]="editing.dirty()"
            (change)="setEnabled($any($event.target))"
          />
        </label>
      </div>
    }
  `,
})
export class TaskHead {
  protected readonly saved = inject(SavedTask);
  protected readonly editing = inject(TaskEditing);
  protected readonly actions = inject(TaskActionsService);
  readonly #runs = inject(CloudRunsService);
  readonly #changes = taskChanges(inject(EngineService));
  readonly #toast = inject(ToastService);

  protected readonly words = cronToHuman;
  protected readonly when = whenLabel;
  protected readonly lane = computed(() => {
    const lane = this.saved.lane();
    return lane && !this.saved.isTemplate() ? TASK_LANES[lane] : null;
  });
  readonly #where = computed(() => (this.saved.cloud.inCloud() ? undefined : this.saved.status()?.runsWhere));
  protected readonly heldLine = computed(() => runsWhereLabel(this.#where()));
  /** Of interest once there is another place for it. */
  protected readonly runsOn = computed(() => {
    if (!this.saved.task() || !this.#runs.offered() || this.heldLine()) return null;
    return this.saved.isRecurring() || this.saved.cloud.inCloud() ? this.saved.cloud.runsOn() : null;
  });
  protected readonly heldElsewhere = computed(() => this.#where()?.kind === 'other_device');
  protected readonly stillElsewhere = computed(() => untilOnlineNote(this.#where()));

  /** The switch shows what came of it, which another device may have had a say in. */
  protected async setEnabled(control: HTMLInputElement): Promise<void> {
    const [id, isOn] = [this.saved.id(), control.checked];
    await attempt({ told: this.#toast }, () => this.#changes.setTaskEnabled(id, isOn));
    control.checked = this.saved.task()?.enabled ?? false;
  }
}
