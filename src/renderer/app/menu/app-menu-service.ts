import { computed, effect, inject, Service, signal } from '@angular/core';
import { isPagePath, ownEntry } from '@corvelane/protocol';
import { parseMenuTarget } from '@corvelane/shared/menu-template';
import { DialogHold } from '../../ui/overlays/dialog-hold.ts';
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
import { MENU_ACTIONS, type MenuContext, type MenuReach } from './menu-actions.ts';
import { menuItemStates } from './menu-states.ts';
import { routineActions } from './routine-actions.ts';
import { TaskMenuRegistry } from './task-menu-registry.ts';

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
  readonly #dialog = inject(DialogHold);
  readonly #routines = routineActions(this.#engine, this.#toast);
  readonly #help = helpActions(this.#bridge, this.#toast, inject(UpdatesService));
  readonly #reach: MenuReach = {
    ui: this.#ui,
    editor: editorActions(this.#session, this.#panes, inject(NavigationService), this.#ui, this.#bridge),
    help: this.#help,
    routines: this.#routines,
    task: this.#tasks.current,
    stopReply: () =>
      this.#engine.cancelActiveRun().catch((error: unknown) => {
        console.error('a reply could not be stopped', error);
        this.#toast.error('The reply could not be stopped.');
      }),
  };

  /** Whether the window is past the first start. */
  readonly active = signal(false);

  readonly context = computed<MenuContext>(() => {
    const path = this.#engine.openPath();
    const onMarkdown =
      this.#ui.mainView() === 'page' && path !== null && isPagePath(path) && this.#session.activeIslandId() !== null;
    return {
      ready: this.active(),
      held: this.#dialog.active(),
      availableCommands: new Set(this.#commands.available().map(({ id }) => id)),
      tickedCommands: new Set(this.#commands.ticked().map(({ id }) => id)),
      onMarkdown,
      canEdit: onMarkdown && this.#session.mode() !== 'read',
      hasOpenTab: this.#panes.activePath() !== null,
      mode: this.#session.mode(),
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
    if (!ownEntry(menuItemStates(this.context()), target)?.enabled) return;
    const item = parseMenuTarget(target);
    if (item.kind === 'command') {
      this.#commands.runById(item.id);
    } else if (item.kind === 'action') {
      ownEntry(MENU_ACTIONS, item.action)?.run(this.#reach);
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
}
