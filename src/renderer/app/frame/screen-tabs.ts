import { Component, computed, inject } from '@angular/core';
import { isActive, Router } from '@angular/router';
import type { UiSettings } from '@corvelane/protocol';
import { TopTabsComponent } from '../../ui/tabs/top-tabs.ts';
import { EngineService } from '../engine/engine-service.ts';
import { shownTaskView, TASK_VIEWS } from '../navigation/task-views.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { SettingsService } from '../settings/settings-service.ts';

/** The tabs of the screens that have several views. */
@Component({
  selector: 'cvl-screen-tabs',
  imports: [TopTabsComponent],
  host: { class: 'contents' },
  template: `
    @switch (ui.mainView()) {
      @case ('team') {
        <cvl-top-tabs
          ariaLabel="Team views"
          [tabs]="teamTabs()"
          [value]="ui.teamTab()"
          (valueChange)="ui.teamTab.set($any($event))"
        />
      }
      @case ('tasks') {
        <cvl-top-tabs
          ariaLabel="Task views"
          [tabs]="tasksTabs"
          [value]="tasksTabValue()"
          (valueChange)="ui.openTasksView($any($event))"
        />
      }
    }
  `,
})
export class ScreenTabs {
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #onTasks = isActive('/tasks', inject(Router));
  protected readonly tasksTabs = TASK_VIEWS;
  protected readonly teamTabs = computed(() => {
    const personas = this.#engine.personas();
    return [
      { value: 'agents', label: 'Agents', icon: 'lucideUsers', count: personas.length },
      {
        value: 'routines',
        label: 'Routines',
        icon: 'lucideZap',
        count: personas.filter(({ routine }) => routine).length,
      },
      { value: 'skills', label: 'Skills', icon: 'lucideSparkles', count: this.#engine.skills().length },
      { value: 'schedule', label: 'Schedule', icon: 'lucideCalendar' },
    ];
  });
  /** The templates of tasks are shown under the same tabs, but are none of them. */
  protected readonly tasksTabValue = computed((): UiSettings['tasksView'] | null =>
    this.#onTasks() ? shownTaskView(this.#settings.tasksView()) : null,
  );
}
