/*
 * Draws the buttons for a saved task or template and offers the main actions to the application's
 * menu as well, through TaskMenuRegistry. Both sides read the signals of SavedTask and
 * TaskEditing, so they agree on what is possible at the moment. Unsaved edits block marking done,
 * running and saving as a template, since these work on the saved task; stopping and deleting stay
 * possible. The menu object is registered on construction and released on destruction.
 */
import { Component, computed, DestroyRef, inject } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { TaskMenuRegistry } from '../app/menu/task-menu-registry.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { CloudRunsService } from '../parts/work/cloud-runs.ts';
import { TaskActionsService } from '../parts/work/task-actions.ts';
import { taskChanges } from '../parts/work/task-changes.ts';
import { Button } from '../ui/controls/button.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { ConfirmService } from '../ui/overlays/confirm.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { SavedTask } from './saved-task.ts';
import { TaskEditing } from './task-editing.ts';
import { runningRunOf } from './task-lane.ts';

/** What can be done with a saved task, here and from the application's menu. */
@Component({
  selector: 'cvl-task-actions',
  imports: [Button, Icon, IconButton, Tooltip],
  host: { class: 'contents' },
  template: `
    @if (saved.isTemplate()) {
      <button
        cvlButton
        variant="outline"
        cvlTooltip="Creates a task with its own subtasks and files."
        (click)="ui.openTask('new', saved.id())"
      >
        <cvl-icon name="lucideCopy" size="12" />Use template
      </button>
    } @else {
      <!-- First, so that it does not come under the pointer that has just pressed the button beside it. -->
      @if (saved.stoppable()) {
        <button cvlButton variant="outline" cvlTooltip="Stop run" (click)="stopRun()">
          <cvl-icon name="lucideSquare" size="12" class="cvl-full" />Cancel
        </button>
      }
      @if (saved.canTickDone()) {
        <button
          cvlButton
          variant="outline"
          [cvlTooltip]="dirty() ? 'Save first. Mark done applies to the saved task.' : null"
          [disabled]="dirty()"
          (click)="markDone()"
        >
          <cvl-icon name="lucideCheck" size="12" />Mark done
        </button>
      } @else {
        <button
          cvlButton
          variant="outline"
          [cvlTooltip]="runBlocked()"
          [disabled]="runBlocked() !== null"
          (click)="runNow()"
        >
          <cvl-icon name="lucidePlay" size="12" />Run now
        </button>
      }
      <button
        cvlIconButton="lucideBookmark"
        aria-label="Save as template"
        [cvlTooltip]="dirty() ? 'Save first. A template copies the saved task.' : 'Save as template'"
        [disabled]="dirty()"
        (click)="saveAsTemplate()"
      ></button>
    }
    <button cvlIconButton="lucideTrash2" [cvlTooltip]="'Delete this ' + target()" (click)="remove()"></button>
  `,
})
export class TaskActionsBar {
  protected readonly saved = inject(SavedTask);
  protected readonly ui = inject(UiStateService);
  readonly #editing = inject(TaskEditing);
  readonly #engine = inject(EngineService);
  /**
   * Field initialisers run from top to bottom, so #engine has to stand above this, just as
   * #editing has to stand above dirty.
   */
  readonly #changes = taskChanges(this.#engine);
  readonly #actions = inject(TaskActionsService);
  readonly #cloud = inject(CloudRunsService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  protected readonly dirty = this.#editing.dirty;
  protected readonly target = computed(() => (this.saved.isTemplate() ? 'template' : 'task'));
  /** Why it cannot run just now. */
  protected readonly runBlocked = computed(() => {
    // The first reason that applies is shown, and null means that nothing stands in the way. A
    // live occurrence with another status than running does not stop it here; the cloud service
    // then has the last word.
    if (this.dirty()) return 'Save first. A run uses the saved task.';
    if (this.saved.live()?.status === 'running') return 'Already running.';
    return this.#cloud.runNowBlocked(this.saved.id(), this.saved.task()?.cloud === true);
  });

  constructor() {
    const offers = (): boolean => !this.saved.isTemplate();
    // The can functions work out their answer when they are called, not here, so they give the
    // present state. At most one of canMarkDone and canRunNow is true, as they need opposite
    // answers from canTickDone; with unsaved edits both are false.
    const menu = {
      canMarkDone: () => offers() && this.saved.canTickDone() && !this.dirty(),
      canRunNow: () => offers() && !this.saved.canTickDone() && this.runBlocked() === null,
      canStopRun: () => offers() && Boolean(this.saved.stoppable()),
      canDelete: () => true,
      markDone: () => this.markDone(),
      runNow: () => this.runNow(),
      stopRun: () => void this.stopRun(),
      remove: () => void this.remove(),
    };
    const registry = inject(TaskMenuRegistry);
    registry.register(menu);
    // The registry is given the same object for release as for registration, so both calls have to
    // share this one reference.
    inject(DestroyRef).onDestroy(() => registry.release(menu));
  }

  protected markDone(): void {
    void this.#actions.markDone({ id: this.saved.id() });
  }

  protected runNow(): void {
    const task = this.saved.task();
    if (task) void this.#actions.runNow(task);
  }

  protected saveAsTemplate(): void {
    // Read before the wait, so the message names the task as it was when the button was pressed.
    const name = this.saved.task()?.name ?? '';
    void attempt({ told: this.#toast }, async () => {
      await this.#changes.saveAsTemplate(this.saved.id());
      this.#toast.success(`“${name}” saved to Templates.`);
    });
  }

  protected async stopRun(): Promise<void> {
    const isWanted = await this.#confirm.ask({
      title: `Stop ${this.saved.task()?.name}?`,
      body: 'Run history is kept. You can run the task again.',
      confirmLabel: 'Stop run',
      cancelLabel: 'Keep running',
    });
    // It may have ended while the question stood there.
    const occurrence = isWanted && this.saved.stoppable();
    // Ends here on a no as well as when nothing is left to stop.
    if (!occurrence) return;
    // A run that is found is cancelled by its own id; without one, the occurrence itself is
    // cancelled. Runs that are not there yet count as an empty list.
    const runId = runningRunOf(occurrence, this.saved.runs() ?? []);
    await attempt({ told: this.#toast }, () =>
      runId ? this.#engine.cancelRun(runId) : this.#changes.cancelOccurrence(occurrence.id),
    );
  }

  protected async remove(): Promise<void> {
    const task = this.saved.task();
    // Without a saved task, or with a falsy answer from the service, the form and its edits stay
    // as they are.
    if (!task || !(await this.#actions.remove(task, this.target()))) return;
    // Has to come before close(): while edits remain, dirty stays true and leaving would count as
    // leaving unsaved work.
    this.#editing.letGo();
    await this.#editing.close();
  }
}
