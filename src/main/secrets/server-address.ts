import { namesNonPublicAddress, parseWebUrl } from '@corvelane/protocol/model/network/addresses';

/**
 * The address of a model server as people type it: "localhost:11434" means "http://localhost:11434/v1", where such
 * servers answer. Blank for a blank one.
 */
export function serverAddress(typed: string): string {
  const text = typed.trim();
  if (!text) return '';
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `${isNear(text) ? 'http' : 'https'}://${text}`;
  const url = parseWebUrl(address);
  if (!url) throw new Error('This is not the address of a model server, such as http://localhost:11434/v1.');
  return url.pathname === '/' && !url.search && !address.endsWith('/') ? `${url.origin}/v1` : address;
}

/** On this computer or its own network, where servers rarely speak https. */
function isNear(address: string): boolean {
  const host = URL.parse(`http://${address}`)?.hostname ?? '';
  return namesNonPublicAddress(host) || !host.includes('.') || host.endsWith('.local');
}
