// Which addresses lie on this computer or its local network, and the entries by which a person approves them.
import ipaddr from 'ipaddr.js';

export type AddressKind = 'public' | 'local' | 'link-local' | 'reserved';

const LOCAL_RANGES: ReadonlySet<string> = new Set(['loopback', 'private', 'carrierGradeNat', 'uniqueLocal']);
/** In these IPv6 networks the last four bytes are an IPv4 address, which is where a connection ends up. */
const CARRIES_IPV4 = ['::/96', '64:ff9b::/96'].map((network) => ipaddr.IPv6.parseCIDR(network));
const HIGHEST_PORT = 65535;

export function kindOf(address: ipaddr.IPv4 | ipaddr.IPv6): AddressKind {
  const range = address.range();
  if (address instanceof ipaddr.IPv6 && range !== 'loopback' && range !== 'unspecified') {
    if (CARRIES_IPV4.some((network) => address.match(network))) {
      return kindOf(new ipaddr.IPv4(address.toByteArray().slice(-4)));
    }
  }
  if (range === 'unicast') return 'public';
  if (range === 'linkLocal') return 'link-local';
  return LOCAL_RANGES.has(range) ? 'local' : 'reserved';
}

/** The kind of an address written in its usual form; nothing for any other text. */
export function addressKind(text: string): AddressKind | null {
  const isLiteral = ipaddr.IPv4.isValidFourPartDecimal(text) || (text.includes(':') && ipaddr.IPv6.isValid(text));
  return isLiteral ? kindOf(ipaddr.process(text)) : null;
}

export function ipLiteralOf(host: string): string | null {
  const bare = host.startsWith('[') && host.endsWith(']') ? host.slice(1, -1) : host;
  return addressKind(bare) ? bare : null;
}

/** Judges by the text alone; what a name resolves to shows when a connection is made. */
export function namesNonPublicAddress(host: string): boolean {
  const literal = ipLiteralOf(host);
  return /^(?:.+\.)?localhost\.?$/i.test(host) || (literal !== null && addressKind(literal) !== 'public');
}

interface LocalAddress {
  /** An IPv6 address keeps its brackets. */
  host: string;
  port: string | null;
}

const LOCAL_ADDRESS_ENTRY = /^(\[[0-9a-f:.]+\]|[a-z0-9.-]+)(?::(\d{1,5}))?$/;
const HOSTNAME = /^[a-z0-9]([a-z0-9-]*[a-z0-9])?(\.[a-z0-9]([a-z0-9-]*[a-z0-9])?)*$/;

/** Reads an entry such as "nas.local:5000". Only the one canonical spelling of an address is taken. */
export function parseLocalAddress(entry: string): LocalAddress | null {
  const [, host, port = null] = LOCAL_ADDRESS_ENTRY.exec(entry) ?? [];
  if (host === undefined || (port !== null && (Number(port) < 1 || Number(port) > HIGHEST_PORT))) return null;
  if (URL.parse(`http://${host}`)?.hostname !== host) return null;
  const literal = ipLiteralOf(host);
  const isLocal = literal === null ? HOSTNAME.test(host) : addressKind(literal) === 'local';
  return isLocal ? { host, port } : null;
}

export const defaultPort = (scheme: string): string => (scheme === 'http:' ? '80' : '443');

export function matchesLocalAddress(entries: readonly string[], url: string): boolean {
  const target = parseWebUrl(url);
  if (!target) return false;
  const targetPort = target.port || defaultPort(target.protocol);
  return entries.some((entry) => {
    const address = parseLocalAddress(entry);
    return address?.host === target.hostname && (address.port === null || address.port === targetPort);
  });
}

export function parseWebUrl(url: string): URL | null {
  const parsed = URL.parse(url);
  return parsed?.protocol === 'http:' || parsed?.protocol === 'https:' ? parsed : null;
}
