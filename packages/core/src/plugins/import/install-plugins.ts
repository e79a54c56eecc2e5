import { capGuard, type FolderStore } from '@corvelane/storage';
import { installPackage } from './install-package.ts';
import type { PluginImportPreview } from './preview-plugins.ts';

/** Installs the chosen plugins of a preview and answers their names. One that fails leaves those before it installed. */
export async function installPlugins(
  { packages }: PluginImportPreview,
  chosen: readonly string[],
  store: FolderStore,
): Promise<string[]> {
  const count = capGuard('folder');
  const installed: string[] = [];
  for (const { entry, files } of packages) {
    if (entry.error !== undefined || !chosen.includes(entry.id) || installed.includes(entry.id)) continue;
    // oxlint-disable-next-line no-await-in-loop -- the limits count them all together
    await installPackage(store, entry.id, files, count);
    installed.push(entry.id);
  }
  return installed;
}
