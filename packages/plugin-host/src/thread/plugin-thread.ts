// The program of the thread in which plugins run.
import { setTimeout as sleep } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import release from '@jitl/quickjs-wasmfile-release-sync';
import type { QuickJSSyncVariant } from 'quickjs-emscripten-core';
import { CvlError } from '@corvelane/protocol/model/plugins/plugin-errors';
import { Mutex } from '@corvelane/protocol/util/mutex';
import type { HostFunction } from '../host-functions.ts';
import type { RunWatcher } from '../limits.ts';
import type { Json } from '../marshal.ts';
import { Pace } from '../pace.ts';
import { PluginInstance } from '../plugin-instance.ts';
import { sendable } from './failures.ts';
import {
  PULSE,
  type Boot,
  type Call,
  type FromThread,
  type HostAnswer,
  type ToThread,
  type WithoutInstance,
} from './messages.ts';
import { shortLog } from './short-log.ts';

/** Requests reach the engine's thread a few at a time, so that it gets to its other work in between. */
const REQUESTS_PER_SECOND = 2000;
const REQUESTS_TOGETHER = 32;
/** A request with much text counts for several. */
const CHARACTERS_PER_REQUEST = 16_384;

// Its types describe its other form, for require.
const variant = release as unknown as QuickJSSyncVariant;
const port = parentPort!;
const pulse = workerData as Int32Array;
const residents = new Map<number, Resident>();

class Resident {
  readonly #number: number;
  readonly #pace = new Pace(REQUESTS_PER_SECOND, REQUESTS_TOGETHER);
  readonly #inOrder = new Mutex();
  #waiting = 0;
  readonly #requests = new Map<number, (answer: HostAnswer) => void>();
  #lastRequest = 0;
  #instance: PluginInstance | null = null;
  #isStopped = false;

  constructor(number: number) {
    this.#number = number;
  }

  async boot({ pluginId, source, limits, functions, halt }: Boot): Promise<null> {
    this.#instance = await PluginInstance.boot(
      pluginId,
      source,
      { ...limits, variant, watcher: this.#watcher(halt) },
      {
        log: shortLog((line) => this.#post({ type: 'log', line })),
        // They are counted outside, where the count outlives this thread, and from there the plugin is disabled.
        strikes: { strike: (reason) => this.#post({ type: 'strike', reason }), disabled: false },
        onTeardown: (_, reason) => this.#post({ type: 'stopped', failure: sendable(reason) }),
      },
      Object.fromEntries(functions.map((name) => [name, this.#asking(name)])),
    );
    if (this.#isStopped) this.#instance.suspend();
    // Whoever looks at the new instance has then heard all that its script asked for.
    await this.#inOrder.run(() => undefined);
    // Whatever ends it has been told by then: that it took too much, or that it was stopped.
    this.#instance.goOn().catch(() => undefined);
    return null;
  }

  call({ name, target, args }: Call): Promise<Json> {
    const instance = this.#instance!;
    return target === undefined ? instance.callExport(name, args) : instance.callExportThrough(name, target, args);
  }

  async report(id: number, work: Promise<Json>): Promise<void> {
    try {
      this.#post({ type: 'outcome', id, outcome: { ok: true, value: await work } });
    } catch (error) {
      this.#post({ type: 'outcome', id, outcome: { ok: false, failure: sendable(error) } });
    }
  }

  answer(request: number, answer: HostAnswer): void {
    this.#requests.get(request)?.(answer);
    this.#requests.delete(request);
  }

  stop(): void {
    this.#isStopped = true;
    this.#instance?.suspend();
    // After its open calls have failed.
    setImmediate(() => this.#post({ type: 'gone' }));
  }

  #asking(name: string): HostFunction {
    return async (args) => {
      const turn = this.#turn(1 + textLength(args) / CHARACTERS_PER_REQUEST);
      if (turn) await turn;
      if (this.#isStopped) throw new Error('the plugin was stopped before its request was sent');
      const request = ++this.#lastRequest;
      const answer = await new Promise<HostAnswer>((resolve) => {
        this.#requests.set(request, resolve);
        this.#post({ type: 'request', request, name, args });
      });
      if (answer.ok) return answer.value;
      throw new CvlError(answer.message, answer.code);
    };
  }

  /** Nothing when the request may go at once, even while the plugin's code still runs. */
  #turn(weight: number): Promise<void> | null {
    const { wait } = this.#pace;
    const due = performance.now() + wait;
    this.#pace.pay(weight);
    if (this.#waiting === 0 && wait === 0) return null;
    this.#waiting += 1;
    return this.#inOrder.run(async () => {
      const left = due - performance.now();
      if (left > 0) await sleep(left);
      this.#waiting -= 1;
    });
  }

  #watcher(halt: Int32Array): RunWatcher {
    const beat = (): number => Atomics.add(pulse, PULSE.beat, 1);
    return {
      started: () => {
        beat();
        Atomics.store(pulse, PULSE.running, this.#number);
      },
      halted: () => {
        beat();
        return Atomics.load(halt, 0) !== 0;
      },
      ended: () => void Atomics.store(pulse, PULSE.running, 0),
    };
  }

  #post(message: WithoutInstance<FromThread>): void {
    port.postMessage({ instance: this.#number, ...message } satisfies FromThread);
  }
}

function textLength(value: Json): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 8;
  return Object.values(value).reduce<number>((sum, part) => sum + textLength(part), 8);
}

port.on('message', (message: ToThread) => {
  const number = message.instance;
  if (message.type === 'boot') {
    const resident = new Resident(number);
    residents.set(number, resident);
    void resident.report(0, resident.boot(message.boot));
    return;
  }
  const resident = residents.get(number);
  if (!resident) return;
  switch (message.type) {
    case 'call':
      void resident.report(message.id, resident.call(message.call));
      break;
    case 'answer':
      resident.answer(message.request, message.answer);
      break;
    case 'stop':
      resident.stop();
      residents.delete(number);
      break;
  }
});
