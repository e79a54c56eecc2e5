import { sameSecret } from './gate.ts';
import type { Place } from './wire-address.ts';

/**
 * From a loopback address back to the `cvl-…://` that the application knows; anything else comes back as it was, also
 * an address that lacks the key.
 */
export function schemeAddress(address: string, { port, key }: Place): string {
  const match = /^http:\/\/([\w-]+)\.cvl-(asset|attachment|sandbox)\.localhost:(\d+)(\/.*)$/s.exec(address);
  if (!match || Number(match[3]) !== port) return address;
  const [, label = '', scheme, , path = ''] = match;
  if (scheme === 'sandbox') return `cvl-sandbox://${label}${path === '/' ? '' : path}`;
  const end = label.length - key.length - 1;
  if (end < 1 || !sameSecret(label.slice(end), `-${key}`)) return address;
  return scheme === 'asset' ? `cvl-asset://${label.slice(0, end)}${path}` : `cvl-attachment:/${path}`;
}
