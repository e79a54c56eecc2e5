/*
 * Gives the scripts of plugins' skills a mount of the workspace and a way to fetch, both bounded
 * by grants. The mount belongs to a single lender: its id is what the broker judges, and it is the
 * actor of each write. Fetching has no such lender, so each address is tried against the granted
 * plugins in turn. The file list is taken once, when the mount is made, while permissions are
 * asked for at each call.
 */
import { isDocumentPath, type Actor } from '@corvelane/protocol';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import { pluginFetch } from '@corvelane/storage';
import type { Plugins } from '../plugins.ts';
import { refuseChange, refuseLink } from '../running/workspace-access.ts';

interface MountRequest {
  readonly pluginIds: readonly string[];
  readonly runId: string;
  readonly threadId: string;
}

const MOUNT = 'workspace';

/**
 * The workspace for the scripts of plugins' skills, as far as a plugin was granted all of it. The first that may change it
 * lends it, or else the first that may read it. Each access is decided anew.
 */
export async function skillMounts(plugins: Plugins, { pluginIds, runId, threadId }: MountRequest) {
  const lender = await lenderOf(plugins, pluginIds);
  if (!lender) return [];
  const { engine, broker, driver } = plugins;
  const { pluginId, writable } = lender;
  const actor: Actor = { kind: 'plugin', id: pluginId };
  const via = driver.displayName ?? driver.id;
  // A mount lent for reading stays so for its whole life, even if the lender is granted more
  // later. The broker's "ask" counts as a refusal here, since nobody can be asked in the middle of
  // a script.
  const mayEdit = (path: string): boolean =>
    writable && broker.decide({ pluginId, capability: 'edit', resource: path }) === 'allow';
  // The paths and sizes are a snapshot: what is written through the mount later does not show up
  // in them.
  const files = (await engine.files.walk()).filter(
    ({ kind, path }) => kind === 'file' && canonicalResource(path) !== null,
  );

  const mount = {
    name: MOUNT,
    pluginId,
    writable,
    paths: files.map(({ path }) => path),
    sizes: new Map(files.map(({ path, size }) => [path, size])),
    async read(path: string): Promise<Uint8Array> {
      if (broker.decide({ pluginId, capability: 'read', resource: path }) !== 'allow') {
        throw permissionDenied(`plugin "${pluginId}" may not read "${path}"`);
      }
      // The broker has judged the name alone, so this must come before the bytes are read.
      await refuseLink(engine, path);
      return (await engine.fileRead(path)).bytes;
    },
    async write({ path, text, ...change }: { path: string; text: string; propose: boolean; basedOn?: string }) {
      if (!mayEdit(path)) throw permissionDenied(`plugin "${pluginId}" may not edit "${path}"`);
      await refuseChange(engine, path);
      // The ids and `via` come after the spread, so nothing in the request can replace them.
      const { checkpointId } = await engine.fileWrite(path, text, actor, { ...change, runId, threadId, via });
      return { checkpointId, actor };
    },
    async writeBinary({ path, bytes, propose }: { path: string; bytes: Uint8Array; propose: boolean }) {
      if (!mayEdit(path)) throw new Error(`plugin "${pluginId}" may not edit "${path}"`);
      // This must stand before the delete below, or a refused proposal would already have moved
      // the old file to the trash.
      if (propose) {
        throw new Error(
          `plugin "${pluginId}" cannot propose a binary write to "${path}": binary content has no review, so it can only land applied`,
        );
      }
      await refuseChange(engine, path);
      // The history keeps texts alone, so what stands there goes to the trash.
      if (!isDocumentPath(path) && (await engine.files.exists(path))) {
        // Awaited before the write, or it could take away the new bytes instead of the old ones.
        await engine.fileDelete(path, actor, { alwaysTrash: true });
      }
      await engine.fileWriteBinary(path, bytes, actor);
      return { actor };
    },
  };
  return [mount];
}

/**
 * Sorting makes the choice independent of the order in which the ids arrive. If "a" may read the
 * workspace and "b" may edit it, "a" is remembered, the loop goes on, and "b" is returned as
 * writable. If "b" is not enabled, "a" lends the workspace for reading.
 */
async function lenderOf({ grants, trusted }: Plugins, pluginIds: readonly string[]) {
  let reader: string | undefined;
  for (const pluginId of pluginIds.toSorted()) {
    const { read, edit } = grants.grant(pluginId)?.capabilities ?? {};
    // Once a reader is known, only plugins that may edit are still worth loading from the store.
    const isWanted = edit?.kind === 'workspace' || (read?.kind === 'workspace' && reader === undefined);
    // oxlint-disable-next-line no-await-in-loop -- most often the first is the one
    const found = isWanted ? await trusted.read(pluginId) : null;
    if (!found || grants.status(found).code !== 'enabled') continue;
    if (edit?.kind === 'workspace') return { pluginId, writable: true };
    // Reached only through the read grant, since an enabled plugin that may edit has returned
    // above.
    reader = pluginId;
  }
  return reader === undefined ? undefined : { pluginId: reader, writable: false };
}

/** The network of a sandbox with skills of these plugins: what one of them was granted. */
export function skillFetch({ grants, broker }: Plugins, pluginIds: readonly string[]) {
  // Settled once for the sandbox, whereas the broker judges each address anew.
  const granted = pluginIds.filter(
    (id) => grants.disableReason(id) === 'none' && grants.grant(id)?.capabilities.network !== undefined,
  );
  if (granted.length === 0) return undefined;
  const reachOf = (url: string) => {
    // The first plugin with a reach decides how far the request may go; later ones are not asked.
    for (const pluginId of granted) {
      const reach = broker.networkReach({ pluginId, url });
      if (reach) return reach;
    }
    return null;
  };
  return async (
    url: string,
    init: { method?: string; headers?: Record<string, string>; body?: string | Uint8Array; timeoutMs?: number },
  ) => {
    const { timeoutMs, ...sent } = init;
    const answer = await pluginFetch(url, sent, reachOf, { timeoutMs });
    const { status, statusText, headers, bodyBytes: body, url: end } = answer;
    return { status, statusText, headers, body, url: end };
  };
}
