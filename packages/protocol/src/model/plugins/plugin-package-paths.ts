// Where a plugin's files lie in the workspace's plugin stores. Whatever could leave the plugin's folder gives null.
import { PluginContributionId, PluginFolderName, pluginPackageRelativePath } from './plugin-ids.ts';

export const pluginPackageRoot = (pluginId: string): string | null =>
  PluginFolderName.safeParse(pluginId).success ? pluginId : null;

/** The store's path for a path that the plugin declares, relative to its own folder. */
export function pluginPackagePath(pluginId: string, declared: string): string | null {
  const root = pluginPackageRoot(pluginId);
  const path = pluginPackageRelativePath(declared);
  return root !== null && path !== null ? `${root}/${path}` : null;
}

/** The same path of the store, if it is one of this plugin's files. */
export function pluginStorePath(pluginId: string, storePath: string): string | null {
  const root = `${pluginId}/`;
  return storePath.startsWith(root) ? pluginPackagePath(pluginId, storePath.slice(root.length)) : null;
}

/** Where a plugin's view keeps its state, in the store of plugin data. */
export function pluginViewStatePath(pluginId: string, viewId: string): string | null {
  const root = pluginPackageRoot(pluginId);
  return root !== null && PluginContributionId.safeParse(viewId).success ? `${root}/views/${viewId}.json` : null;
}
