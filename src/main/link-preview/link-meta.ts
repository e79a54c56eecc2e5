import type { FetchReach } from '@corvelane/protocol/model/network/domains';
import type { LinkMeta } from '@corvelane/shared/bridge/system';
import { pluginFetch, type PluginFetchOptions, type PluginFetchResponse } from '@corvelane/storage/pinned-fetch';
import { PageHead } from './page-head.ts';

const LINK_META_TIMEOUT_MS = 6_000;
const LINK_META_MAX_BYTES = 300_000;
const ASKS_TO_TRY_LATER = [408, 425, 429];

/** For as long as the application runs, also pages that have nothing to show. */
const known = new Map<string, LinkMeta | null>();

/** What a page on the web says of itself, for the card that stands for a link to it. Null when that is nothing. */
export async function linkMeta(
  address: string,
  options: Pick<PluginFetchOptions, 'resolve'> = {},
  reachOf = publicReach,
): Promise<LinkMeta | null> {
  if (!/^https?:\/\//i.test(address)) return null;
  const held = known.get(address);
  if (held !== undefined) return held;
  const limits = { ...options, timeoutMs: LINK_META_TIMEOUT_MS, maxBodyBytes: LINK_META_MAX_BYTES };
  const response = await pluginFetch(address, { headers: { accept: 'text/html' } }, reachOf, limits).catch(() => null);
  if (!response || response.status >= 500 || ASKS_TO_TRY_LATER.includes(response.status)) return null;
  const meta = metaOf(response, address);
  known.set(address, meta);
  return meta;
}

/** Any address of the open web, but no sign-in that somebody wrote into a link. */
function publicReach(address: string): FetchReach | null {
  const url = URL.parse(address);
  const isPlain = url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
  return isPlain ? 'public' : null;
}

function metaOf({ ok, headers, bodyText }: PluginFetchResponse, address: string): LinkMeta | null {
  if (!ok || !headers['content-type']?.includes('text/html')) return null;
  const head = new PageHead(bodyText);
  const image = head.meta('og:image');
  return {
    title: head.meta('og:title') ?? head.title(),
    description: head.meta('og:description', 'description'),
    image: image && (URL.parse(image, address)?.href ?? null),
    siteName: head.meta('og:site_name'),
  };
}
