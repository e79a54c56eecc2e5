import type { UiSettings } from '@corvelane/protocol';

type TaskView = UiSettings['tasksView'];

/** The views of the tasks screen, in the order of their tabs. */
export const TASK_VIEWS: readonly { value: TaskView; label: string; icon: string }[] = [
  { value: 'board', label: 'Board', icon: 'lucideKanban' },
  { value: 'list', label: 'List', icon: 'lucideList' },
  { value: 'recurring', label: 'Recurring', icon: 'lucideRepeat' },
  { value: 'projects', label: 'Projects', icon: 'lucideTarget' },
  { value: 'schedule', label: 'Schedule', icon: 'lucideCalendar' },
];

export const hasTaskView = (view: TaskView): boolean => TASK_VIEWS.some(({ value }) => value === view);

/** The one that is shown where this one was chosen last. */
export const shownTaskView = (view: TaskView): TaskView => (hasTaskView(view) ? view : 'board');
