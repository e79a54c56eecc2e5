import { stat } from 'node:fs/promises';
import { pluginPackageRoot } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import type { PluginPackageFile } from '@corvelane/plugin-host/bridge/neighbours';
import type { FolderStore } from '@corvelane/storage';
import { resolveInsideRoot } from '../../workspace/real-paths.ts';

/** A file of a plugin's own package, every link followed; nothing when it is not there or lies elsewhere. */
export async function packageFile(
  packages: FolderStore,
  pluginId: string,
  path: string,
): Promise<PluginPackageFile | null> {
  const name = pluginPackageRoot(pluginId);
  if (name === null) return null;
  const place = await resolveInsideRoot(packages.abs(name), path).catch(() => null);
  const found = place === null ? null : await stat(place).catch(() => null);
  return found && { size: found.size, text: () => packages.read(`${name}/${path}`) };
}
