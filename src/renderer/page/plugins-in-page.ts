import { InjectionToken, type Signal, signal } from '@angular/core';

interface PluginCommand {
  pluginId: string;
  command: string;
  title: string;
}

/** A plugin's way to show a file. */
export interface PluginFileView {
  pluginId: string;
  viewId: string;
  title: string;
  icon: string;
}

/** What the enabled plugins put into and around the panes. */
interface PluginsInPage {
  viewForFile(path: string): PluginFileView | null;
  /** The entries of a right click's menu. */
  menus(place: 'editor-context' | 'file-context'): readonly PluginCommand[];
  readonly toolbar: Signal<readonly (PluginCommand & { icon: string })[]>;
  invoke(pluginId: string, command: string): unknown;
}

/** Whoever runs plugins provides it. */
export const PLUGINS_IN_PAGE = new InjectionToken<PluginsInPage>('plugins in the panes', {
  factory: () => ({ viewForFile: () => null, menus: () => [], toolbar: signal([]), invoke: () => {} }),
});
