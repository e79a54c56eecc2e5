/** A web address with what may be secret in it: a sign-in before the host, a query, a fragment. */
const ADDRESS = /([a-z][a-z\d+.-]{0,20}:\/\/)([^\s"'`<>]+)/gi;
/** Some messages name a path alone, or the address of a mail. */
const QUERY = /\?[\w.%[\]-]+=[^\s"'`<>]*/g;
/** In our own addresses on this computer, what lets whoever knows it read the workspace. */
const KEY = /-?[\da-f]{32,}/gi;

/** A text as the log may keep it: people send it along with their problems. */
export const withPlainAddresses = (text: string): string =>
  text.replace(ADDRESS, (_, scheme: string, rest: string) => scheme + plain(rest)).replace(QUERY, '');

function plain(address: string): string {
  const place = address.replace(/[?#].*/s, '');
  const [host = ''] = place.split('/');
  const named = host.slice(host.lastIndexOf('@') + 1);
  const path = place.slice(host.length);
  return /\.localhost(:\d+)?$/i.test(named) ? (named + path).replace(KEY, '') : named + path;
}
