// One plugin's script engine, with a memory of its own. It is never taken apart: dropping it frees everything at once,
// also when guest code left it in disorder.
import { newQuickJSWASMModuleFromVariant, newVariant } from 'quickjs-emscripten-core';
import type { QuickJSContext, QuickJSHandle, QuickJSRuntime } from 'quickjs-emscripten-core';
import { MARSHAL_ERROR_CODES } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { EngineOptions } from '../limits.ts';
import { checkMarshalled, MarshalError, type Json } from '../marshal.ts';
import { VmDeadlineError, VmGuestError, VmMemoryError, VmStackError, type VmLimitError } from './errors.ts';
import { MEMBRANE_SOURCE } from './membrane.ts';

const WASM_PAGE_BYTES = 65_536;
const WASM_INITIAL_PAGES = 256;
const VM_MEMORY_FLOOR_BYTES = WASM_PAGE_BYTES * WASM_INITIAL_PAGES;

/** Growing in steps, the memory may stop a little short of its maximum. */
const NEARLY_FULL = 0.9;
/** Jobs can go on for ever without any of them taking long. */
const JOBS_AT_A_TIME = 64;

interface WasmMemory {
  readonly buffer: ArrayBuffer;
}
/** What is used of it; the types for Node lack it. */
const wasm = (
  globalThis as {
    WebAssembly?: {
      Memory: new (size: { initial: number; maximum: number }) => WasmMemory;
      RuntimeError: new () => Error;
    };
  }
).WebAssembly;

/** A value inside the engine, freed by whoever asked for it. */
export type GuestValue = QuickJSHandle;

/** The computing time that is left to a call. */
export interface CallBudget {
  remainingMs: number;
}

/** What plugin code can reach of its host. Texts hold JSON. */
interface GuestDoors {
  log: (level: string, line: string) => void;
  /** Answers nothing, or why the request is refused. */
  send: (name: string, request: number, args: string) => string | undefined;
  ask: (name: string, args: string) => string;
  sendNames: readonly string[];
  askNames: readonly string[];
}

export class VmEngine {
  readonly #context: QuickJSContext;
  readonly #runtime: QuickJSRuntime;
  readonly #memory: WasmMemory;
  readonly #limits: EngineOptions;
  readonly #now: () => number;
  readonly #membrane: GuestValue;
  /** Why the code that runs now must end. */
  #ending: VmLimitError | null = null;
  #jobsRan = false;
  #unusable = false;

  private constructor(runtime: QuickJSRuntime, memory: WasmMemory, limits: EngineOptions) {
    this.#runtime = runtime;
    this.#memory = memory;
    this.#limits = limits;
    this.#now = limits.now ?? (() => performance.now());
    runtime.setMaxStackSize(limits.stackBytes);
    this.#context = runtime.newContext();
    this.#membrane = this.#context.unwrapResult(
      this.#context.evalCode(MEMBRANE_SOURCE, 'membrane.js', { type: 'global', strict: true }),
    );
  }

  static async create(limits: EngineOptions): Promise<VmEngine> {
    const { memoryBytes } = limits;
    if (memoryBytes < VM_MEMORY_FLOOR_BYTES)
      throw new RangeError(
        `memoryBytes ${memoryBytes} is below the ${VM_MEMORY_FLOOR_BYTES} B heap the engine starts with`,
      );
    if (!wasm) throw new Error('this runtime has no WebAssembly.Memory');
    // The engine's own memory limit does not stop allocations in this build; the size of its memory does.
    const wasmMemory = new wasm.Memory({
      initial: WASM_INITIAL_PAGES,
      maximum: Math.floor(memoryBytes / WASM_PAGE_BYTES),
    });
    const options = { wasmMemory } as Parameters<typeof newVariant>[1];
    const module = await newQuickJSWASMModuleFromVariant(newVariant(limits.variant, options));
    return new VmEngine(module.newRuntime(), wasmMemory, limits);
  }

  /** Guest code was cut off where it may have left the engine in disorder: nothing may run in it any more. */
  get unusable(): boolean {
    return this.#unusable;
  }

  /** Runs what touches the guest, within the time that is left, and takes the time it took from it. */
  run<T>(budget: CallBudget, work: () => T): T {
    const { watcher } = this.#limits;
    const start = this.#now();
    const deadline = start + budget.remainingMs;
    const isLate = (): boolean => this.#now() > deadline;
    this.#ending = null;
    this.#jobsRan = false;
    watcher?.started();
    this.#runtime.setInterruptHandler(() => {
      if (this.#ending === null && (isLate() || watcher?.halted())) this.end(new VmDeadlineError());
      return this.#ending !== null;
    });
    try {
      const result = work();
      if (isLate()) this.end(new VmDeadlineError());
      if (this.#ending !== null) throw this.#ending;
      return result;
    } catch (error) {
      throw this.#ending ?? this.#hostFailure(error);
    } finally {
      watcher?.ended();
      this.#runtime.removeInterruptHandler();
      if (this.#ending !== null) {
        this.#runtime.setMaxStackSize(this.#limits.stackBytes);
        // A job that was cut off may have left its queue half done.
        this.#unusable ||= this.#jobsRan;
      }
      budget.remainingMs = Math.max(0, budget.remainingMs - (this.#now() - start));
    }
  }

  /** Ends the guest code that runs now. */
  end(reason: VmLimitError): void {
    this.#ending ??= reason;
    // An interrupt alone can be survived: an async function turns it into a rejected promise, and its caller goes on.
    // Without any stack no function can begin, so that every caller is interrupted in its turn.
    this.#runtime.setMaxStackSize(1);
  }

  install(doors: GuestDoors): void {
    const { log, send, ask } = doors;
    const context = this.#context;
    const text = (value: GuestValue | undefined): string => (value ? context.getString(value) : '');
    const answer = (value: string | undefined): GuestValue | undefined =>
      value === undefined ? undefined : context.newString(value);
    this.#callMembrane(
      'install',
      context.newFunction('log', (level, line) => {
        log(text(level), text(line));
      }),
      context.newFunction('send', (name, request, args) =>
        answer(send(text(name), request ? context.getNumber(request) : 0, text(args))),
      ),
      context.newFunction('ask', (name, args) => answer(ask(text(name), text(args)))),
      context.newString(JSON.stringify(doors.sendNames)),
      context.newString(JSON.stringify(doors.askNames)),
    ).dispose();
  }

  /** Hands the answer to a request in. Plugin code sees it when the jobs run. */
  settle(request: number, answer: string): void {
    this.#callMembrane('settle', this.#context.newNumber(request), this.#context.newString(answer)).dispose();
  }

  /** The module's exports. At its top level it may wait only for what needs no host. */
  evalModule(source: string, filename: string): GuestValue {
    const result = this.#value(this.#context.evalCode(source, filename, { type: 'module' }));
    this.pumpJobs();
    const namespace = this.#outcome(result);
    if (namespace) return namespace;
    throw new VmGuestError(
      'Module evaluation did not settle synchronously: top-level await on unresolved host I/O is not supported by the sync QuickJS engine.',
    );
  }

  /** A function that the module exports. */
  exported(namespace: GuestValue, name: string): GuestValue | null {
    const value = this.#context.getProp(namespace, name);
    if (this.#context.typeof(value) === 'function') return value;
    value.dispose();
    return null;
  }

  /** Whatever the module exports under that name. */
  member(namespace: GuestValue, name: string): GuestValue {
    return this.#context.getProp(namespace, name);
  }

  fromJson(text: string): GuestValue {
    return this.#callMembrane('parse', this.#context.newString(text));
  }

  call(run: GuestValue, args: readonly GuestValue[]): GuestValue {
    return this.#value(this.#context.callFunction(run, this.#context.undefined, [...args]));
  }

  /** A copy of the value, or of what its promise came to. Frees the value, unless it is a promise still pending. */
  copyOut(value: GuestValue): { copy: Json } | null {
    const outcome = this.#outcome(value);
    if (!outcome) return null;
    const text = this.#callMembrane('read', outcome);
    const copy = JSON.parse(this.#context.getString(text)) as Json;
    text.dispose();
    // The guest counted for itself, and less exactly.
    checkMarshalled(copy);
    return { copy };
  }

  /** Goes on with what waited for promises. */
  pumpJobs(): void {
    this.#jobsRan = true;
    while (this.#runtime.hasPendingJob()) {
      const result = this.#runtime.executePendingJobs(JOBS_AT_A_TIME);
      if (result.error) throw this.#guestFailure(result.error);
      if (this.#ending !== null) throw this.#ending;
    }
  }

  /** Calls a function of the membrane and frees its arguments. */
  #callMembrane(name: string, ...args: GuestValue[]): GuestValue {
    const run = this.#context.getProp(this.#membrane, name);
    const result = this.#context.callFunction(run, this.#context.undefined, args);
    for (const handle of [run, ...args]) handle.dispose();
    return this.#value(result);
  }

  /** What a promise came to, in its place. A value that is no promise counts as its own outcome. */
  #outcome(value: GuestValue): GuestValue | null {
    const promise = this.#context.getPromiseState(value);
    if (promise.type === 'pending') return null;
    if (promise.type === 'fulfilled' && promise.notAPromise) return value;
    value.dispose();
    if (promise.type === 'rejected') throw this.#guestFailure(promise.error);
    return promise.value;
  }

  #value(result: { value: GuestValue; error?: undefined } | { error: GuestValue }): GuestValue {
    if (result.error) throw this.#guestFailure(result.error);
    return result.value;
  }

  #guestFailure(exception: GuestValue): Error {
    // Its words are not to be had any more, and the reason is known.
    if (this.#ending !== null) return this.#ending;
    // Without any memory left there is none for an exception either.
    if (this.#isFull() && this.#context.eq(exception, this.#context.null)) return new VmMemoryError();
    const run = this.#context.getProp(this.#membrane, 'describe');
    const described = this.#context.callFunction(run, this.#context.undefined, exception);
    run.dispose();
    exception.dispose();
    if (described.error) {
      described.error.dispose();
      return this.#isFull() ? new VmMemoryError() : new VmGuestError('the plugin failed without a readable error');
    }
    const text = this.#context.getString(described.value);
    described.value.dispose();
    const [name, message, stack, code] = JSON.parse(text) as [string | null, string, string | null, string | null];
    if (name === 'InternalError' && message === 'out of memory') return new VmMemoryError();
    if (name === 'InternalError' && message === 'stack overflow') return new VmStackError();
    const refused = MARSHAL_ERROR_CODES.find((known) => known === code);
    return refused ? new MarshalError(refused, message) : new VmGuestError(message, stack ?? undefined);
  }

  /** A failure that came not as a guest's exception but through the engine itself, which is then past use. */
  #hostFailure(error: unknown): unknown {
    if (wasm && error instanceof wasm.RuntimeError) {
      this.#unusable = true;
      return this.#isFull() ? new VmMemoryError() : new VmStackError();
    }
    // The host's own stack ended before the one that the guest was given.
    if (error instanceof RangeError) {
      this.#unusable = true;
      return new VmStackError();
    }
    return error;
  }

  #isFull(): boolean {
    return this.#memory.buffer.byteLength > this.#limits.memoryBytes * NEARLY_FULL;
  }
}
