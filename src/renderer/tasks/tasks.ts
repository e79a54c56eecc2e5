import { Component, computed, inject } from '@angular/core';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { shownTaskView } from '../app/navigation/task-views.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { ScheduleComponent } from '../parts/work/calendar/schedule.ts';
import { Button } from '../ui/controls/button.ts';
import { Icon } from '../ui/icons/icon.ts';
import { TasksBoardComponent } from './board/board.ts';
import { TasksListComponent } from './list/tasks-list.ts';
import { ProjectsViewComponent } from './projects/projects-view.ts';
import { TasksRecurringComponent } from './recurring/tasks-recurring.ts';

/** All work that goes on without the person, in the view chosen last. */
@Component({
  selector: 'cvl-tasks',
  imports: [
    Button,
    Icon,
    ProjectsViewComponent,
    ScheduleComponent,
    TasksBoardComponent,
    TasksListComponent,
    TasksRecurringComponent,
  ],
  template: `
    <h1 class="sr-only">Tasks</h1>
    @switch (view()) {
      @case ('list') {
        <cvl-tasks-list />
      }
      @case ('recurring') {
        <cvl-tasks-recurring />
      }
      @case ('projects') {
        <cvl-projects-view />
      }
      @case ('schedule') {
        <cvl-schedule>
          <button cvlButton (click)="ui.openTask('new')"><cvl-icon name="lucidePlus" size="12" />New task</button>
        </cvl-schedule>
      }
      @default {
        <div class="cvl-tasks-bar">
          <button cvlButton (click)="ui.openTask('new')"><cvl-icon name="lucidePlus" size="12" />New task</button>
        </div>
        <cvl-tasks-board />
      }
    }
  `,
})
export class TasksComponent {
  protected readonly ui = inject(UiStateService);
  readonly #settings = inject(SettingsService);
  protected readonly view = computed(() => shownTaskView(this.#settings.tasksView()));

  constructor() {
    inBackground('Reading the tasks', inject(EngineService).refreshTasks());
  }
}
