import { inBackground } from '../../../app/engine/connection/reads.ts';
import type { TypingSandbox } from './typing-sandbox.ts';

interface Surroundings {
  readSource: (pluginId: string) => Promise<string>;
  /** Asked before the first start; what it says no to is not started. */
  mayStart: (pluginId: string) => Promise<boolean>;
  onDisable: (pluginId: string) => void;
  /** It failed by itself, and would do so again. */
  onFailure: (pluginId: string) => void;
}

const SWEEP_EVERY_MS = 60_000;

/** Starts the editor scripts of plugins while somebody edits, and ends them when they are not wanted. */
export class TypingScripts {
  readonly #around: Surroundings;
  /** What was started, each with the mark of its latest start. */
  readonly #starts = new Map<string, { isDone: boolean }>();
  readonly #contexts = new Map<string, Map<string, string>>();
  #sandbox: TypingSandbox | undefined;
  #sweep: ReturnType<typeof setInterval> | undefined;
  #isEditing = false;

  constructor(around: Surroundings) {
    this.#around = around;
  }

  /** The sandbox, if the plugin's script runs in it. */
  running(pluginId: string): TypingSandbox | undefined {
    return this.#sandbox?.isRunning(pluginId) ? this.#sandbox : undefined;
  }

  keepUp(wanted: readonly string[], isEditing: boolean): void {
    this.#isEditing = isEditing;
    for (const [pluginId, { isDone }] of this.#starts) {
      if (!wanted.includes(pluginId)) this.stop(pluginId);
      else if (isDone && !this.running(pluginId)) this.#starts.delete(pluginId);
    }
    if (!isEditing) return;
    for (const pluginId of wanted) {
      if (!this.#starts.has(pluginId)) inBackground('Starting what a plugin does to typed text', this.#start(pluginId));
    }
  }

  stop(pluginId: string): void {
    this.#starts.delete(pluginId);
    this.#contexts.delete(pluginId);
    this.#sandbox?.stop(pluginId);
  }

  giveNewStart(pluginId: string): void {
    this.#sandbox?.giveNewStart(pluginId);
    this.stop(pluginId);
  }

  /** What the plugin's other half tells this one, as JSON. */
  setContext(pluginId: string, key: string, value: string): void {
    const context = this.#contexts.get(pluginId) ?? new Map<string, string>();
    this.#contexts.set(pluginId, context.set(key, value));
  }

  end(): void {
    clearInterval(this.#sweep);
    this.#sandbox?.end();
  }

  async #start(pluginId: string): Promise<void> {
    const { mayStart, readSource, onFailure } = this.#around;
    const start = { isDone: false };
    const isWanted = (): boolean => this.#starts.get(pluginId) === start;
    this.#starts.set(pluginId, start);
    if (!(await mayStart(pluginId))) return;
    const { TypingSandbox, tookTooMuch } = await import('./typing-sandbox.ts');
    this.#sandbox ??= this.#open(TypingSandbox);
    try {
      await this.#sandbox.boot(pluginId, await readSource(pluginId), isWanted);
      start.isDone = true;
    } catch (error) {
      if (!isWanted()) return;
      console.warn(`[plugin:${pluginId}] its editor hooks could not start`, error);
      this.#starts.delete(pluginId);
      // What only took too long gets further chances, until it has had too many.
      if (!tookTooMuch(error)) onFailure(pluginId);
    }
  }

  #open(Sandbox: typeof TypingSandbox): TypingSandbox {
    this.#sweep = setInterval(() => {
      if (!this.#isEditing) this.#sandbox?.stopIdle();
    }, SWEEP_EVERY_MS);
    const contextOf = (pluginId: string, key: string) => this.#contexts.get(pluginId)?.get(key);
    return new Sandbox({ contextOf, onDisable: this.#around.onDisable });
  }
}
