import { Mutex } from '@corvelane/protocol/util/mutex';
import { PluginAiUse } from './ai-use.ts';

/** What is known of one plugin from its start until it is stopped. */
export class PluginSession {
  /** One command, export or watch delivery at a time. */
  readonly calls = new Mutex();
  /** Calls whose turn has not come. */
  waiting = 0;
  /** The page that the running command was started on. */
  currentPage: string | null = null;
  /** The running call's id, which plugin code never sees. */
  invocationId: string | null = null;
  /** What the plugin told its editor half, as JSON. */
  readonly editorContext = new Map<string, { value: string; bytes: number }>();

  /** Runs a call of the plugin when its turn has come, with the page that it may take for the current one. */
  during<T>(invocationId: string, currentPage: string | null, work: () => Promise<T>): Promise<T> {
    this.waiting += 1;
    return this.calls.run(async () => {
      this.waiting -= 1;
      this.invocationId = invocationId;
      this.currentPage = currentPage;
      try {
        return await work();
      } finally {
        this.invocationId = null;
        this.currentPage = null;
      }
    });
  }
}

/** The sessions of an engine's plugins. */
export class PluginBridgeState {
  readonly #sessions = new Map<string, PluginSession>();
  readonly #settings = new Map<string, Mutex>();
  readonly #aiUse = new Map<string, PluginAiUse>();

  session(pluginId: string): PluginSession {
    let session = this.#sessions.get(pluginId);
    if (!session) this.#sessions.set(pluginId, (session = new PluginSession()));
    return session;
  }

  /** Settings are saved whether the plugin runs or not, so this outlives its sessions. */
  settingsMutex(pluginId: string): Mutex {
    let mutex = this.#settings.get(pluginId);
    if (!mutex) this.#settings.set(pluginId, (mutex = new Mutex()));
    return mutex;
  }

  /** Outlives the plugin's sessions too: stopping must not give it a new allowance. */
  aiUse(pluginId: string): PluginAiUse {
    let use = this.#aiUse.get(pluginId);
    if (!use) this.#aiUse.set(pluginId, (use = new PluginAiUse()));
    return use;
  }

  /** The plugin was stopped. Calls that still wait keep the old session, and so cannot disturb a new one. */
  forget(pluginId: string): void {
    this.#sessions.delete(pluginId);
  }

  clear(): void {
    this.#sessions.clear();
    this.#settings.clear();
    this.#aiUse.clear();
  }
}
