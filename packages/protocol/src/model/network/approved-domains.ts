// The entries by which a person approves hosts on the web.

/** As an entry it approves every host. */
export const ANY_HOST = '*';

export const withoutLeadingDot = (entry: string): string => entry.replace(/^\./, '');

/** An entry approves its host and every subdomain. */
export function domainApproved(host: string, entries: readonly string[]): boolean {
  return entries
    .map((entry) => withoutLeadingDot(entry.toLowerCase()))
    .some((entry) => entry === ANY_HOST || entry === host || host.endsWith(`.${entry}`));
}
