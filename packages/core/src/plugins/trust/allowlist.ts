import type { FetchReach } from '@corvelane/protocol';
import { matchesLocalAddress, namesNonPublicAddress } from '@corvelane/protocol/model/network/addresses';
import { ANY_WEBSITE, type PluginNetworkPermission } from '@corvelane/protocol/model/plugins/plugin-permissions';

const HTTPS_PORT = '443';

/** How far a request to the address may go under a plugin's permission; null when it may not be sent. */
export function reachAllowed(
  { domains = [], localAddresses = [] }: PluginNetworkPermission,
  url: string,
): FetchReach | null {
  if (matchesLocalAddress(localAddresses, url)) return 'local';
  const address = URL.parse(url);
  if (address?.protocol !== 'https:') return null;
  const host = withoutEndDot(address.hostname.toLowerCase());
  if (namesNonPublicAddress(host)) return null;
  const port = address.port || HTTPS_PORT;
  return domains.some((domain) => domainMatches(domain.toLowerCase(), host, port)) ? 'public' : null;
}

/** "*.example.org" stands for every host below, and not for "example.org" itself. */
function domainMatches(domain: string, host: string, port: string): boolean {
  if (domain === ANY_WEBSITE) return true;
  const [, named = '', allowedPort = HTTPS_PORT] = /^(.*?)(?::(\d+))?$/.exec(domain) ?? [];
  if (port !== allowedPort) return false;
  const allowed = withoutEndDot(named);
  return allowed.startsWith('*.') ? host.endsWith(allowed.slice(1)) && host.length >= allowed.length : host === allowed;
}

const withoutEndDot = (host: string): string => host.replace(/\.$/, '');
