import type { PluginWorkspace } from '@corvelane/plugin-host/bridge/neighbours';
import { isDocumentPath, isPagePath, type Actor } from '@corvelane/protocol';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { isHiddenPath } from '@corvelane/storage';
import { mergedText } from '../../documents/merged-change.ts';
import type { Engine } from '../../engine/engine.ts';
import { BYTES_JUDGED, isText } from '../../formats/is-text.ts';
import { leadsElsewhere } from '../../workspace/real-paths.ts';

const asPlugin = (id: string): Actor => ({ kind: 'plugin', id });

/** Permissions are decided on names, so a link must not give a name another meaning. */
export async function refuseLink(engine: Engine, path: string): Promise<void> {
  if (await leadsElsewhere(engine.files, path)) {
    throw new CvlError(`"${path}" is reached through a link, which plugins do not follow`, 'permission-denied');
  }
}

/** Other programs obey hidden files, some by running what these name. */
export async function refuseChange(engine: Engine, path: string): Promise<void> {
  if (isHiddenPath(path)) throw new CvlError(`"${path}" is hidden, so a plugin cannot change it`, 'permission-denied');
  await refuseLink(engine, path);
}

/** What plugins read and change of a workspace, once they may. `via` names on whose behalf. */
export function workspaceAccess(engine: Engine, via: string): PluginWorkspace {
  /** The history keeps texts alone, so other bytes would be lost for good. */
  async function refuseToReplaceBytes(path: string): Promise<void> {
    if (isDocumentPath(path) || !(await engine.files.exists(path))) return;
    if (isText(await engine.files.readStart(path, BYTES_JUDGED))) return;
    throw new CvlError(`"${path}" holds data that is not text, so a plugin cannot write over it`, 'plugin-error');
  }

  return {
    async read(path) {
      await refuseLink(engine, path);
      return (await engine.pageRead(path)).markdown;
    },
    exists: (path) => engine.files.exists(path),
    async write(pluginId, path, text, known) {
      await refuseChange(engine, path);
      await refuseToReplaceBytes(path);
      const actor = asPlugin(pluginId);
      if (known === undefined || !isPagePath(path)) return engine.fileWrite(path, text, actor, { via });
      // Somebody may have typed since the plugin read the page, and may go on typing now.
      return retryStale(async () => {
        const standing = await engine.pageRead(path).then(
          ({ markdown }) => markdown,
          () => undefined,
        );
        const merged = standing === undefined || standing === known ? text : mergedText(known, standing, text);
        return engine.fileWrite(path, merged, actor, { via, basedOn: standing });
      });
    },
    async delete(pluginId, path) {
      await refuseChange(engine, path);
      const remove = isPagePath(path) ? engine.pageDelete : engine.fileDelete;
      return remove(path, asPlugin(pluginId));
    },
    async files(folder) {
      const entries = await engine.files.walk(folder);
      return entries.filter(({ kind }) => kind === 'file').map(({ path }) => path);
    },
    search: (query, limit) => engine.search(query, limit),
    isContent: (path) => canonicalResource(path) !== null,
  };
}
