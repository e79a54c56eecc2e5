import { computed, effect, inject, Service, signal } from '@angular/core';
import { isPagePath } from '@corvelane/protocol';
import { type MenuAction, parseMenuTarget } from '@corvelane/shared/menu-template';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { CommandRegistry } from '../commands/command-registry.ts';
import { EngineService } from '../engine/engine-service.ts';
import { NavigationService } from '../navigation/navigation-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { EditorWorkspaceService } from '../panes/editor-workspace-service.ts';
import { EditorSessionService } from '../sessions/editor-session-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { UpdatesService } from '../updates/updates-service.ts';
import { editorActions } from './editor-actions.ts';
import { helpActions } from './help-actions.ts';
import { type MenuContext, menuItemStates } from './menu-states.ts';
import { routineActions } from './routine-actions.ts';
import { TaskMenuRegistry } from './task-menu-registry.ts';

/** They help where there is no workspace yet, or none any more. */
const ALWAYS: ReadonlySet<string> = new Set<MenuAction>([
  'checkForUpdates',
  'openLogs',
  'copyDiagnostics',
  'reportProblem',
  'privacyPolicy',
  'termsOfService',
]);

/** Tells the shell what the application menu offers at each moment, and does what is chosen there. */
@Service()
export class AppMenuService {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #commands = inject(CommandRegistry);
  readonly #ui = inject(UiStateService);
  readonly #settings = inject(SettingsService);
  readonly #session = inject(EditorSessionService);
  readonly #panes = inject(EditorWorkspaceService);
  readonly #tasks = inject(TaskMenuRegistry);
  readonly #toast = inject(ToastService);
  readonly #routines = routineActions(this.#engine, this.#toast);
  readonly #help = helpActions(this.#bridge, this.#toast, inject(UpdatesService));
  readonly #actions = this.#allActions();

  /** Whether the window is past the first start. */
  readonly active = signal(false);

  readonly context = computed<MenuContext>(() => {
    const path = this.#engine.openPath();
    const onMarkdown =
      this.#ui.mainView() === 'page' && path !== null && isPagePath(path) && this.#session.activeIslandId() !== null;
    return {
      ready: this.active(),
      availableCommands: new Set(this.#commands.available().map(({ id }) => id)),
      onMarkdown,
      canEdit: onMarkdown && this.#session.mode() !== 'read',
      hasOpenTab: this.#panes.activePath() !== null,
      mode: this.#session.mode(),
      sidebarOpen: !this.#ui.sidebarCollapsed(),
      rightPanelOpen: this.#ui.rightPanelOpen(),
      panelTab: this.#ui.rightPanelTab(),
      starred: path !== null && this.#settings.favorites().includes(path),
      tasksView: this.#settings.tasksView(),
      chatBusy: this.#engine.chat.busy(),
      canPauseRoutines: this.#routines.some(true),
      canResumeRoutines: this.#routines.some(false),
      taskActions: this.#taskActions(),
    };
  });

  readonly checkForUpdates = this.#help.checkForUpdates;
  readonly reportProblem = this.#help.reportProblem;

  constructor() {
    this.#bridge.onMenuInvoke((target) => this.invoke(target));
    effect(() => this.#bridge.sendMenuState(menuItemStates(this.context())));
  }

  /** What cannot be done now is ignored: the menu may have been drawn a moment earlier. */
  invoke(target: string): void {
    const item = parseMenuTarget(target);
    if (!this.active() && !(item.kind === 'action' && ALWAYS.has(item.action))) return;
    if (item.kind === 'command') {
      const command = this.#commands.available().find(({ id }) => id === item.id);
      if (command) this.#commands.run(command);
    } else if (item.kind === 'action') {
      if (Object.hasOwn(this.#actions, item.action)) this.#actions[item.action as MenuAction]();
    } else {
      const pane = this.#session.activeIslandId();
      if (pane !== null) this.#session.run(pane, item.action);
    }
  }

  #taskActions(): ReadonlySet<string> {
    const page = this.#tasks.current();
    const allowed = {
      taskMarkDone: page?.canMarkDone(),
      taskRunNow: page?.canRunNow(),
      taskStopRun: page?.canStopRun(),
      taskDelete: page?.canDelete(),
    };
    return new Set(Object.entries(allowed).flatMap(([action, isAllowed]) => (isAllowed ? [action] : [])));
  }

  #allActions(): Record<MenuAction, () => unknown> {
    const ui = this.#ui;
    const showTeam = (tab: 'routines' | 'schedule') => () => {
      ui.teamTab.set(tab);
      return ui.go('team');
    };
    return {
      ...this.#help,
      ...editorActions(this.#session, this.#panes, inject(NavigationService), ui, this.#bridge),
      stopChat: () =>
        this.#engine.cancelActiveRun().catch((error: unknown) => {
          console.error('a reply could not be stopped', error);
          this.#toast.error('The reply could not be stopped.');
        }),
      newSkill: () => ui.openSkill(null),
      showRoutines: showTeam('routines'),
      showSchedule: showTeam('schedule'),
      pauseRoutines: () => this.#routines.setAll(false),
      resumeRoutines: () => this.#routines.setAll(true),
      tasksBoard: () => ui.openTasksView('board'),
      tasksList: () => ui.openTasksView('list'),
      tasksRecurring: () => ui.openTasksView('recurring'),
      tasksProjects: () => ui.openTasksView('projects'),
      tasksSchedule: () => ui.openTasksView('schedule'),
      taskMarkDone: () => this.#tasks.current()?.markDone(),
      taskRunNow: () => this.#tasks.current()?.runNow(),
      taskStopRun: () => this.#tasks.current()?.stopRun(),
      taskDelete: () => this.#tasks.current()?.remove(),
    };
  }
}
