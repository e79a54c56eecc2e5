import { isMachineryPath, isPagePath, isUnderFolder } from '@corvelane/protocol';
import { BRIDGE_LIMITS, BRIDGE_REFUSALS } from '@corvelane/protocol/model/pages/artifacts';
import { PluginExportArgs } from '@corvelane/protocol/model/plugins/plugin-grants';
import type { Engine } from '../../app/engine/engine.ts';
import { checkFetch, fetchOptions, type ReachableHosts } from './frame-fetch.ts';
import type { ArtifactAccess } from './artifact-access.ts';
import type { KeptState } from './kept-state.ts';
import { forFrame, refuse } from './refusals.ts';
import { scopedParts, withinScopes } from './scopes.ts';
import type { WatchedPages } from './watched-pages.ts';

/** What one frame may reach. The lists are read at each call, since the person may change them meanwhile. */
export interface FrameAccess extends ReachableHosts {
  /** The artifact's path, or the plugin's and the view's ids: who the frame's changes and requests come from. */
  via: string;
  scopes: () => readonly string[];
  /** What a plugin's view is there to show: the one file that it may read and write though it is no page. */
  file?: string | null;
  state: KeptState;
  /** Only a plugin's view may call its plugin. */
  invokeExport?: (name: string, args: PluginExportArgs) => Promise<unknown>;
}

export type FrameEngine = ArtifactAccess &
  Pick<Engine, 'client' | 'readPage' | 'pageList' | 'frontmatterUnder' | 'onEngineEvent'>;
type FrameMethods = Readonly<Record<string, (...args: unknown[]) => Promise<unknown>>>;

const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/** Disks may keep a name in another case, or its accents as letters of their own. */
const isSameName = (a: string, b: string): boolean => plainName(a) === plainName(b);
const plainName = (path: string): string => path.normalize().toLowerCase();

/** Other programs obey hidden files, some by running what these name. */
const isHidden = (path: string): boolean => path.split('/').some((name) => name.startsWith('.'));

export function frameMethods(access: FrameAccess, engine: FrameEngine, watched: WatchedPages): FrameMethods {
  const { scopes, state, invokeExport } = access;
  const inScopes = ({ path }: { path: string }): boolean => withinScopes(path, scopes());
  /** Answers where the path really leads: a link may have put something else there than its name says. */
  const checkPath = async (path: string): Promise<string> => {
    const outside = `${path} is outside what this artifact may read or change.`;
    if (!withinScopes(path, scopes())) refuse(outside);
    const { path: place } = await forFrame(() => engine.client['file.place']({ path }));
    if (place === null || !(isSameName(path, place) || withinScopes(place, scopes()))) refuse(outside);
    return place;
  };
  const isTextFile = (path: string): boolean => path === access.file && !isPagePath(path);

  return {
    async search(query) {
      if (!text(query).trim()) return [];
      const folders = scopes().includes('') ? undefined : [...scopes()];
      const request = { query: text(query), limit: BRIDGE_LIMITS.searchHits, folders };
      return forFrame(async () => (await engine.client['search.query'](request)).hits.filter(inScopes));
    },
    async readPage(given) {
      const path = text(given);
      await checkPath(path);
      const page = await forFrame(() => (isTextFile(path) ? engine.readTextFile(path) : engine.readPage(path)));
      return page.markdown.length > BRIDGE_LIMITS.pageChars ? refuse(BRIDGE_REFUSALS.pageTooLarge) : page;
    },
    async listPages(given) {
      const prefix = text(given).replace(/\/+$/, '');
      const isWanted = (path: string): boolean =>
        withinScopes(path, scopes()) && (!prefix || isUnderFolder(prefix, path));
      return engine.pageList().filter(isWanted).slice(0, BRIDGE_LIMITS.listPages);
    },
    async frontmatter(given) {
      const most = BRIDGE_LIMITS.frontmatterPages;
      const parts = scopedParts(text(given), scopes());
      const pages = await forFrame(() => Promise.all(parts.map((part) => engine.frontmatterUnder(part, most))));
      return pages.flat().filter(inScopes).slice(0, most);
    },
    watch: async (prefixes, key) => ({
      watching: watched.watch(text(key), Array.isArray(prefixes) ? prefixes.map(text) : [], scopes()),
    }),
    async unwatch(key) {
      watched.stop(text(key));
      return { stopped: text(key) };
    },
    async write(given, markdown) {
      const path = text(given);
      const place = await checkPath(path);
      if (isMachineryPath(path) || isMachineryPath(place)) refuse(BRIDGE_REFUSALS.machineryWrite);
      if (isHidden(path) || isHidden(place)) refuse(BRIDGE_REFUSALS.hiddenWrite);
      return forFrame(() =>
        isTextFile(path)
          ? engine.writeTextFile(path, text(markdown))
          : engine.writeViaArtifact({ path, markdown: text(markdown), via: access.via }),
      );
    },

    stateGet: () => forFrame(() => state.read()),
    async stateSet(value) {
      const written = typeof value === 'string' ? value : asJson(value);
      const bytes = new TextEncoder().encode(written).length;
      if (bytes > BRIDGE_LIMITS.stateBytes) refuse(BRIDGE_REFUSALS.stateTooLarge);
      state.write(written);
      return { bytes };
    },

    async fetch(given, init) {
      const url = text(given);
      checkFetch(url, access);
      const request = { ...fetchOptions(init), path: access.via, url };
      const declared = { declaredDomains: access.domains(), declaredLocalAddresses: access.localAddresses() };
      return forFrame(() => engine.artifactFetch({ ...request, ...declared }), { tells: true });
    },
    ...(invokeExport && {
      async pluginInvoke(name, args) {
        const given = PluginExportArgs.safeParse(args ?? null);
        if (!given.success) refuse('Plugin arguments must be JSON, with no functions and no cycles.');
        return forFrame(() => invokeExport(text(name), given.data), { tells: true });
      },
    }),
  };
}

function asJson(value: unknown): string {
  let written: string | undefined;
  try {
    written = JSON.stringify(value ?? null);
  } catch {
    // a cycle, or a number too big for JSON
  }
  return written ?? refuse('State must be text or a JSON value.');
}
