import type { PluginWatchEventKind } from '@corvelane/protocol/model/plugins/plugin-watches';

const EXPECTED_FOR_MS = 5_000;

interface OwnWrite {
  readonly kinds: Set<PluginWatchEventKind>;
  readonly until: number;
}

/** The events that plugins are about to cause themselves, and are not to hear of. */
export class OwnWrites {
  readonly #expected = new Map<string, OwnWrite>();

  note(pluginId: string, path: string, kinds: readonly PluginWatchEventKind[]): void {
    const now = Date.now();
    for (const [key, { until }] of this.#expected) if (until <= now) this.#expected.delete(key);
    this.#expected.set(keyOf(pluginId, path), { kinds: new Set(kinds), until: now + EXPECTED_FOR_MS });
  }

  /** The write failed, so the next such event is somebody else's. */
  clear(pluginId: string, path: string): void {
    this.#expected.delete(keyOf(pluginId, path));
  }

  /** Whether the event is the plugin's own. Each counts once. */
  take(pluginId: string, path: string, kind: PluginWatchEventKind): boolean {
    const key = keyOf(pluginId, path);
    const write = this.#expected.get(key);
    const isOwn = write !== undefined && Date.now() < write.until && write.kinds.delete(kind);
    if (write && (write.kinds.size === 0 || Date.now() >= write.until)) this.#expected.delete(key);
    return isOwn;
  }

  forget(pluginId: string): void {
    for (const key of this.#expected.keys()) if (key.startsWith(keyOf(pluginId, ''))) this.#expected.delete(key);
  }
}

/** No plugin's name has a slash. */
const keyOf = (pluginId: string, path: string): string => `${pluginId}/${path}`;
