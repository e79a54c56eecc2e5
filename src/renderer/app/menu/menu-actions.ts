import type { UiSettings } from '@corvelane/protocol';
import type { MenuAction } from '@corvelane/shared/menu-template';
import { hasTaskView } from '../navigation/task-views.ts';
import type { UiStateService } from '../navigation/ui-state-service.ts';
import type { EditorMode } from '../sessions/editor-session-service.ts';
import type { editorActions } from './editor-actions.ts';
import type { helpActions } from './help-actions.ts';
import type { routineActions } from './routine-actions.ts';
import type { TaskMenu } from './task-menu-registry.ts';

/** All of the window that the menu's items depend on. */
export interface MenuContext {
  /** The window is past the first start. */
  ready: boolean;
  /** A dialog is open, so that what lies beneath is out of reach. */
  held: boolean;
  availableCommands: ReadonlySet<string>;
  tickedCommands: ReadonlySet<string>;
  onMarkdown: boolean;
  canEdit: boolean;
  hasOpenTab: boolean;
  mode: EditorMode;
  tasksView: UiSettings['tasksView'];
  chatBusy: boolean;
  canPauseRoutines: boolean;
  canResumeRoutines: boolean;
  taskActions: ReadonlySet<string>;
}

/** What the menu's items work with. */
export interface MenuReach {
  readonly ui: UiStateService;
  readonly editor: ReturnType<typeof editorActions>;
  readonly help: ReturnType<typeof helpActions>;
  readonly routines: ReturnType<typeof routineActions>;
  /** The open task page. */
  readonly task: () => TaskMenu | null;
  readonly stopReply: () => unknown;
}

type Rule = (context: MenuContext) => boolean;

interface Action {
  /** When it can be chosen. */
  readonly when: Rule;
  readonly ticked?: Rule;
  readonly run: (reach: MenuReach) => unknown;
  /** Whether it works in an open dialog as well. */
  readonly inDialogs?: true;
}

/** It helps where there is no workspace yet, or none any more. */
export const always: Rule = () => true;
const ready: Rule = (context) => context.ready;
const readyAnd =
  (also: Rule): Rule =>
  (context) =>
    context.ready && also(context);
const hasOpenTab: Rule = (context) => context.hasOpenTab;

const showTeam = (tab: 'routines' | 'schedule'): Action => ({
  when: ready,
  run({ ui }) {
    ui.teamTab.set(tab);
    return ui.go('team');
  },
});
const showTasks = (view: UiSettings['tasksView']): Action => ({
  when: readyAnd(() => hasTaskView(view)),
  ticked: ({ tasksView }) => tasksView === view,
  run: ({ ui }) => ui.openTasksView(view),
});
const inMode = (mode: EditorMode, run: Action['run']): Action => ({
  when: ({ onMarkdown }) => onMarkdown,
  ticked: (context) => context.hasOpenTab && context.mode === mode,
  run,
});
const onTask = (action: string, run: (task: TaskMenu) => void): Action => ({
  when: readyAnd(({ taskActions }) => taskActions.has(action)),
  run({ task }) {
    const open = task();
    if (open) run(open);
  },
});

/** Every item that only the application menu has. Its name and keys are in the menu's template. */
export const MENU_ACTIONS: Readonly<Record<MenuAction, Action>> = {
  checkForUpdates: { when: always, run: ({ help }) => help.checkForUpdates() },
  openLogs: { when: always, run: ({ help }) => help.openLogs() },
  copyDiagnostics: { when: always, run: ({ help }) => help.copyDiagnostics() },
  reportProblem: { when: always, run: ({ help }) => help.reportProblem() },
  privacyPolicy: { when: always, run: ({ help }) => help.privacyPolicy() },
  termsOfService: { when: always, run: ({ help }) => help.termsOfService() },
  debugInfo: { when: ready, run: ({ help }) => help.debugInfo() },

  closeTab: { when: hasOpenTab, run: ({ editor }) => editor.closeTab() },
  splitRight: { when: hasOpenTab, run: ({ editor }) => editor.splitRight() },
  undo: { when: ready, inDialogs: true, run: ({ editor }) => editor.undo() },
  redo: { when: ready, inDialogs: true, run: ({ editor }) => editor.redo() },
  writeMode: inMode('write', ({ editor }) => editor.writeMode()),
  sourceMode: inMode('source', ({ editor }) => editor.sourceMode()),
  readMode: inMode('read', ({ editor }) => editor.readMode()),

  stopChat: { when: readyAnd(({ chatBusy }) => chatBusy), run: ({ stopReply }) => stopReply() },
  newSkill: { when: ready, run: ({ ui }) => ui.openSkill(null) },
  showRoutines: showTeam('routines'),
  showSchedule: showTeam('schedule'),
  pauseRoutines: {
    when: readyAnd(({ canPauseRoutines }) => canPauseRoutines),
    run: ({ routines }) => routines.setAll(false),
  },
  resumeRoutines: {
    when: readyAnd(({ canResumeRoutines }) => canResumeRoutines),
    run: ({ routines }) => routines.setAll(true),
  },

  tasksBoard: showTasks('board'),
  tasksList: showTasks('list'),
  tasksRecurring: showTasks('recurring'),
  tasksProjects: showTasks('projects'),
  tasksSchedule: showTasks('schedule'),
  taskMarkDone: onTask('taskMarkDone', (task) => task.markDone()),
  taskRunNow: onTask('taskRunNow', (task) => task.runNow()),
  taskStopRun: onTask('taskStopRun', (task) => task.stopRun()),
  taskDelete: onTask('taskDelete', (task) => task.remove()),
};
