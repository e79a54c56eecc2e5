const WINDOW_MS = 60_000;
const MOST_IN_WINDOW = 20;

interface Window {
  count: number;
  readonly missed: Set<string>;
  readonly end: NodeJS.Timeout;
}

interface BudgetDeps {
  /** A plugin got all that it may for now. */
  readonly onSpent: (pluginId: string) => void;
  /** The minute is over in which these watches missed something. */
  readonly onMissed: (pluginId: string, watchIds: readonly string[]) => void;
}

/** How much the plugins are told, each for itself: two that call each other up come to rest too. */
export class DeliveryBudget {
  readonly #deps: BudgetDeps;
  readonly #windows = new Map<string, Window>();

  constructor(deps: BudgetDeps) {
    this.#deps = deps;
  }

  allow(pluginId: string, watchId: string): boolean {
    const window = this.#windows.get(pluginId) ?? this.#open(pluginId);
    window.count += 1;
    if (window.count <= MOST_IN_WINDOW) return true;
    if (window.missed.size === 0) this.#deps.onSpent(pluginId);
    window.missed.add(watchId);
    return false;
  }

  forget(pluginId: string): void {
    clearTimeout(this.#windows.get(pluginId)?.end);
    this.#windows.delete(pluginId);
  }

  end(): void {
    for (const pluginId of this.#windows.keys()) this.forget(pluginId);
  }

  #open(pluginId: string): Window {
    const missed = new Set<string>();
    const end = setTimeout(() => {
      this.#windows.delete(pluginId);
      if (missed.size > 0) this.#deps.onMissed(pluginId, [...missed]);
    }, WINDOW_MS).unref();
    const window = { count: 0, missed, end };
    this.#windows.set(pluginId, window);
    return window;
  }
}
