import { computed, DOCUMENT, inject, InjectionToken, Service, type Signal, signal } from '@angular/core';
import { chordOf } from '@corvelane/protocol/util/chord';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { DeletionService } from '../deletion/deletion-service.ts';
import { EngineService } from '../engine/engine-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { BUILT_IN_COMMANDS, type BuiltInCommand, type CommandReach } from './built-in-commands.ts';
import { chordWorksInText, isTextEntryTarget } from './chords.ts';
import { pageActions } from './page-actions.ts';
import { workspaceActions } from './workspace-actions.ts';

export interface AppCommand {
  id: string;
  group: string;
  title: string;
  chord?: string;
  when?: () => boolean;
  ticked?: () => boolean;
  /** Reports its own failures. */
  run: () => unknown;
}

interface PluginCommand {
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
  readonly #page = pageActions(this.#engine, this.#ui, inject(DeletionService));
  readonly #workspace = workspaceActions(this.#engine, this.#bridge, inject(ToastService));
  readonly #reach: CommandReach = {
    ui: this.#ui,
    engine: this.#engine,
    settings: this.#settings,
    bridge: this.#bridge,
    clipboard: inject(DOCUMENT).defaultView!.navigator.clipboard,
    page: this.#page,
    workspace: this.#workspace,
  };
  readonly #builtIn = BUILT_IN_COMMANDS.map(({ when, ticked, run, ...command }: BuiltInCommand): AppCommand => ({
    ...command,
    when: () => when?.(this.#reach) ?? true,
    ticked: () => ticked?.(this.#reach) ?? false,
    run: () => run(this.#reach),
  }));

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
  readonly ticked = computed(() => this.all().filter(({ ticked }) => ticked?.()));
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
}
