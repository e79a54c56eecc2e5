import type { UiSettings } from '@corvelane/protocol';
import type { MenuState } from '@corvelane/shared/bridge/window';
import { type MenuAction, menuTargetItems, menuTargetOf, type TargetItem } from '@corvelane/shared/menu-template';
import type { EditorMode } from '../sessions/editor-session-service.ts';

/** All of the window that the menu's items depend on. */
export interface MenuContext {
  /** The window is past the first start. */
  ready: boolean;
  availableCommands: ReadonlySet<string>;
  onMarkdown: boolean;
  canEdit: boolean;
  hasOpenTab: boolean;
  mode: EditorMode;
  sidebarOpen: boolean;
  rightPanelOpen: boolean;
  panelTab: string;
  starred: boolean;
  tasksView: UiSettings['tasksView'];
  chatBusy: boolean;
  canPauseRoutines: boolean;
  canResumeRoutines: boolean;
  taskActions: ReadonlySet<string>;
}

type Rule = (context: MenuContext) => boolean;
type ItemState = MenuState[string];

const ready: Rule = (context) => context.ready;
const always: Rule = () => true;
const readyAnd =
  (also: Rule): Rule =>
  (context) =>
    context.ready && also(context);
const hasOpenTab: Rule = (context) => context.hasOpenTab;
const onMarkdown: Rule = (context) => context.onMarkdown;
const allowedByTask = (action: string): Rule => readyAnd(({ taskActions }) => taskActions.has(action));

const ACTION_ENABLED: Record<MenuAction, Rule> = {
  checkForUpdates: always,
  openLogs: always,
  copyDiagnostics: always,
  reportProblem: always,
  privacyPolicy: always,
  termsOfService: always,
  debugInfo: ready,
  newSkill: ready,
  showRoutines: ready,
  showSchedule: ready,
  tasksBoard: ready,
  tasksList: ready,
  tasksRecurring: ready,
  tasksProjects: ready,
  tasksSchedule: ready,
  closeTab: hasOpenTab,
  splitRight: hasOpenTab,
  undo: ready,
  redo: ready,
  stopChat: readyAnd(({ chatBusy }) => chatBusy),
  pauseRoutines: readyAnd(({ canPauseRoutines }) => canPauseRoutines),
  resumeRoutines: readyAnd(({ canResumeRoutines }) => canResumeRoutines),
  taskMarkDone: allowedByTask('taskMarkDone'),
  taskRunNow: allowedByTask('taskRunNow'),
  taskStopRun: allowedByTask('taskStopRun'),
  taskDelete: allowedByTask('taskDelete'),
  writeMode: onMarkdown,
  sourceMode: onMarkdown,
  readMode: onMarkdown,
};

const inView =
  (view: UiSettings['tasksView']): Rule =>
  (context) =>
    context.tasksView === view;
const inMode =
  (mode: EditorMode): Rule =>
  (context) =>
    context.hasOpenTab && context.mode === mode;
const inPanel =
  (tab: string): Rule =>
  (context) =>
    context.rightPanelOpen && context.panelTab === tab;

const TICKED: Readonly<Record<string, Rule>> = {
  'view.sidebar': ({ sidebarOpen }) => sidebarOpen,
  'view.panel': ({ rightPanelOpen }) => rightPanelOpen,
  'page.star': ({ starred }) => starred,
  'view.chat': inPanel('chat'),
  'view.outline': inPanel('outline'),
  'view.info': inPanel('info'),
  'view.history': inPanel('history'),
  'action:tasksBoard': inView('board'),
  'action:tasksList': inView('list'),
  'action:tasksRecurring': inView('recurring'),
  'action:tasksProjects': inView('projects'),
  'action:tasksSchedule': inView('schedule'),
  'action:writeMode': inMode('write'),
  'action:sourceMode': inMode('source'),
  'action:readMode': inMode('read'),
};

/** Which items can be chosen now, and which are ticked: all of them, by their targets. */
export const menuItemStates = (context: MenuContext): MenuState =>
  Object.fromEntries(
    menuTargetItems.map((item): [string, ItemState] => {
      const target = menuTargetOf(item);
      return [target, { enabled: isEnabled(item, context), checked: TICKED[target]?.(context) ?? false }];
    }),
  );

function isEnabled(item: TargetItem, context: MenuContext): boolean {
  switch (item.kind) {
    case 'command':
      return context.ready && context.availableCommands.has(item.id);
    case 'format':
      return context.canEdit;
    case 'action':
      return ACTION_ENABLED[item.action](context);
  }
}
