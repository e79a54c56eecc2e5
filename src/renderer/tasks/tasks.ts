import { Component, computed, inject } from '@angular/core';
import { inBackground } from '../app/engine/connection/reads.ts';
import { EngineService } from '../app/engine/engine-service.ts';
import { shownTaskView } from '../app/navigation/task-views.ts';
import { SettingsService } from '../app/settings/settings-service.ts';
import { ScheduleComponent } from '../parts/work/calendar/schedule.ts';
import { BeginTaskComponent } from './begin-task.ts';
import { TasksBoardComponent } from './board/board.ts';
import { TasksListComponent } from './list/tasks-list.ts';
import { ProjectsViewComponent } from './projects-view.ts';
import { TasksRecurringComponent } from './tasks-recurring.ts';

/** All work that goes on without the person, in the view chosen last. */
@Component({
  selector: 'cvl-tasks',
  imports: [
    BeginTaskComponent,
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
          <cvl-begin-task />
        </cvl-schedule>
      }
      @default {
        <div class="cvl-tasks-bar">
          <cvl-begin-task />
        </div>
        <cvl-tasks-board />
      }
    }
  `,
})
export class TasksComponent {
  readonly #settings = inject(SettingsService);
  protected readonly view = computed(() => shownTaskView(this.#settings.tasksView()));

  constructor() {
    inBackground('Reading the tasks', inject(EngineService).refreshTasks());
  }
}
