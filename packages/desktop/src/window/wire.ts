import { Emitter } from '@corvelane/protocol/util/emitter';
import { WIRE } from './inner.ts';
import type { Session } from '../browser/pipe.ts';
import { fromText, toText } from './wire-text.ts';
import type { AppWindow } from './window.ts';

/** Who calls. The browser says so, not the page. */
export interface Caller {
  readonly window: AppWindow;
  /** Always true: calls from other frames never get here. */
  readonly topFrame: boolean;
}

/** Named channels between the shell and a window's bridge script. */
export interface Wire {
  answer(channel: string, f: (caller: Caller, args: unknown[]) => unknown): void;
  hear(channel: string, f: (caller: Caller, args: unknown[]) => void): void;
  /** Reaches whoever listens in the page at this moment. */
  tell(channel: string, value?: unknown): void;
}

/** What page and shell tell each other; one text each. */
export type ToShell =
  | readonly ['ask', id: number, channel: string, args: unknown[]]
  | readonly ['say', channel: string, args: unknown[]];
export type ToPage =
  | readonly ['answer' | 'fail', id: number, value: unknown]
  | readonly ['tell', channel: string, value: unknown, portAddress?: string];

interface Context {
  id: number;
  origin: string;
  auxData: { frameId: string; isDefault: boolean };
}

/** The shell's end. Only the top frame counts, and only while it shows a page of the given origin. */
export class ShellWire<By = Caller> {
  readonly #session: Session;
  readonly #answers = new Map<string, (caller: By, args: unknown[]) => unknown>();
  readonly #hearers = new Map<string, Emitter<[caller: By, args: unknown[]]>>();
  /** The script context of the page at the top, and the same once its script has spoken and so listens. */
  #top: number | undefined;
  #page: number | undefined;

  constructor(session: Session, place: { frame: string; origin: string }, caller: () => By) {
    this.#session = session;
    session.on<{ context: Context }>('Runtime.executionContextCreated', ({ context: { id, origin, auxData } }) => {
      if (auxData.isDefault && auxData.frameId === place.frame) this.#top = origin === place.origin ? id : undefined;
    });
    session.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === this.#page) this.#page = undefined;
    });
    session.on('Runtime.executionContextsCleared', () => (this.#top = this.#page = undefined));
    session.on<{ payload: string; executionContextId: number }>('Runtime.bindingCalled', (call) => {
      if (call.executionContextId !== this.#top) return;
      this.#page = this.#top;
      this.#take(fromText(call.payload) as ToShell, caller());
    });
    session.post('Runtime.addBinding', { name: WIRE.outlet });
  }

  answer(channel: string, f: (caller: By, args: unknown[]) => unknown): void {
    this.#answers.set(channel, f);
  }

  hear(channel: string, f: (caller: By, args: unknown[]) => void): void {
    const hearers = this.#hearers.get(channel) ?? new Emitter();
    this.#hearers.set(channel, hearers);
    hearers.on((call) => f(...call));
  }

  tell(channel: string, value?: unknown): void {
    this.#send(['tell', channel, value]);
  }

  sendPort(channel: string, value: unknown, address: string): void {
    this.#send(['tell', channel, value, address]);
  }

  #take(message: ToShell, caller: By): void {
    if (message[0] === 'say') {
      const [, channel, args] = message;
      this.#hearers.get(channel)?.emit([caller, args]);
    } else {
      const [, id, channel, args] = message;
      void this.#answer(id, channel, args, caller);
    }
  }

  async #answer(id: number, channel: string, args: unknown[], caller: By): Promise<void> {
    const page = this.#page;
    try {
      const f = this.#answers.get(channel);
      if (!f) throw new Error(`Nothing answers on the channel "${channel}".`);
      this.#send(['answer', id, await f(caller, args)], page);
    } catch (error) {
      this.#send(['fail', id, error instanceof Error ? error.message : String(error)], page);
    }
  }

  #send(message: ToPage, page = this.#page): void {
    if (page === undefined) return;
    const expression = `${WIRE.inlet}(${JSON.stringify(toText(message))})`;
    this.#session.post('Runtime.evaluate', { expression, contextId: page, silent: true });
  }
}
