import type { Stop } from '../src/stop.ts';

/** The page's end of the wire, which the bridge script gets. */
export interface PageWire {
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  say(channel: string, ...args: unknown[]): void;
  on(channel: string, f: (value: unknown, ports: readonly MessagePort[]) => void): Stop;
  /** Gives the page one global that nothing can change. */
  offer(name: string, object: object): void;
  /** Where a dropped or picked file lies on disk; "" when it was made in the page. */
  diskPath(file: File): string;
}
