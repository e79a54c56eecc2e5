import { InjectionToken } from '@angular/core';

export interface TreeDecoration {
  /** An icon of the application, by its export name. */
  icon?: string;
  color?: string;
}

/** What the enabled plugins add to the file tree. */
interface PluginsInTree {
  treeDecoration(path: string): TreeDecoration | null;
  /** Entries at the end of every row's menu. */
  menus(place: 'tree-context'): readonly { pluginId: string; command: string; title: string }[];
  invoke(pluginId: string, command: string): unknown;
}

/** Whoever runs plugins provides it. */
export const PLUGINS_IN_TREE = new InjectionToken<PluginsInTree>('plugins in the file tree', {
  factory: () => ({ treeDecoration: () => null, menus: () => [], invoke: () => {} }),
});
