/*
 * Carries out what a plugin asks of the workspace's pages, and tells it which scopes it holds.
 * Calls that name a page check the matching capability before they touch the workspace, while
 * listing and searching look at the read scope and leave out paths that are not content. Creating,
 * saving and deleting all pass through `unwatched`, which announces the change to the watches
 * before making it.
 */
import { errorCode, isPagePath } from '@corvelane/protocol';
import { INVALID_CANVAS, STALE_OVERWRITE, UNSAFE_FILE_NAME } from '@corvelane/protocol/ipc/refusal-codes';
import {
  alreadyExists,
  CvlError,
  errorMessage,
  notFound,
  permissionDenied,
} from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginScope } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginWatchEventKind } from '@corvelane/protocol/model/plugins/plugin-watches';
import type { HostFunctions } from '../host-functions.ts';
import { text, wrongType } from './arguments.ts';
import { assertAllowed, type BridgeContext } from './context.ts';

const MOST_HITS = 50;
/** Refusals in the engine's own words, which help whoever wrote the plugin. */
const TOLD: readonly (string | undefined)[] = [UNSAFE_FILE_NAME, INVALID_CANVAS, STALE_OVERWRITE];

export function workspaceFunctions(context: BridgeContext): HostFunctions {
  const { pluginId, neighbours } = context;
  const { workspace, watches } = neighbours;

  function readScope(): PluginScope {
    const scope = neighbours.capabilities(pluginId)?.read;
    if (!scope) throw permissionDenied(`plugin "${pluginId}" has no read capability`);
    return scope;
  }

  /** The plugin's own watches are not told of what it does itself. */
  async function unwatched(path: string, kinds: PluginWatchEventKind[], change: () => Promise<unknown>): Promise<null> {
    // Must come before the change, as the watches could otherwise notice it before they know whose
    // it is.
    watches.notePendingSelfWrite(pluginId, path, kinds);
    try {
      await change();
      return null;
    } catch (error) {
      // A change that failed may cause no event, and a note left behind could then swallow
      // somebody else's change to the same path.
      watches.clearPendingSelfWrite(pluginId, path);
      // `publishedFailure` hides the message of an error whose code is not meant for plugins, so
      // these few are given one that is. Other errors go on as they are.
      throw TOLD.includes(errorCode(error)) ? new CvlError(errorMessage(error), 'plugin-error') : error;
    }
  }

  const write = (path: string, content: string, exists: boolean, known?: string): Promise<null> =>
    unwatched(path, exists ? ['change'] : ['change', 'create'], () => workspace.write(pluginId, path, content, known));

  return {
    async workspaceOpen([first]) {
      const path = text(first, 'path');
      assertAllowed(context, 'read', `read "${path}"`, path);
      try {
        return { path, text: await workspace.read(path) };
      } catch {
        // Stands for whatever made the read fail. A missing capability is reported as such,
        // because it is checked outside the `try`.
        throw notFound(`page not found: ${path}`);
      }
    },

    async workspaceList([first]) {
      const folder = text(first, 'folder');
      if (folder !== '' && !workspace.isContent(folder))
        throw permissionDenied(`plugin "${pluginId}" may not list "${folder}"`);
      // A scope of only the current page gives an empty list and no error; without a read
      // capability `readScope` throws.
      if (readScope().kind === 'current-page') return [];
      const files = await workspace.files(folder);
      return [...new Set(files.filter((path) => isPagePath(path) && workspace.isContent(path)))];
    },

    async workspaceSearch([first]) {
      const query = text(first, 'query');
      if (readScope().kind === 'current-page') return [];
      const hits = await workspace.search(query, MOST_HITS);
      // Filtered after the search was limited, so hits outside the content use up places and the
      // answer may be shorter than 50. Only these two fields of a hit reach the plugin.
      return hits.filter(({ path }) => workspace.isContent(path)).map(({ path, snippet }) => ({ path, snippet }));
    },

    async workspaceCreate([first, second]) {
      const path = text(first, 'path');
      const content = text(second, 'content');
      assertAllowed(context, 'edit', `edit "${path}"`, path);
      if (await workspace.exists(path)) throw alreadyExists(`page already exists: ${path}`);
      return write(path, content, false);
    },

    async workspaceSave([first, second, third]) {
      const path = text(first, 'path');
      const content = text(second, 'text');
      // Anything but a string counts as not given, and the page is then written without a known
      // text to compare.
      const known = typeof third === 'string' ? third : undefined;
      assertAllowed(context, 'edit', `edit "${path}"`, path);
      return write(path, content, await workspace.exists(path), known);
    },

    async workspaceDelete([first]) {
      const path = text(first, 'path');
      assertAllowed(context, 'delete', `delete "${path}"`, path);
      if (!(await workspace.exists(path))) throw notFound(`page not found: ${path}`);
      return unwatched(path, ['delete'], () => workspace.delete(pluginId, path));
    },

    async permissionsScope([first]) {
      const capability = text(first, 'capability');
      if (capability !== 'read' && capability !== 'edit' && capability !== 'delete')
        throw wrongType('capability must be read, edit, or delete');
      // Null means that the capability is not granted, so a plugin can ask before it tries.
      return neighbours.capabilities(pluginId)?.[capability] ?? null;
    },
  };
}
