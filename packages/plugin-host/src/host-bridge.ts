// A plugin's requests to its host, from the guest's call to the answer that the guest gets.
import { publishedFailure, type HostFunctions, type SyncHostFunctions } from './host-functions.ts';
import { checkMarshalled, textForGuest, type Json } from './marshal.ts';
import { VmDeadlineError } from './vm/errors.ts';
import type { VmEngine } from './vm/vm-engine.ts';

/** A plugin that has this much open does not wait for answers any more. */
const MOST_OPEN_REQUESTS = 10_000;
const MOST_OPEN_CHARACTERS = 64 * 1_048_576;

type ConsoleLevel = 'log' | 'warn' | 'error';

export interface PluginLogLine {
  pluginId: string;
  level: ConsoleLevel;
  text: string;
}

export class HostBridge {
  readonly #engine: VmEngine;
  readonly #handIn: (request: number, answer: string) => void;
  #open = 0;
  #openCharacters = 0;
  readonly #closed = new AbortController();
  #next = quietly(Promise.withResolvers<void>());

  /** `handIn` gives an answer to the guest, and may fail as the guest does. */
  constructor(engine: VmEngine, handIn: (request: number, answer: string) => void) {
    this.#engine = engine;
    this.#handIn = handIn;
  }

  install(
    log: (level: ConsoleLevel, text: string) => void,
    functions: HostFunctions,
    syncFunctions: SyncHostFunctions,
  ): void {
    const twice = Object.keys(functions).find((name) => Object.hasOwn(syncFunctions, name));
    if (twice !== undefined) throw new Error(`host function "${twice}" is declared both async and sync`);
    this.#engine.install({
      log: (level, text) => log(level as ConsoleLevel, text),
      sendNames: Object.keys(functions),
      askNames: Object.keys(syncFunctions),
      send: (name, request, args) => {
        try {
          return this.#send(functions[name]!, request, args);
        } catch (error) {
          return refusal(error);
        }
      },
      ask: (name, args) => {
        try {
          return success(syncFunctions[name]!(readArguments(args)));
        } catch (error) {
          return refusal(error);
        }
      },
    });
  }

  get hasOpenRequests(): boolean {
    return this.#open > 0;
  }

  /** Waits until the guest has been given an answer, or until the bridge is closed. */
  nextAnswer(): Promise<void> {
    return this.#next.promise;
  }

  /** Answers that come later are dropped. */
  close(): void {
    this.#closed.abort();
    this.#next.resolve();
  }

  #send(run: HostFunctions[string], request: number, text: string): undefined {
    if (this.#open >= MOST_OPEN_REQUESTS || this.#openCharacters + text.length > MOST_OPEN_CHARACTERS) {
      this.#engine.end(new VmDeadlineError('plugin asked its host for more than it could wait for'));
      return;
    }
    const args = readArguments(text);
    this.#open += 1;
    this.#openCharacters += text.length;
    void answerTo(() => run(args, this.#closed.signal)).then((answer) => {
      this.#open -= 1;
      this.#openCharacters -= text.length;
      this.#settle(request, answer);
    });
  }

  #settle(request: number, answer: string): void {
    if (this.#closed.signal.aborted) return;
    const told = this.#next;
    this.#next = quietly(Promise.withResolvers<void>());
    try {
      this.#handIn(request, answer);
      told.resolve();
    } catch (error) {
      told.reject(error);
    }
  }
}

async function answerTo(run: () => Promise<unknown>): Promise<string> {
  try {
    return success(await run());
  } catch (error) {
    return refusal(error);
  }
}

const success = (value: unknown): string => `{"ok":true,"value":${textForGuest(value)}}`;

function refusal(error: unknown): string {
  const { code, message } = publishedFailure(error);
  return JSON.stringify({ ok: false, code, message });
}

/** Each argument may be as large as any single value. */
function readArguments(text: string): Json[] {
  const args = JSON.parse(text) as Json[];
  for (const arg of args) checkMarshalled(arg);
  return args;
}

/** Whether anybody waits for an answer is up to the plugin; its failure has then already been counted. */
function quietly<T>(resolvers: PromiseWithResolvers<T>): PromiseWithResolvers<T> {
  resolvers.promise.catch(() => undefined);
  return resolvers;
}
