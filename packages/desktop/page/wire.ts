/*
 * Carries calls and events between the page and the shell as text. An ask gets a number and waits
 * in a map until a message with that number settles it, while a say expects nothing back. Told
 * events go to the listeners of their channel, with a port opened if an address came along.
 */
import { Emitter } from '@corvelane/protocol/util/emitter';
import { fromText, toText } from '../src/window/wire-text.ts';
import type { ToPage, ToShell } from '../src/window/wire.ts';
import { openPort } from './port.ts';
import type { PageWire } from './page-wire.ts';

type Listener = Parameters<PageWire['on']>[1];

export interface WireEnd {
  wire: Omit<PageWire, 'diskPath'>;
  /** Takes what the shell sends. */
  take: (text: string) => void;
}

export function connectWire(out: (text: string) => void): WireEnd {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(reason: Error): void }>();
  const listeners = new Map<string, Emitter<Parameters<Listener>>>();
  const send = (message: ToShell): void => out(toText(message));
  let lastId = 0;

  return {
    wire: {
      ask: (channel, ...args) =>
        new Promise((resolve, reject) => {
          // A message that can't be turned into text rejects the promise here, before anything is
          // left waiting.
          send(['ask', ++lastId, channel, args]);
          waiting.set(lastId, { resolve, reject });
        }),
      say: (channel, ...args) => send(['say', channel, args]),
      on(channel, hear) {
        const hearers = listeners.get(channel) ?? new Emitter();
        listeners.set(channel, hearers);
        return hearers.on((told) => hear(...told));
      },
      offer: (name, object) => void Object.defineProperty(window, name, { value: frozen(object), enumerable: true }),
    },
    take(text) {
      const message = fromText(text) as ToPage;
      if (message[0] === 'tell') {
        const [, channel, value, portAddress] = message;
        const ports = portAddress === undefined ? [] : [openPort(portAddress)];
        listeners.get(channel)?.emit([value, ports]);
        return;
      }
      const [outcome, id, value] = message;
      const call = waiting.get(id);
      // Removed before settling, so a second outcome for the same id finds no call and is ignored.
      waiting.delete(id);
      if (outcome === 'answer') call?.resolve(value);
      else call?.reject(new Error(String(value)));
    },
  };
}

function frozen(object: object): object {
  // Goes down before freezing, so the object must not contain itself; functions are left unfrozen.
  for (const part of Object.values(object)) if (typeof part === 'object' && part !== null) frozen(part);
  return Object.freeze(object);
}
