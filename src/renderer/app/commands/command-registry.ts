import { computed, DOCUMENT, inject, InjectionToken, Service, type Signal, signal } from '@angular/core';
import { isMachineryPath, isPagePath } from '@corvelane/protocol';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { DeletionService } from '../deletion/deletion-service.ts';
import { EngineService } from '../engine/engine-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { BUILT_IN_COMMANDS, type CommandCondition, type CommandId } from './built-in-commands.ts';
import { chordOf, chordWorksInText, isTextEntryTarget } from './chords.ts';
import { pageActions } from './page-actions.ts';
import { workspaceActions } from './workspace-actions.ts';

export interface AppCommand {
  id: string;
  group: string;
  title: string;
  chord?: string;
  when?: () => boolean;
  /** Reports its own failures. */
  run: () => unknown;
}

export interface PluginCommand {
  pluginId: string;
  id: string;
  title: string;
  run: () => unknown;
}

/** What the enabled plugins add; whoever runs plugins provides it. */
export const PLUGIN_COMMANDS = new InjectionToken<Signal<readonly PluginCommand[]>>('plugin commands', {
  factory: () => signal([]),
});

/** All that a person can run from the palette, a menu or the keyboard. */
@Service()
export class CommandRegistry {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #bridge = inject(BRIDGE);
  readonly #ui = inject(UiStateService);
  readonly #pluginCommands = inject(PLUGIN_COMMANDS);
  readonly #clipboard = inject(DOCUMENT).defaultView!.navigator.clipboard;
  readonly #page = pageActions(this.#engine, this.#ui, inject(DeletionService), inject(ToastService));
  readonly #workspace = workspaceActions(this.#engine, this.#bridge, inject(ToastService));
  readonly #builtIn = this.#builtInCommands();

  readonly all = computed<readonly AppCommand[]>(() => [
    ...this.#builtIn,
    ...this.#pluginCommands().map(({ pluginId, id, title, run }) => ({
      id: `plugin.${pluginId}.${id}`,
      group: 'Plugins',
      title,
      run,
    })),
  ]);
  /** Those whose condition holds now. */
  readonly available = computed(() => this.all().filter(({ when }) => when?.() ?? true));
  /** Newest first. */
  readonly recentIds = this.#settings.recentCommands;

  readonly moveOpenPage = this.#page.moveOpenPage;
  readonly trashOpenPage = this.#page.trashOpenPage;
  readonly reindex = this.#workspace.reindex;
  readonly switchWorkspace = this.#workspace.switchWorkspace;
  readonly backup = this.#workspace.backup;

  run(command: AppCommand): void {
    this.#settings.pushRecentCommand(command.id);
    command.run();
  }

  /** Whether or not the command's condition holds. */
  runById(id: string): void {
    const command = this.all().find((other) => other.id === id);
    if (command) this.run(command);
  }

  /** Runs the command of a key press, once however long the key is held. False leaves the key to the page. */
  dispatch(event: KeyboardEvent): boolean {
    if (event.defaultPrevented) return false;
    const chord = chordOf(event);
    const command = this.available().find((other) => other.chord === chord);
    if (!command || (isTextEntryTarget(event.target) && !chordWorksInText(chord))) return false;
    event.preventDefault();
    if (!event.repeat) this.run(command);
    return true;
  }

  #builtInCommands(): AppCommand[] {
    const actions = this.#actions();
    const conditions = this.#conditions();
    return BUILT_IN_COMMANDS.map((command) => ({
      ...command,
      run: actions[command.id],
      when: 'when' in command ? conditions[command.when] : () => true,
    }));
  }

  #conditions(): Record<CommandCondition, () => boolean> {
    const openPath = (): string | null => (this.#ui.mainView() === 'page' ? this.#engine.openPath() : null);
    const onPathThat = (fits: (path: string) => boolean) => (): boolean => {
      const path = openPath();
      return path !== null && fits(path);
    };
    return {
      canGoBack: this.#ui.canGoBack,
      canGoForward: this.#ui.canGoForward,
      onPage: onPathThat(() => true),
      onMarkdown: onPathThat(isPagePath),
      onContent: onPathThat((path) => !isMachineryPath(path)),
      onOtherFile: onPathThat((path) => !isPagePath(path)),
    };
  }

  #actions(): Record<CommandId, () => unknown> {
    const ui = this.#ui;
    const settings = this.#settings;
    const withOpenPath = (act: (path: string) => unknown) => (): void => {
      const path = this.#engine.openPath();
      if (path !== null) act(path);
    };
    const showTeam = (tab: 'agents' | 'skills') => (): void => {
      ui.teamTab.set(tab);
      void ui.go('team');
    };
    return {
      'go.home': ui.goHome,
      'go.team': () => ui.go('team'),
      'go.tasks': () => ui.go('tasks'),
      'go.inbox': () => ui.go('inbox'),
      'go.integrations': () => ui.goIntegrations(),
      'go.graph': () => ui.go('graph'),
      'go.tags': () => ui.browseTag(),
      'go.trash': () => ui.go('trash'),
      'go.help': () => ui.go('help'),
      'go.back': ui.back,
      'go.forward': ui.forward,

      'page.new': ui.requestNewPage,
      'canvas.new': ui.requestNewCanvas,
      'folder.new': ui.requestNewFolder,
      'page.rename': ui.requestRenameOpenPage,
      'page.move': this.#page.moveOpenPage,
      'page.trash': this.#page.trashOpenPage,
      'page.find': ui.requestFind,
      'page.star': withOpenPath(settings.toggleFavorite),
      'page.copyPath': withOpenPath((path) => this.#clipboard.writeText(path)),
      'page.revealInNavigation': ui.requestRevealOpenPage,
      'page.reveal': withOpenPath((path) => this.#bridge.revealInFinder(path)),
      'page.openExternally': withOpenPath((path) => this.#bridge.openFileExternally(path)),

      'view.sidebar': () => ui.sidebarCollapsed.update((collapsed) => !collapsed),
      'view.panel': ui.toggleRightPanel,
      'view.chat': () => ui.openPanel('chat'),
      'view.outline': () => ui.openPanel('outline'),
      'view.info': () => ui.openPanel('info'),
      'view.history': () => ui.openPanel('history'),

      'team.newChat': () => {
        this.#engine.newChat();
        ui.openPanel('chat');
      },
      'team.newAgent': ui.newAgent,
      'team.newTask': () => ui.openTask('new'),
      'team.newProject': () => ui.openProject('new'),
      'team.agents': showTeam('agents'),
      'team.recurring': () => ui.openTasksView('recurring'),
      'team.skills': showTeam('skills'),

      'search.open': () => ui.searchOpen.set(true),
      'search.reindex': this.#workspace.reindex,

      'theme.change': () => ui.openSettings('appearance'),
      'theme.textBigger': () => settings.setEditorFontSize(settings.editorFontSize() + 1),
      'theme.textSmaller': () => settings.setEditorFontSize(settings.editorFontSize() - 1),

      'workspace.switch': this.#workspace.switchWorkspace,
      'workspace.backup': this.#workspace.backup,
      'workspace.move': () => ui.openSettings('storage'),
      'workspace.import': () => ui.openSettings('import'),

      'settings.open': () => ui.go('settings'),
      'settings.providers': () => ui.openSettings('providers'),
      'settings.shortcuts': () => ui.openSettings('shortcuts'),
    };
  }
}
