import { InjectionToken, type Signal, signal } from '@angular/core';

/** A plugin's command that a message can be: "/token and the words for it". */
export interface PluginSlashCommand {
  pluginId: string;
  command: string;
  token: string;
  title: string;
}

interface PluginsInChat {
  readonly slash: Signal<readonly PluginSlashCommand[]>;
  /** Tells the person itself when it fails. */
  invoke(pluginId: string, command: string, args: { text: string }): unknown;
}

/** Whoever runs plugins provides it. */
export const PLUGINS_IN_CHAT = new InjectionToken<PluginsInChat>('plugins in the chat', {
  factory: () => ({ slash: signal([]), invoke: () => {} }),
});
