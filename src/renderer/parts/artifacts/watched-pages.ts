import { type EngineEvent, isUnderFolder } from '@corvelane/protocol';
import { BRIDGE_LIMITS } from '@corvelane/protocol/model/pages/artifacts';
import { refuse } from './refusals.ts';
import { withinScopes } from './scopes.ts';

type Follow = (listener: (event: EngineEvent) => void) => () => void;

/** The pages whose changes a frame wants to hear of, by the keys that it gave. */
export class WatchedPages {
  readonly #stops = new Map<string, () => void>();
  readonly #follow: Follow;
  readonly #tell: (key: string, path: string) => void;

  constructor(follow: Follow, tell: (key: string, path: string) => void) {
    this.#follow = follow;
    this.#tell = tell;
  }

  /** Answers the prefixes that are watched now. */
  watch(key: string, prefixes: readonly string[], scopes: readonly string[]): string[] {
    if (!this.#stops.has(key) && this.#stops.size >= BRIDGE_LIMITS.watchers) {
      refuse(`An artifact may hold at most ${BRIDGE_LIMITS.watchers} watchers.`);
    }
    this.stop(key);
    const watched = prefixes.filter((prefix) => withinScopes(prefix, scopes)).slice(0, BRIDGE_LIMITS.watchPrefixes);
    const folders = watched.map((prefix) => prefix.replace(/\/+$/, '')).filter(Boolean);
    if (watched.length) {
      const stop = this.#follow((event) => {
        for (const path of pathsOf(event)) {
          if (folders.some((folder) => isUnderFolder(folder, path))) this.#tell(key, path);
        }
      });
      this.#stops.set(key, stop);
    }
    return watched;
  }

  stop(key: string): void {
    this.#stops.get(key)?.();
    this.#stops.delete(key);
  }

  close(): void {
    for (const key of this.#stops.keys()) this.stop(key);
  }
}

function pathsOf(event: EngineEvent): readonly string[] {
  if (event.type === 'page.changed') return [event.path];
  return event.type === 'tree.changed' ? [...new Set(event.paths)] : [];
}
