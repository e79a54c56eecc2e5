// Who may ask the loopback server. Every program of this computer and every web page can reach its port.
import { timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

export interface UiGate {
  host: string;
  cookieName: string;
  secret: string;
}

/** Whether a request comes from the interface itself. A WebSocket must name its origin, plain navigation does not. */
export function admits(headers: IncomingHttpHeaders, gate: UiGate, kind: 'request' | 'socket'): boolean {
  if (headers.host !== gate.host) return false;
  if (!sameSecret(cookieValue(headers.cookie, gate.cookieName), gate.secret)) return false;
  if (headers.origin === undefined ? kind === 'socket' : headers.origin !== `http://${gate.host}`) return false;
  const site = headers['sec-fetch-site'];
  return site === undefined || site === 'same-origin' || site === 'none';
}

/** Compares without telling by its duration how much was right. */
export function sameSecret(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)];
  return a.length === b.length && timingSafeEqual(a, b);
}

function cookieValue(header = '', name: string): string {
  const entry = header.split('; ').find((part) => part.startsWith(`${name}=`));
  return entry?.slice(name.length + 1) ?? '';
}
