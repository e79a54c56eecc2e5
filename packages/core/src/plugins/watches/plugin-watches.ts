import type { EngineEvent, PluginScope } from '@corvelane/protocol';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import type {
  PluginWatchEventKind,
  PluginWatchRecord,
  PluginWatchSpec,
} from '@corvelane/protocol/model/plugins/plugin-watches';
import { keyedMutex } from '@corvelane/protocol/util/mutex';
import type { PluginWatches as NeighbourWatches } from '@corvelane/plugin-host/bridge/neighbours';
import type { PluginWatchEvent } from '@corvelane/plugin-host/engine';
import { folderContainsFolder, scopeContains } from '../../workspace/resources.ts';
import { DeliveryBudget } from './delivery-budget.ts';
import { OwnWrites } from './own-writes.ts';

interface WatchDeps {
  /** Where the plugin may read now. */
  readonly readScope: (pluginId: string) => PluginScope | undefined;
  readonly exists: (path: string) => Promise<boolean>;
  /** Starts the plugin if it must. A failure is the plugin's affair, and none of ours. */
  readonly deliver: (pluginId: string, watchId: string, pattern: string, event: PluginWatchEvent) => Promise<void>;
  /** Keeps all watches of one plugin on this computer. */
  readonly keep: (pluginId: string, records: PluginWatchRecord[]) => void;
  readonly tellStatus: (pluginId: string, sentence: string) => void;
}

const EVERYTHING = '**';

/** Tells plugins what becomes of the pages that they watch. */
export class PluginWatches implements NeighbourWatches {
  readonly #deps: WatchDeps;
  readonly #tables = new Map<string, Map<string, PluginWatchSpec>>();
  readonly #ownWrites = new OwnWrites();
  readonly #budget: DeliveryBudget;
  readonly #turns = keyedMutex();

  constructor(deps: WatchDeps) {
    this.#deps = deps;
    this.#budget = new DeliveryBudget({
      onSpent: (pluginId) => deps.tellStatus(pluginId, 'Backing off — too many watch deliveries in a short time'),
      // These count for nothing: leaving one out would be the very loss that it tells of.
      onMissed: (pluginId, watchIds) =>
        watchIds.forEach((watchId) => this.#deliver(pluginId, watchId, { kind: 'overflow' })),
    });
  }

  /** Takes up the watches of the last time. A plugin that has started meanwhile has said itself what it wants. */
  restore(records: readonly PluginWatchRecord[]): void {
    const started = new Set(this.#tables.keys());
    for (const { pluginId, watchId, spec } of records) {
      if (!started.has(pluginId)) this.#tableOf(pluginId).set(watchId, spec);
    }
  }

  async register(pluginId: string, watchId: string, spec: PluginWatchSpec): Promise<void> {
    const scope = this.#deps.readScope(pluginId);
    if (!scope) throw permissionDenied(`plugin "${pluginId}" has no read capability`);
    if (!covers(scope, spec.pattern)) {
      throw permissionDenied(`plugin "${pluginId}" may not watch "${spec.pattern}" — outside its read grant`);
    }
    this.#tableOf(pluginId).set(watchId, spec);
    this.#keep(pluginId);
  }

  async reconcileAfterBoot(pluginId: string, watchIds: readonly string[]): Promise<void> {
    const table = this.#tableOf(pluginId);
    const unwanted = [...table.keys()].filter((watchId) => !watchIds.includes(watchId));
    for (const watchId of unwanted) table.delete(watchId);
    this.#keep(pluginId);
  }

  notePendingSelfWrite(pluginId: string, path: string, kinds: readonly PluginWatchEventKind[]): void {
    const table = this.#tables.get(pluginId);
    if (table && kinds.some((kind) => matching(table, path, kind).length > 0))
      this.#ownWrites.note(pluginId, path, kinds);
  }

  clearPendingSelfWrite(pluginId: string, path: string): void {
    this.#ownWrites.clear(pluginId, path);
  }

  /** Forgets everything of a plugin that lost its approval. */
  forget(pluginId: string): void {
    this.#tables.delete(pluginId);
    this.#budget.forget(pluginId);
    this.#ownWrites.forget(pluginId);
    this.#keep(pluginId);
  }

  /** Of the workspace. Nobody waits until the plugins have dealt with it. */
  async hear(event: EngineEvent): Promise<void> {
    if (event.type === 'page.changed') this.#tell(event.path, 'change');
    if (event.type !== 'tree.changed') return;
    for (const path of event.paths ?? []) {
      // Looked at first: an event can name the whole workspace, and few plugins watch anything.
      if (!this.#isWatched(path, 'create') && !this.#isWatched(path, 'delete')) continue;
      // oxlint-disable-next-line no-await-in-loop -- not all of them at once
      this.#tell(path, (await this.#deps.exists(path)) ? 'create' : 'delete');
    }
  }

  end(): void {
    this.#budget.end();
  }

  #tell(path: string, kind: PluginWatchEventKind): void {
    for (const [pluginId, table] of this.#tables) {
      const watchIds = matching(table, path, kind);
      if (watchIds.length === 0 || this.#ownWrites.take(pluginId, path, kind)) continue;
      const scope = this.#deps.readScope(pluginId);
      if (!scope || !scopeContains(scope, path, null)) continue;
      for (const watchId of watchIds) {
        if (this.#budget.allow(pluginId, watchId)) this.#deliver(pluginId, watchId, { kind, path });
      }
    }
  }

  /** In order, and no faster than the plugin takes them; the other plugins do not wait for it. */
  #deliver(pluginId: string, watchId: string, event: PluginWatchEvent): void {
    void this.#turns.run(pluginId, async () => {
      const spec = this.#tables.get(pluginId)?.get(watchId);
      const scope = this.#deps.readScope(pluginId);
      if (spec && scope && covers(scope, spec.pattern)) {
        await this.#deps.deliver(pluginId, watchId, spec.pattern, event);
      }
    });
  }

  #isWatched(path: string, kind: PluginWatchEventKind): boolean {
    return [...this.#tables.values()].some((table) => matching(table, path, kind).length > 0);
  }

  #tableOf(pluginId: string): Map<string, PluginWatchSpec> {
    let table = this.#tables.get(pluginId);
    if (!table) this.#tables.set(pluginId, (table = new Map()));
    return table;
  }

  #keep(pluginId: string): void {
    const table = this.#tables.get(pluginId) ?? new Map<string, PluginWatchSpec>();
    this.#deps.keep(
      pluginId,
      Array.from(table, ([watchId, spec]) => ({ pluginId, watchId, spec })),
    );
  }
}

const matching = (table: ReadonlyMap<string, PluginWatchSpec>, path: string, kind: PluginWatchEventKind): string[] =>
  Array.from(table)
    .filter(([, { pattern, events }]) => events.includes(kind) && matches(pattern, path))
    .map(([watchId]) => watchId);

/** A pattern names a page, a folder with all that is in it, or everything. */
function matches(pattern: string, path: string): boolean {
  const resource = canonicalResource(path);
  if (resource === null) return false;
  return pattern === EVERYTHING || folderContainsFolder(pattern.replace(/\/$/, ''), resource);
}

const covers = (scope: PluginScope, pattern: string): boolean =>
  pattern === EVERYTHING ? scope.kind === 'workspace' : scopeContains(scope, pattern, null);
