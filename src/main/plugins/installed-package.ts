import { TrustedPluginStore } from '@corvelane/core/plugins/packages/plugin-store';
import { appFolder, PLUGINS_FOLDER } from '@corvelane/core/workspace/app-folder';
import type { PluginGrantEntry } from '@corvelane/protocol/model/plugins/plugin-grants';
import { FolderStore } from '@corvelane/storage/folder-store';

/** What an approval has to say of the package that is installed now, whatever the window believes. */
export async function approvedFacts(
  workspace: string,
  pluginId: string,
): Promise<{ fingerprint: string } & Pick<PluginGrantEntry, 'editsWhileTyping'>> {
  const found = await new TrustedPluginStore(new FolderStore(appFolder(workspace, PLUGINS_FOLDER))).read(pluginId);
  const fingerprint = found?.fingerprint;
  if (fingerprint === undefined) {
    throw new Error(`cannot grant plugin "${pluginId}": ${found?.error ?? 'it is not installed'}`);
  }
  return { fingerprint, ...(found?.manifest?.extension?.editor !== undefined && { editsWhileTyping: true }) };
}
