// How a test lets this cloud fail, dawdle or misbehave.
import { setTimeout as pause } from 'node:timers/promises';
import { Refusal, type RefusalCode } from './refusal.ts';
import { routeAddress, type RouteAddress } from './route.ts';

export interface Trouble {
  /** How many fitting requests pass unharmed first. */
  after?: number;
  /** How many it then meets; one when left out. */
  times?: number;
  /** Refuses, and does nothing. */
  code?: RefusalCode;
  message?: string;
  /** Answers with this status alone, and does nothing. */
  status?: number;
  /** Seconds, or whatever else a service may write there. */
  retryAfter?: number | string;
  /** Does what was asked, and gives this in place of its answer. A text goes out as it is, even if it is no JSON. */
  answer?: unknown;
  /** Before anything happens: milliseconds, or what another device does meanwhile. */
  wait?: number | (() => unknown);
  /** Cuts the connection before or after doing what was asked. */
  drop?: 'before' | 'after';
}

interface Waiting extends Trouble {
  fits: RouteAddress;
}

export class Troubles {
  readonly #waiting = new Set<Waiting>();

  /** Meets the next requests to a route; gives what calls it off. */
  add(address: string, trouble: Trouble): () => void {
    const waiting = { ...trouble, fits: routeAddress(address) };
    this.#waiting.add(waiting);
    return () => void this.#waiting.delete(waiting);
  }

  clear(): void {
    this.#waiting.clear();
  }

  /** What meets this request. Several troubles of one route come one after the other. */
  next(method: string, path: string): Trouble | undefined {
    for (const trouble of this.#waiting) {
      if (!trouble.fits(method, path)) continue;
      if (trouble.after) {
        trouble.after -= 1;
        continue;
      }
      trouble.times = (trouble.times ?? 1) - 1;
      if (trouble.times <= 0) this.#waiting.delete(trouble);
      return trouble;
    }
    return undefined;
  }
}

/** What a trouble does before the request is looked at. */
export async function begin({ wait, code, message }: Trouble): Promise<void> {
  if (typeof wait === 'number') await pause(wait);
  else await wait?.();
  if (code) throw new Refusal(code, message);
}
