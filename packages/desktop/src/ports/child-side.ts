// What a child process of the shell uses to talk with it and with the windows.
import type { IncomingMessage } from 'node:http';
import { Socket } from 'node:net';
import { WebSocketServer } from 'ws';
import { isPortEnvelope, type PortEnvelope } from './child-envelope.ts';
import type { Stop } from '../stop.ts';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { portOver, type Port } from './port.ts';

export type { Port } from './port.ts';

type Reader = (message: unknown, ports: readonly Port[]) => void;

// One message may carry files of any size, from a window that has shown the shell's secret.
const handshakes = new WebSocketServer({
  noServer: true,
  perMessageDeflate: false,
  skipUTF8Validation: true,
  maxPayload: 0,
});
const orphaned = new Emitter();
const waiting: Parameters<Reader>[] = [];
let reader: Reader | null = null;
let listening = false;

/**
 * Reads what the shell posts, in order. There is one reader at a time; while there is none, messages wait. When the
 * shell dies, a child that does not ask for `onParentGone` ends at once.
 */
export function parentMessages(read: Reader): Stop {
  listen();
  reader = read;
  while (reader === read && waiting.length > 0) read(...waiting.shift()!);
  return () => {
    if (reader === read) reader = null;
  };
}

export function tellParent(message: unknown): void {
  // A message that the shell's end overtakes has nobody left to read it.
  if (process.connected) process.send?.(message, undefined, undefined, () => {});
}

/** The shell is gone without a word: the last chance to save, after which the child must end itself. */
export function onParentGone(hear: () => void): Stop {
  listen();
  return orphaned.on(hear);
}

function listen(): void {
  if (listening) return;
  listening = true;
  process.on('message', (message, handle) => {
    if (isPortEnvelope(message)) accept(message, handle);
    else deliver(message, []);
  });
  process.on('disconnect', endOfParent);
  // It may have died while this process was still loading.
  if (process.send && !process.connected) setImmediate(endOfParent);
}

function endOfParent(): void {
  // The shell read our output; writing to it must not end the process before its work is saved.
  process.stdout.on('error', () => {});
  process.stderr.on('error', () => {});
  if (!orphaned.isHeard) process.exit();
  orphaned.emit();
}

function accept({ corvelanePort: { request, head }, message }: PortEnvelope, handle: unknown): void {
  // The window may have gone while its socket was on the way.
  if (!(handle instanceof Socket)) return;
  handshakes.handleUpgrade(request as unknown as IncomingMessage, handle, Buffer.from(head), (socket) => {
    deliver(message, [portOver(socket)]);
  });
}

function deliver(message: unknown, ports: readonly Port[]): void {
  if (reader) reader(message, ports);
  else waiting.push([message, ports]);
}
