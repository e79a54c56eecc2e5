// Plugins run in a thread of their own, all in the same one: whatever their code does, the engine's thread goes on, and
// a thread that cannot be reached any more can be ended.
import { Worker } from 'node:worker_threads';
import { PluginHost, type BootPlugin, type PluginHostDeps } from '../plugin-host.ts';
import type { RunningPlugin } from '../running-plugin.ts';
import { VmDeadlineError, VmMemoryError, type VmLimitError } from '../vm/errors.ts';
import { PULSE, type FromThread, type ToThread } from './messages.ts';
import { ThreadPlugin, type Post } from './thread-plugin.ts';

/** Deep recursion in a plugin needs far more of the thread's own stack than of the plugin's. */
const RESOURCE_LIMITS = { stackSizeMb: 16, maxOldGenerationSizeMb: 512 };

const LOOK_EVERY_MS = 500;
/**
 * Some built-in functions cannot be interrupted, and with huge texts they take hours. Looks are counted, not time, so that
 * a computer that slept takes nobody for stuck.
 */
const LOOKS_UNTIL_STUCK = 10;

export const threadedPluginHost = (deps: PluginHostDeps): PluginHost => new PluginHost(deps, bootInThread());

/** The thread starts with the first plugin and ends with the last. */
function bootInThread(): BootPlugin<RunningPlugin> {
  let thread: PluginThread | null = null;
  return async (pluginId, source, { memoryBytes, stackBytes, callBudgetMs }, deps, functions, syncFunctions) => {
    if (syncFunctions) throw new Error('a plugin in another thread can only be answered later');
    if (!thread || thread.hasEnded) thread = new PluginThread();
    const plugin = thread.add((post) => new ThreadPlugin(pluginId, post, deps, functions));
    await plugin.boot(source, { memoryBytes, stackBytes, callBudgetMs });
    return plugin;
  };
}

class PluginThread {
  readonly #worker: Worker;
  readonly #pulse = new Int32Array(new SharedArrayBuffer(PULSE.places * Int32Array.BYTES_PER_ELEMENT));
  readonly #plugins = new Map<number, ThreadPlugin>();
  readonly #looking: NodeJS.Timeout;
  #lastNumber = 0;
  #lastBeat = 0;
  #looksWithoutBeat = 0;
  #hasEnded = false;

  constructor() {
    this.#worker = new Worker(new URL('./plugin-thread.ts', import.meta.url), {
      workerData: this.#pulse,
      resourceLimits: RESOURCE_LIMITS,
      env: {},
    });
    this.#worker.on('message', (message: FromThread) => this.#receive(message));
    this.#worker.on('error', (error) => {
      console.error('the thread of the plugins failed', error);
      this.#end(new VmMemoryError());
    });
    this.#worker.on('exit', () => this.#end(new VmMemoryError()));
    this.#looking = setInterval(() => this.#look(), LOOK_EVERY_MS);
  }

  get hasEnded(): boolean {
    return this.#hasEnded;
  }

  add(create: (post: Post) => ThreadPlugin): ThreadPlugin {
    const instance = ++this.#lastNumber;
    const plugin = create((message) => this.#worker.postMessage({ instance, ...message } satisfies ToThread));
    this.#plugins.set(instance, plugin);
    return plugin;
  }

  #receive(message: FromThread): void {
    this.#plugins.get(message.instance)?.receive(message);
    if (message.type !== 'gone') return;
    this.#plugins.delete(message.instance);
    if (this.#plugins.size === 0) this.#end();
  }

  #look(): void {
    const beat = Atomics.load(this.#pulse, PULSE.beat);
    const isStuck = Atomics.load(this.#pulse, PULSE.running) !== 0 && beat === this.#lastBeat;
    this.#lastBeat = beat;
    this.#looksWithoutBeat = isStuck ? this.#looksWithoutBeat + 1 : 0;
    if (this.#looksWithoutBeat >= LOOKS_UNTIL_STUCK) this.#end(new VmDeadlineError());
  }

  /** The plugin whose code was running bears the failure. The others start again when they are next needed. */
  #end(failure?: VmLimitError): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    clearInterval(this.#looking);
    const running = Atomics.load(this.#pulse, PULSE.running);
    for (const [number, plugin] of this.#plugins) {
      if (failure && number === running) plugin.blame(failure);
      else plugin.suspend();
    }
    this.#plugins.clear();
    void this.#worker.terminate();
  }
}
