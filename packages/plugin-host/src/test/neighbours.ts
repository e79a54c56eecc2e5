/*
 * Builds the host side of a plugin from in-memory maps and arrays, so tests need no real
 * workspace, network or AI. The neighbours work on the same collections that are returned beside
 * them, which lets a test seed or inspect them directly. Permissions come from the manifest:
 * `decide`, `networkReach` and watch registration consult the grant, while the workspace methods
 * do not.
 */
import { isMachineryPath, isUnderFolder, type EngineEvent } from '@corvelane/protocol';
import { grantedCapabilitiesOf } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginAiCall, PluginAsk, PluginNeighbours } from '../bridge/neighbours.ts';

/** A workspace in memory, with a grant of what the manifest asks for. */
export function testNeighbours(manifest: PluginManifest, pages: Record<string, string> = {}) {
  const granted = grantedCapabilitiesOf(manifest.permissions ?? {});
  const files = new Map(Object.entries(pages));
  const data = new Map<string, string>();
  const events: EngineEvent[] = [];
  const statuses: string[] = [];
  const ownWrites: string[] = [];
  const watches = new Map<string, unknown>();
  const ledger: PluginAiCall[] = [];
  // Two dots anywhere rule a path out, so `a..b.md` is not content either.
  const isContent = (path: string): boolean => !isMachineryPath(path) && !path.startsWith('.') && !path.includes('..');
  const allows = ({ capability, resource, currentPage }: PluginAsk): boolean => {
    const grant = granted[capability];
    // Without a grant the answer is no; with one and no resource it is yes, as there is no path to
    // check.
    if (!grant || resource === undefined) return grant !== undefined;
    if (typeof grant !== 'object' || !('kind' in grant)) return true;
    // Any kind but `workspace` reaches the current page alone, and even that page has to be
    // content.
    return isContent(resource) && (grant.kind === 'workspace' || resource === currentPage);
  };
  const found = (path: string): string => {
    const text = files.get(path);
    // Carries an absolute path in its words but no `code` property, unlike the failure of
    // `data.read`.
    if (text === undefined) throw new Error(`ENOENT: /home/secret/${path}`);
    return text;
  };
  const neighbours: PluginNeighbours = {
    workspace: {
      read: async (path) => found(path),
      exists: async (path) => files.has(path),
      write: async (_, path, text) => void files.set(path, text),
      delete: async (_, path) => void files.delete(path),
      files: async (folder) => [...files.keys()].filter((path) => folder === '' || isUnderFolder(folder, path)),
      search: async (query, limit) =>
        [...files]
          .filter(([, text]) => text.includes(query))
          .slice(0, limit)
          .map(([path, text]) => ({ path, snippet: text.slice(0, 20) })),
      isContent,
    },
    broker: {
      decide: (ask) => (allows(ask) ? 'allow' : 'deny'),
      // The match is exact and `host` includes a non-default port, so a domain listed without its
      // port does not cover it.
      networkReach: ({ url }) => (granted.network?.domains?.includes(new URL(url).host) ? 'public' : null),
    },
    capabilities: () => granted,
    manifest: async () => manifest,
    secretSetting: (_, name) => (name === 'key' ? 'secret value' : undefined),
    data: {
      // An empty text is still returned, because `??` falls through only when the path is absent.
      read: async (path) => data.get(path) ?? Promise.reject(Object.assign(new Error('none'), { code: 'ENOENT' })),
      writeAtomic: async (path, text) => void data.set(path, text),
    },
    // `big.txt` claims one byte more than 1 MiB (1,048,576) while its text is empty, so only a
    // check of `size` notices it.
    packageFile: async (_, path) =>
      path === 'a.txt'
        ? { size: 3, text: async () => 'abc' }
        : path === 'big.txt'
          ? { size: 1_048_577, text: async () => '' }
          : null,
    fetch: async (url, init, authorize) => {
      if (!authorize(url)) throw permissionDenied('not there');
      // Echoes the request, so a test can read from the body what was passed on.
      return { ok: true, status: 200, bodyText: JSON.stringify({ url, init }) };
    },
    watches: {
      register: async (_, id, spec) => {
        if (!granted.read) throw permissionDenied('no read capability');
        watches.set(id, spec);
      },
      reconcileAfterBoot: async (_, ids) => {
        // Deleting entries while iterating over a Map's keys is allowed in JavaScript and skips
        // none of the rest.
        for (const id of watches.keys()) if (!ids.includes(id)) watches.delete(id);
      },
      notePendingSelfWrite: (_, path, kinds) => void ownWrites.push(`${path}: ${kinds.join()}`),
      clearPendingSelfWrite: (_, path) => void ownWrites.push(`${path}: none`),
    },
    ai: {
      model: async () => ({ modelRef: 'a:b', funding: 'allowance' }),
      prompt: async (_, prompt, __, { modelRef }) => ({ text: `heard: ${prompt}`, costUsd: 0.01, modelRef }),
      check: async () => null,
      record: async (_, calls) => void ledger.push(...calls),
    },
    emit: (event) => void events.push(event),
    emitStatus: (_, sentence) => void statuses.push(sentence),
  };
  return { neighbours, granted, files, data, events, statuses, ownWrites, watches, ledger };
}
