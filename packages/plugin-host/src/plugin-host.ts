import type { PluginLogLine } from './host-bridge.ts';
import type { HostFunctions, SyncHostFunctions } from './host-functions.ts';
import type { PluginLimits } from './limits.ts';
import type { PluginInstanceDeps } from './plugin-instance.ts';
import type { RunningPlugin } from './running-plugin.ts';
import { StrikeCounter } from './strike-counter.ts';

export interface PluginHostDeps {
  log: (line: PluginLogLine) => void;
  /** Called once for a plugin that took too much too often. */
  onDisable: (pluginId: string, reason: string) => void;
}

/** Loads a plugin's script, in this thread or another. */
export type BootPlugin<P extends RunningPlugin> = (
  pluginId: string,
  source: string,
  limits: PluginLimits,
  deps: PluginInstanceDeps,
  functions: HostFunctions,
  syncFunctions?: SyncHostFunctions,
) => Promise<P>;

/** Keeps the running plugins, at most one instance of each, and the strikes against them. */
export class PluginHost<P extends RunningPlugin = RunningPlugin> {
  readonly #deps: PluginHostDeps;
  readonly #boot: BootPlugin<P>;
  readonly #instances = new Map<string, P>();
  readonly #strikes = new Map<string, StrikeCounter>();

  constructor(deps: PluginHostDeps, boot: BootPlugin<P>) {
    this.#deps = deps;
    this.#boot = boot;
  }

  /** Nobody else sees the new instance before `verify` has passed. Callers boot a plugin only once at a time. */
  async boot(
    pluginId: string,
    source: string,
    limits: PluginLimits,
    functions: HostFunctions,
    verify?: (instance: P) => Promise<void>,
    syncFunctions?: SyncHostFunctions,
  ): Promise<P> {
    if (this.disabled(pluginId)) throw new Error(`plugin "${pluginId}" is disabled for this session`);
    const deps: PluginInstanceDeps = {
      log: this.#deps.log,
      strikes: this.strikesFor(pluginId),
      onTeardown: (stopped) => {
        if (this.#instances.get(pluginId) === stopped) this.#instances.delete(pluginId);
      },
    };
    const instance = await this.#boot(pluginId, source, limits, deps, functions, syncFunctions);
    try {
      await verify?.(instance);
    } catch (error) {
      instance.suspend();
      throw error;
    }
    if (!instance.suspended) this.#instances.set(pluginId, instance);
    return instance;
  }

  get(pluginId: string): P | undefined {
    return this.disabled(pluginId) ? undefined : this.#instances.get(pluginId);
  }

  disabled(pluginId: string): boolean {
    return this.#strikes.get(pluginId)?.disabled ?? false;
  }

  strikesFor(pluginId: string): StrikeCounter {
    let counter = this.#strikes.get(pluginId);
    if (!counter) {
      counter = new StrikeCounter((reason) => this.#deps.onDisable(pluginId, reason));
      this.#strikes.set(pluginId, counter);
    }
    return counter;
  }

  /** Gives a plugin a new start. Its instance goes too, for it still counts on the old strikes. */
  clearStrikes(pluginId: string): void {
    this.#strikes.delete(pluginId);
    this.#instances.get(pluginId)?.suspend();
  }

  suspendIdle(maxIdleMs: number): void {
    for (const instance of this.#all()) if (instance.idleMs >= maxIdleMs) instance.suspend();
  }

  disposeAll(): void {
    for (const instance of this.#all()) instance.suspend();
    this.#instances.clear();
  }

  /** A list of its own, since stopping an instance removes it. */
  #all(): P[] {
    return [...this.#instances.values()];
  }
}
