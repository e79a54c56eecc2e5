/*
 * Stands on the engine's thread for a plugin that runs in another. Calls go out as numbered
 * messages, and their promises wait in a map until an outcome with the same number is received.
 * Requests from the plugin go the other way, to the host functions, whose answers are posted back.
 * Boot has to come first, since it hands over the script, the names of those functions and the
 * shared halt flag. The first reason to stop is kept, and later calls fail with it.
 */
import { PluginStoppedError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { publishedFailure, type HostFunctions } from '../host-functions.ts';
import { checkMarshalled, type Json } from '../marshal.ts';
import type { PluginInstanceDeps } from '../plugin-instance.ts';
import { Activity, type RunningPlugin } from '../running-plugin.ts';
import { disabledNow, leftUnusable, suspended } from '../stops.ts';
import type { VmLimitError } from '../vm/errors.ts';
import { received } from './failures.ts';
import type { Boot, Call, FromThread, HostAnswer, SentFailure, ToThread, WithoutInstance } from './messages.ts';

export type Post = (message: WithoutInstance<ToThread>) => void;

/** A plugin whose script runs in the plugins' thread, as the engine's thread sees it. */
export class ThreadPlugin implements RunningPlugin {
  readonly pluginId: string;
  readonly #post: Post;
  readonly #deps: PluginInstanceDeps;
  readonly #functions: HostFunctions;
  /**
   * Shared memory, because a thread caught in a plugin's loop reads no messages but can still see
   * this change.
   */
  readonly #halt = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  readonly #activity = new Activity();
  readonly #calls = new Map<number, PromiseWithResolvers<Json>>();
  readonly #stopping = new AbortController();
  #lastCall = 0;
  #stopped: PluginStoppedError | null = null;

  constructor(pluginId: string, post: Post, deps: PluginInstanceDeps, functions: HostFunctions) {
    this.pluginId = pluginId;
    this.#post = post;
    this.#deps = deps;
    this.#functions = functions;
  }

  async boot(source: string, limits: Boot['limits']): Promise<void> {
    // Number 0 is kept for the boot; calls count from 1.
    const booted = this.#expect(0);
    const { pluginId } = this;
    const functions = Object.keys(this.#functions);
    this.#post({ type: 'boot', boot: { pluginId, source, limits, functions, halt: this.#halt } });
    try {
      await booted;
    } catch (error) {
      // A plugin that failed to start still has to be stopped and torn down; the caller gets the
      // original error.
      this.suspend();
      throw error;
    }
  }

  get suspended(): boolean {
    return this.#stopped !== null;
  }

  get idleMs(): number {
    return this.#activity.idleMs;
  }

  callExport(name: string, args: readonly unknown[]): Promise<Json> {
    return this.#call({ name, args });
  }

  callExportThrough(wrapper: string, target: string, args: readonly unknown[]): Promise<Json> {
    return this.#call({ name: wrapper, target, args });
  }

  suspend(): void {
    this.#stop(suspended(this.pluginId));
    // Open calls fail at once instead of waiting for the thread to answer.
    this.#failAll(suspended(this.pluginId));
  }

  /** Its thread had to be ended because of it. */
  blame(failure: VmLimitError): void {
    this.#failAll(failure);
    // Comes before the general stop, because this strike may disable the plugin, and the first
    // reason is the one that stays.
    this.#strike(failure.message);
    this.#stop(leftUnusable(this.pluginId));
  }

  receive(message: FromThread): void {
    switch (message.type) {
      case 'outcome': {
        const call = this.#calls.get(message.id);
        this.#calls.delete(message.id);
        if (message.outcome.ok) call?.resolve(message.outcome.value);
        else call?.reject(this.#failureOf(message.outcome.failure));
        break;
      }
      case 'request':
        if (!this.#stopped) void this.#answer(message.request, message.name, message.args);
        break;
      case 'strike':
        // What was cut off because the plugin was stopped does not count against it.
        if (!this.#stopped) this.#strike(message.reason);
        break;
      case 'stopped':
        this.#stop(received(message.failure) as PluginStoppedError);
        break;
      case 'log':
        this.#deps.log(message.line);
        break;
      case 'gone':
        break;
    }
  }

  async #call(call: Call): Promise<Json> {
    if (this.#stopped) throw this.#stopped;
    // Checked before posting, since the copy between threads would let through values such as a
    // Date, which JSON cannot hold as they are.
    for (const arg of call.args) checkMarshalled(arg);
    return this.#activity.during(() => {
      const id = ++this.#lastCall;
      const answer = this.#expect(id);
      this.#post({ type: 'call', id, call });
      return answer;
    });
  }

  #expect(id: number): Promise<Json> {
    const call = Promise.withResolvers<Json>();
    this.#calls.set(id, call);
    return call.promise;
  }

  /** Why the plugin was stopped is known here, and not to its thread. */
  #failureOf(failure: SentFailure): Error {
    const error = received(failure);
    return error instanceof PluginStoppedError && this.#stopped ? this.#stopped : error;
  }

  /**
   * Nobody awaits this, so what the function throws is turned into an answer, of which only the
   * message and code cross over.
   */
  async #answer(request: number, name: string, args: Json[]): Promise<void> {
    let answer: HostAnswer;
    try {
      const value = await this.#functions[name]!(args, this.#stopping.signal);
      // Before it is copied: a value that is too large would keep this thread busy.
      checkMarshalled(value);
      answer = { ok: true, value };
    } catch (error) {
      const { message, code } = publishedFailure(error);
      answer = { ok: false, message, code };
    }
    // The plugin may have been stopped while the function was still working.
    if (!this.#stopped) this.#post({ type: 'answer', request, answer });
  }

  #strike(reason: string): void {
    const { strikes } = this.#deps;
    strikes.strike(reason);
    if (strikes.disabled) this.#stop(disabledNow(this.pluginId, reason));
  }

  /** The calls that are still open are answered by the thread, each with its own failure. */
  #stop(reason: PluginStoppedError): void {
    // Stopping happens once: a suspension after a disabling changes nothing here, and the teardown
    // is not reported again.
    if (this.#stopped) return;
    this.#stopped = reason;
    this.#stopping.abort();
    // The flag is for code that is running now; the message is read once the thread is free again.
    Atomics.store(this.#halt, 0, 1);
    this.#post({ type: 'stop' });
    this.#deps.onTeardown(this, reason);
  }

  #failAll(error: Error): void {
    const open = [...this.#calls.values()];
    // Emptied before the rejections, so that an outcome arriving late finds no entry and is
    // dropped.
    this.#calls.clear();
    for (const call of open) call.reject(error);
  }
}
