/*
 * Loads one plugin's module into a VM engine of its own and answers calls to its exports with JSON
 * copies. Guest code is entered through #segment, which holds each stretch to a time budget,
 * reports limit errors as strikes and stops the instance once the plugin is disabled or the engine
 * is spoilt. An asynchronous call alternates between such stretches and waits for the host bridge
 * until its answer has settled. Stopping is final: the first reason is kept and thrown at later
 * calls.
 */
import type { PluginStoppedError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { HostBridge, type PluginLogLine } from './host-bridge.ts';
import type { HostFunctions, SyncHostFunctions } from './host-functions.ts';
import type { EngineOptions } from './limits.ts';
import { textForGuest, type Json } from './marshal.ts';
import { Activity, type RunningPlugin } from './running-plugin.ts';
import { disabledNow, leftUnusable, suspended } from './stops.ts';
import type { StrikeCounter } from './strike-counter.ts';
import { isVmLimitError, VmGuestError } from './vm/errors.ts';
import { VmEngine, type CallBudget, type GuestValue } from './vm/vm-engine.ts';

/** Handing an answer in runs no plugin code, so only a spoilt engine takes this long. */
const HAND_IN_BUDGET_MS = 2000;

export interface PluginInstanceDeps {
  log: (line: PluginLogLine) => void;
  /**
   * `disabled` is read right after `strike`, so a counter that flips inside `strike` stops the
   * instance on that same failure: with StrikeCounter, on the third limit error.
   */
  strikes: Pick<StrikeCounter, 'strike' | 'disabled'>;
  /** Called once it has stopped, for whatever reason. */
  onTeardown: (instance: RunningPlugin, reason: PluginStoppedError) => void;
}

/** A plugin whose script runs in this very thread. */
export class PluginInstance implements RunningPlugin {
  readonly pluginId: string;
  readonly #engine: VmEngine;
  readonly #deps: PluginInstanceDeps;
  readonly #callBudgetMs: number;
  readonly #bridge: HostBridge;
  readonly #activity = new Activity();
  /**
   * Unset until boot has evaluated the module, which needs the instance's own #segment; if that
   * fails, boot throws instead of returning the instance.
   */
  #namespace!: GuestValue;
  #stopped: PluginStoppedError | null = null;

  private constructor(pluginId: string, engine: VmEngine, callBudgetMs: number, deps: PluginInstanceDeps) {
    this.pluginId = pluginId;
    this.#engine = engine;
    this.#callBudgetMs = callBudgetMs;
    this.#deps = deps;
    // Settling a request gets its own budget, not that of the call waiting for it, yet an overrun
    // here still counts as a strike.
    this.#bridge = new HostBridge(engine, (request, answer) =>
      this.#segment({ remainingMs: HAND_IN_BUDGET_MS }, () => engine.settle(request, answer)),
    );
  }

  static async boot(
    pluginId: string,
    source: string,
    limits: EngineOptions,
    deps: PluginInstanceDeps,
    functions: HostFunctions,
    syncFunctions: SyncHostFunctions = {},
  ): Promise<PluginInstance> {
    const engine = await VmEngine.create(limits);
    const instance = new PluginInstance(pluginId, engine, limits.callBudgetMs, deps);
    // Must come before the module is evaluated, since its top-level code may already call host
    // functions.
    instance.#bridge.install((level, text) => deps.log({ pluginId, level, text }), functions, syncFunctions);
    try {
      instance.#namespace = instance.#segment({ remainingMs: limits.callBudgetMs }, () =>
        engine.evalModule(source, `${pluginId}/main.js`),
      );
    } catch (error) {
      // Does nothing if #segment has already stopped the instance, so the more precise reason
      // stands.
      instance.suspend();
      throw error;
    }
    return instance;
  }

  get suspended(): boolean {
    return this.#stopped !== null;
  }

  get idleMs(): number {
    return this.#activity.idleMs;
  }

  callExport(name: string, args: readonly unknown[]): Promise<Json> {
    // The arguments are converted inside the first stretch, so that work falls under the call's
    // budget too.
    return this.#callLater(name, () => this.#argumentsFor(args));
  }

  callExportThrough(wrapper: string, target: string, args: readonly unknown[]): Promise<Json> {
    return this.#callLater(wrapper, () => [this.#engine.member(this.#namespace, target), ...this.#argumentsFor(args)]);
  }

  /** For callers that cannot wait, and so for exports that do not. */
  callExportSync(name: string, args: readonly unknown[], budgetMs: number): Json {
    // Outside the `try`, so a call refused by a stopped instance does not reset the idle time.
    this.#assertRunning();
    try {
      return this.#segment({ remainingMs: budgetMs }, () => {
        // No jobs are pumped here, so an answer still pending has no copy and the call fails.
        const settled = this.#engine.copyOut(this.#start(name, this.#argumentsFor(args)));
        if (settled) return settled.copy;
        throw new VmGuestError(
          `plugin "${this.pluginId}" export "${name}" did not answer synchronously — a renderer hook cannot await`,
        );
      });
    } finally {
      this.#activity.touch();
    }
  }

  /**
   * Goes on with what the script began by itself while it was loaded. One that never comes to an end with that waits for
   * the next call once it has had its share.
   */
  async goOn(): Promise<void> {
    // With a call budget of 100 ms, another round starts only while more than 50 are left in this
    // shared object.
    const budget = { remainingMs: this.#callBudgetMs };
    while (budget.remainingMs > this.#callBudgetMs / 2) {
      this.#assertRunning();
      this.#segment(budget, () => this.#engine.pumpJobs());
      if (!this.#bridge.hasOpenRequests) return;
      await this.#bridge.nextAnswer();
    }
  }

  suspend(): void {
    this.#stop(suspended(this.pluginId));
  }

  async #callLater(name: string, args: () => GuestValue[]): Promise<Json> {
    this.#assertRunning();
    return this.#activity.during(async () => {
      // One budget object serves all stretches of the call, so they draw on one allowance; the
      // waits for the host lie outside #segment.
      const budget = { remainingMs: this.#callBudgetMs };
      const goOn = (answer: GuestValue): { copy: Json } | null => {
        // Promise reactions in the guest run only when jobs are pumped, so this has to precede the
        // look at the answer.
        this.#engine.pumpJobs();
        return this.#engine.copyOut(answer);
      };
      let answer!: GuestValue;
      let settled = this.#segment(budget, () => {
        answer = this.#start(name, args());
        return goOn(answer);
      });
      while (!settled) {
        // With no request open, nothing would ever wake this loop again.
        if (!this.#bridge.hasOpenRequests)
          throw new VmGuestError(
            `plugin "${this.pluginId}" export "${name}" awaited something the sync engine cannot resume on its own (only a call to a host function suspends and resumes)`,
          );
        await this.#bridge.nextAnswer();
        // The instance may have been stopped during the wait, and its engine must not be entered
        // again then.
        this.#assertRunning();
        settled = this.#segment(budget, () => goOn(answer));
      }
      return settled.copy;
    });
  }

  #argumentsFor(args: readonly unknown[]): GuestValue[] {
    return args.map((arg) => this.#engine.fromJson(textForGuest(arg)));
  }

  #start(name: string, args: GuestValue[]): GuestValue {
    const run = this.#engine.exported(this.#namespace, name);
    if (!run) throw new VmGuestError(`plugin "${this.pluginId}" has no export named "${name}"`);
    const answer = this.#engine.call(run, args);
    // Uses up the handles it was given, so callers must not touch `args` afterwards; the answer
    // stays alive because copyOut may look at it several times.
    for (const handle of [run, ...args]) handle.dispose();
    return answer;
  }

  /** One stretch of guest code. Taking more than its share counts against the plugin and may stop it. */
  #segment<T>(budget: CallBudget, work: () => T): T {
    try {
      return this.#engine.run(budget, work);
    } catch (error) {
      if (isVmLimitError(error)) this.#deps.strikes.strike(error.message);
      if (this.#deps.strikes.disabled)
        this.#stop(disabledNow(this.pluginId, error instanceof Error ? error.message : String(error)));
      else if (this.#engine.unusable) this.#stop(leftUnusable(this.pluginId));
      throw error;
    }
  }

  #stop(reason: PluginStoppedError): void {
    if (this.#stopped) return;
    // Set before the bridge closes and onTeardown runs, so a callback that suspends again returns
    // at once.
    this.#stopped = reason;
    this.#bridge.close();
    this.#deps.onTeardown(this, reason);
  }

  #assertRunning(): void {
    if (this.#stopped) throw this.#stopped;
  }
}
