import type { Socket } from 'node:net';
import type { Origin } from './origin.ts';

/** What the child's side needs of a request to finish its WebSocket handshake. */
export interface UpgradeRequest {
  method: string;
  url: string;
  headers: Record<string, string | string[] | undefined>;
}

export type TakeSocket = (request: UpgradeRequest, head: Uint8Array, socket: Socket) => void;

/** What the windows need of the loopback server and what nobody outside the layer sees. */
export interface OriginAccess {
  readonly port: number;
  readonly uiOrigin: string;
  /** An empty page in the background colour, the only one that needs no secret. */
  readonly startAddress: string;
  readonly cookie: { name: string; value: string; domain: string };
  pageAddress(page: string, fragment?: string): string;
  owns(address: string): boolean;
  /** From `cvl-…://` to the loopback address, and back; unchanged when not ours. */
  toWire(address: string): string;
  toScheme(address: string): string;
  /** Source that runs in every page before its own scripts and translates the schemes. */
  readonly schemeScript: string;
  /** A one-time address for a WebSocket; whoever connects is handed to `take`. */
  ticket(take: TakeSocket): string;
}

/** The inside of a window that a child process needs to hand it a port. */
export interface PortTaker {
  readonly origin: OriginAccess;
  /** The page opens a port to the address and gets it, with the value, on the channel. */
  sendPort(channel: string, value: unknown, address: string): void;
}

const accesses = new WeakMap<Origin, OriginAccess>();

export function grantAccess(origin: Origin, access: OriginAccess): void {
  accesses.set(origin, access);
}

export function accessOf(origin: Origin): OriginAccess {
  const access = accesses.get(origin);
  if (!access) throw new Error('This origin was not opened by openOrigin.');
  return access;
}
