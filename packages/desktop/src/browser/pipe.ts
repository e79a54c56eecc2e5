import type { Readable, Writable } from 'node:stream';
import { Emitter } from '@corvelane/protocol/util/emitter';
import type { Stop } from '../stop.ts';

/** One conversation with the browser: about the browser itself, or about one page or frame of it. */
export interface Session {
  send<Result = unknown>(method: string, params?: object): Promise<Result>;
  /** For commands whose outcome nobody waits for. */
  post(method: string, params?: object): void;
  on<Params>(event: string, f: (params: Params) => void): Stop;
  /** The conversation about a frame that this one has attached. */
  attached(session: string): Session;
}

interface Call {
  method: string;
  session: string | undefined;
  resolve(result: unknown): void;
  reject(reason: Error): void;
}

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string };
  sessionId?: string;
}

/** What a page or window that has just gone away answers to commands still on their way to it. */
const GONE = -32000;
const NO_SESSION = -32001;

class DevToolsError extends Error {
  readonly code: number;

  constructor(method: string, message: string, code: number) {
    super(`${method}: ${message}`);
    this.code = code;
  }
}

/** The guard of commands that nobody waits for: what went to a page that has just gone is no fault. */
export function logUnlessGone(error: unknown): void {
  if (error instanceof DevToolsError && (error.code === GONE || error.code === NO_SESSION)) return;
  console.warn('desktop:', error);
}

/** The browser's DevTools protocol over two pipes: JSON messages, each ended by a zero byte. */
export class Pipe {
  readonly browser: Session = this.session(undefined);
  readonly #out: Writable;
  readonly #calls = new Map<number, Call>();
  readonly #listeners = new Map<string, Emitter<never>>();
  #pieces: Uint8Array[] = [];
  #lastId = 0;
  #ended = false;

  constructor(out: Writable, into: Readable) {
    this.#out = out;
    // Both pipes break when the browser ends; the process' own "exit" tells that.
    out.on('error', () => this.end());
    into.on('error', () => this.end());
    into.on('data', (bytes: Buffer) => this.#read(bytes));
    into.on('close', () => this.end());
  }

  session(id: string | undefined): Session {
    return {
      send: <Result>(method: string, params: object = {}) =>
        new Promise<unknown>((resolve, reject) => {
          if (this.#ended) return reject(new DevToolsError(method, 'the browser has ended', GONE));
          this.#calls.set(++this.#lastId, { method, session: id, resolve, reject });
          this.#out.write(`${JSON.stringify({ id: this.#lastId, method, params, sessionId: id })}\0`);
        }) as Promise<Result>,
      post(method, params) {
        this.send(method, params).catch(logUnlessGone);
      },
      on: (event, f) => {
        const key = keyOf(event, id);
        const listeners = this.#listeners.get(key) ?? new Emitter();
        this.#listeners.set(key, listeners);
        return listeners.on(f);
      },
      attached: (other) => this.session(other),
    };
  }

  /** Fails what still waits for an answer. */
  end(): void {
    this.#ended = true;
    this.#failCalls(() => true);
  }

  #read(bytes: Uint8Array): void {
    let start = 0;
    for (let end = bytes.indexOf(0); end !== -1; end = bytes.indexOf(0, start)) {
      this.#pieces.push(bytes.subarray(start, end));
      const text = Buffer.concat(this.#pieces).toString();
      this.#pieces = [];
      start = end + 1;
      this.#take(JSON.parse(text) as Message);
    }
    if (start < bytes.length) this.#pieces.push(bytes.subarray(start));
  }

  #take({ id, method, params, result, error, sessionId }: Message): void {
    if (id !== undefined) {
      const call = this.#calls.get(id);
      this.#calls.delete(id);
      if (error) call?.reject(new DevToolsError(call.method, error.message, error.code));
      else call?.resolve(result);
    } else if (method) {
      this.#listeners.get(keyOf(method, sessionId))?.emit(params as never);
      if (method === 'Target.detachedFromTarget') this.#forget((params as { sessionId: string }).sessionId);
    }
  }

  /** A page that went away answers nothing any more. */
  #forget(session: string): void {
    this.#failCalls((call) => call.session === session);
    for (const key of this.#listeners.keys()) if (key.endsWith(` ${session}`)) this.#listeners.delete(key);
  }

  #failCalls(concerns: (call: Call) => boolean): void {
    for (const [id, call] of this.#calls) {
      if (!concerns(call)) continue;
      this.#calls.delete(id);
      call.reject(new DevToolsError(call.method, 'the page or the browser has ended', GONE));
    }
  }
}

const keyOf = (event: string, session: string | undefined): string => `${event} ${session ?? ''}`;
