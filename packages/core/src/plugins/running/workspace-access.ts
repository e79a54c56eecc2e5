import { isDocumentPath, isPagePath, type Actor } from '@corvelane/protocol';
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginWorkspace } from '@corvelane/plugin-host/bridge/neighbours';
import type { Engine } from '../../engine/engine.ts';
import { BYTES_JUDGED, isText } from '../../formats/is-text.ts';
import { canonicalResource } from '../../workspace/resources.ts';

const asPlugin = (id: string): Actor => ({ kind: 'plugin', id });

/** What plugins read and change of a workspace, once they may. `via` names on whose behalf. */
export function workspaceAccess(engine: Engine, via: string): PluginWorkspace {
  /** The history keeps texts alone, so other bytes would be lost for good. */
  async function refuseToReplaceBytes(path: string): Promise<void> {
    if (isDocumentPath(path) || !(await engine.files.exists(path))) return;
    if (isText(await engine.files.readStart(path, BYTES_JUDGED))) return;
    throw new CvlError(`"${path}" holds data that is not text, so a plugin cannot write over it`, 'plugin-error');
  }

  return {
    read: async (path) => (await engine.pageRead(path)).markdown,
    exists: (path) => engine.files.exists(path),
    async write(pluginId, path, text) {
      await refuseToReplaceBytes(path);
      await engine.fileWrite(path, text, asPlugin(pluginId), { via });
    },
    delete: (pluginId, path) =>
      isPagePath(path) ? engine.pageDelete(path, asPlugin(pluginId)) : engine.fileDelete(path, asPlugin(pluginId)),
    async files(folder) {
      const entries = await engine.files.walk(folder);
      return entries.filter(({ kind }) => kind === 'file').map(({ path }) => path);
    },
    search: (query, limit) => engine.search(query, limit),
    isContent: (path) => canonicalResource(path) !== null,
  };
}
