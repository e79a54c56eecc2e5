import { Component, computed, inject, input, signal } from '@angular/core';
import type { Task } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { attempt } from '../app/errors/attempt.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { TaskActionsService } from '../parts/work/task-actions.ts';
import { taskChanges } from '../parts/work/task-changes.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Panel } from '../ui/layout/panel.ts';
import { ToastService } from '../ui/overlays/toast.ts';
import { Badge } from '../ui/status/badge.ts';
import { TaskEditing } from './task-editing.ts';
import { draftOf, formOf } from './task-form.ts';

/** A step by itself, which is changed only where it belongs. */
@Component({
  selector: 'cvl-step-page',
  imports: [Badge, Button, Icon, PageShell, Panel],
  template: `
    <div cvlPageShell>
      <div cvlPanel="sm">
        <div class="flex items-center gap-3">
          <cvl-icon name="lucideListChecks" class="text-muted-foreground" />
          @if (isLost()) {
            <div class="flex-1">
              <b class="font-medium">No task lists this step, so it never runs.</b>
              <p class="cvl-meta">It can become a task of its own.</p>
            </div>
            <button cvlButton variant="ghost" size="sm" (click)="remove()">Delete</button>
            <button cvlButton variant="outline" size="sm" [disabled]="saving()" (click)="makeTask()">
              Make it a task
            </button>
          } @else {
            <div class="flex-1">
              <b class="font-medium">This is a step of {{ parentName() }}.</b>
              <p class="cvl-meta">Steps are edited, reordered and run on the task that owns them.</p>
            </div>
            <button cvlButton variant="outline" size="sm" (click)="ui.openTask(step().parent!)">Open the task</button>
          }
        </div>
      </div>
      <header class="grid gap-3">
        <h1 class="font-heading text-heading font-semibold tracking-tight">{{ step().name }}</h1>
        <p class="cvl-facts-line">
          <span cvlBadge>{{ step().agent ? engine.agentName(step().agent!) : 'Manual step' }}</span>
          @if (step().requireReview) {
            <span cvlBadge="accent">Needs approval</span>
          }
        </p>
      </header>
      @if (step().prompt.trim()) {
        <p class="text-chat whitespace-pre-line select-text">{{ step().prompt }}</p>
      }
    </div>
  `,
})
export class StepPage {
  readonly step = input.required<Task>();
  protected readonly engine = inject(EngineService);
  protected readonly ui = inject(UiStateService);
  readonly #changes = taskChanges(this.engine);
  readonly #actions = inject(TaskActionsService);
  readonly #toast = inject(ToastService);
  readonly #editing = inject(TaskEditing);
  protected readonly parentName = computed(
    () => this.engine.tasks().find(({ id }) => id === this.step().parent)?.name ?? 'its parent task',
  );
  protected readonly isLost = computed(() => this.engine.orphanTasks().some(({ id }) => id === this.step().id));
  protected readonly saving = signal(false);

  /** Whatever is saved as a task belongs to no other any more. */
  protected async makeTask(): Promise<void> {
    const { id } = this.step();
    const draft = draftOf(formOf(this.step(), []));
    // Nobody has typed anything here, so what others have written since stays.
    await attempt({ told: this.#toast, busy: this.saving }, () =>
      this.#changes.updateTask({ id, ...draft, began: draft }),
    );
  }

  protected async remove(): Promise<void> {
    if (await this.#actions.remove(this.step())) await this.#editing.close();
  }
}
