import { Component, computed, effect, inject, untracked } from '@angular/core';
import { compareNames, type Task } from '@corvelane/protocol';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { TaskActionsService } from '../parts/work/task-actions.ts';
import { Button } from '../ui/controls/button.ts';
import { IconButton } from '../ui/controls/icon-button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { ListMeta } from '../ui/layout/list.ts';
import { PageShell } from '../ui/layout/page-shell.ts';
import { Tooltip } from '../ui/overlays/tooltip.ts';
import { EmptyState } from '../ui/status/empty-state.ts';

/** Saved tasks from which new ones begin. */
@Component({
  selector: 'cvl-tasks-templates',
  imports: [Button, EmptyState, Icon, IconButton, ListMeta, PageShell, Tooltip],
  template: `
    <div cvlPageShell class="cvl-work">
      <h1 class="sr-only">Task templates</h1>
      <div class="cvl-list-toolbar">
        <p class="cvl-list-count" role="status">
          <b>{{ rows().length }}</b> {{ rows().length === 1 ? 'template' : 'templates' }}
        </p>
        <button cvlButton (click)="ui.openTask('new')"><cvl-icon name="lucidePlus" size="12" />New task</button>
      </div>
      @if (rows().length) {
        <section class="cvl-template-rows" aria-label="Task templates">
          @for (template of rows(); track template.id) {
            <article class="cvl-line-item" [attr.aria-label]="template.name">
              <cvl-icon name="lucideCopy" />
              <span class="min-w-0">
                <button class="cvl-opener truncate" (click)="ui.openTask(template.id)">{{ template.name }}</button>
              </span>
              <span cvlListMeta="count">{{
                template.subtasks.length ? template.subtasks.length + ' subtasks' : ''
              }}</span>
              <span cvlListMeta="count">{{
                template.attachments.length ? template.attachments.length + ' files' : ''
              }}</span>
              <button
                cvlButton
                variant="outline"
                size="sm"
                cvlTooltip="Creates a task with its own subtasks and files."
                (click)="ui.openTask('new', template.id)"
              >
                Use template
              </button>
              <button
                cvlIconButton="lucideTrash2"
                small
                [attr.aria-label]="'Delete ' + template.name"
                (click)="remove(template)"
              ></button>
            </article>
          }
        </section>
      } @else {
        <div cvlEmptyState class="h-auto grow">
          <cvl-icon name="lucideCopy" size="24" />No task templates yet. Open a saved task and choose Save as template.
        </div>
      }
    </div>
  `,
})
export class TasksTemplatesComponent {
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  readonly #actions = inject(TaskActionsService);

  protected readonly rows = computed(() =>
    this.#engine.templates().toSorted((one, other) => compareNames(one.name, other.name)),
  );

  constructor() {
    // Another window, an agent or another device may save one.
    effect(() => {
      this.#engine.deviceTasks();
      untracked(() => inBackground('Reading the task templates', this.#engine.refreshTemplates()));
    });
  }

  protected remove(template: Task): Promise<boolean> {
    return this.#actions.remove(template, 'template');
  }
}
