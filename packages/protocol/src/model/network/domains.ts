// Which hosts on the web may be reached, and what an HTML artifact asks to reach.
import { matchesLocalAddress, namesNonPublicAddress, parseLocalAddress, parseWebUrl } from './addresses.ts';
import { ANY_HOST, domainApproved, withoutLeadingDot } from './approved-domains.ts';

/** The host of a web address; an IPv6 host keeps its brackets. */
export const domainOf = (url: string): string | null => parseWebUrl(url)?.hostname.toLowerCase() ?? null;

/** What every address that the host resolves to must be. */
export type FetchReach = 'local' | 'public';

/** Decides about each hop of an artifact's web request, redirects included; nothing means refused. */
export function artifactFetchAuthorizer(
  declaredDomains: readonly string[],
  approvedDomains: readonly string[],
  localAddresses: { declared: readonly string[]; approved: readonly string[] },
): (url: string) => FetchReach | null {
  return (url) => {
    const { declared, approved } = localAddresses;
    if (matchesLocalAddress(declared, url) && matchesLocalAddress(approved, url)) return 'local';
    const host = domainOf(url);
    if (host === null || URL.parse(url)?.protocol !== 'https:') return null;
    return domainApproved(host, declaredDomains) && domainApproved(host, approvedDomains) ? 'public' : null;
  };
}

/** The content of the first such meta element, which must name itself before its content. */
export function metaContentOf(html: string, name: string): string | undefined {
  const meta = new RegExp(`<meta\\s+name=["']${name}["']\\s+content=["']([^"']*)["']`, 'i');
  return meta.exec(html)?.[1];
}

/** The list in that content: lower-case, each entry once. */
export function metaListOf(html: string, name: string): string[] {
  const entries = (metaContentOf(html, name) ?? '').split(',').map((entry) => entry.trim().toLowerCase());
  return [...new Set(entries.filter(Boolean))];
}

/** The public hosts that an artifact asks to fetch from. It can neither ask for all hosts nor for local ones. */
export function declaredDomainsOf(html: string): string[] {
  const entries = metaListOf(html, 'cvl-domains').map(withoutLeadingDot);
  return [...new Set(entries.filter((entry) => entry && entry !== ANY_HOST && !namesNonPublicAddress(entry)))];
}

export const declaredLocalAddressesOf = (html: string): string[] =>
  metaListOf(html, 'cvl-local-addresses').filter((entry) => parseLocalAddress(entry) !== null);
