import { isObject } from '@corvelane/protocol/util/objects';
import { type ScrubPlaces, scrubStrings, textScrubber } from '@corvelane/shared/scrub-paths';
import type { PageAddress } from './page-addresses.ts';

type Properties = Readonly<Record<string, unknown>>;
type AddressOf = (address: string) => PageAddress;

export interface AnalyticsEvent {
  event: string;
  properties: Properties;
  $set?: Properties;
  $set_once?: Properties;
}

/** Properties that tell the same address. */
const ADDRESSES: readonly { url?: string; host?: string; pathname?: string }[] = [
  { url: '$current_url', host: '$host', pathname: '$pathname' },
  { url: '$session_entry_url', host: '$session_entry_host', pathname: '$session_entry_pathname' },
  { url: '$initial_current_url', host: '$initial_host', pathname: '$initial_pathname' },
  { url: 'navigationURL' },
  { pathname: '$prev_pageview_pathname' },
];

/** Takes the open page's name and the paths of the person's folders out of an event. */
export function scrubAnalyticsEvent(event: AnalyticsEvent, addressOf: AddressOf, places: ScrubPlaces): AnalyticsEvent {
  const properties = withPageAddresses(event.properties, addressOf);
  if (event.event === '$exception') scrubException(properties, places);
  return {
    ...event,
    properties,
    ...(event.$set && { $set: withPageAddresses(event.$set, addressOf) }),
    ...(event.$set_once && { $set_once: withPageAddresses(event.$set_once, addressOf) }),
  };
}

function scrubException(properties: Record<string, unknown>, places: ScrubPlaces): void {
  const scrub = textScrubber(places);
  for (const [name, value] of Object.entries(properties)) {
    if (!name.startsWith('$exception_')) continue;
    if (typeof value === 'string') properties[name] = scrub(value);
    else if (typeof value === 'object' && value !== null) scrubStrings(value, places);
  }
}

function withPageAddresses(properties: Properties, addressOf: AddressOf): Record<string, unknown> {
  const rewritten: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(properties)) {
    if (!isObject(value) || Array.isArray(value)) rewritten[name] = value;
    else rewritten[name] = name === '$heatmap_data' ? regrouped(value, addressOf) : withPageAddresses(value, addressOf);
  }
  for (const { url, host, pathname } of ADDRESSES) {
    const told = url === undefined ? undefined : properties[url];
    const address = addressOf(typeof told === 'string' ? told : '');
    if (url && url in rewritten) rewritten[url] = address.url;
    if (host && host in rewritten) rewritten[host] = address.host;
    if (pathname && pathname in rewritten) rewritten[pathname] = address.pathname;
  }
  return rewritten;
}

/** Points of several addresses of one screen come together. */
function regrouped(heatmap: Properties, addressOf: AddressOf): Record<string, unknown[]> {
  const groups: Record<string, unknown[]> = {};
  for (const [address, points] of Object.entries(heatmap)) {
    (groups[addressOf(address).url] ??= []).push(...(Array.isArray(points) ? points : []));
  }
  return groups;
}
