/*
 * Checks the host rules for web requests: extracting a host, matching it against approved entries,
 * and combining an artifact's declarations with the person's approvals. The lists that an artifact
 * declares are read from its HTML.
 */
import { expect, test } from 'vitest';
import { domainApproved } from './approved-domains.ts';
import { artifactFetchAuthorizer, declaredDomainsOf, declaredLocalAddressesOf, domainOf } from './domains.ts';

test.each([
  ['https://API.Example.org:8443/x', 'api.example.org'],
  ['http://[::1]:80', '[::1]'],
  ['ftp://example.org', null],
  ['example.org', null],
])('the domain of %s', (url, domain) => expect(domainOf(url)).toBe(domain));

// Suffixes match only after a dot, which keeps `badexample.org` out. Only a lone `*` is a
// wildcard; `*.example.org` is compared literally.
test.each([
  ['example.org', ['example.org'], true],
  ['api.example.org', ['example.org'], true],
  ['badexample.org', ['example.org'], false],
  ['api.example.org', ['.Example.org'], true],
  ['anything.test', ['*'], true],
  ['api.example.org', ['*.example.org'], false],
  ['example.org', [], false],
])('%s under %j: %s', (host, entries, approved) => expect(domainApproved(host, entries)).toBe(approved));

test('an artifact reaches only what it declares and the person approves', () => {
  const reach = artifactFetchAuthorizer(['example.org', 'other.test'], ['example.org', 'third.test'], {
    declared: ['localhost:3000', 'nas.local'],
    approved: ['localhost:3000'],
  });
  expect(reach('https://api.example.org/data')).toBe('public');
  expect(reach('http://localhost:3000/data')).toBe('local');
  // Refused in turn for: plain http, no approval, no declaration, a local address declared but not
  // approved, and text that is no URL.
  for (const url of ['http://example.org', 'https://other.test', 'https://third.test', 'http://nas.local', 'x']) {
    expect(reach(url)).toBeNull();
  }
});

test('what an artifact declares', () => {
  const html = `<META  NAME='cvl-domains' content="*, .Example.org,example.org, localhost,10.0.0.1, ">
    <meta name="cvl-local-addresses" content="LOCALHOST:3000, 8.8.8.8, nas.local">`;
  // `.Example.org` and `example.org` become one entry only once the leading dot is gone, hence the
  // second removal of duplicates.
  expect(declaredDomainsOf(html)).toEqual(['example.org']);
  expect(declaredLocalAddressesOf(html)).toEqual(['localhost:3000', 'nas.local']);
  expect(declaredDomainsOf('<meta content="example.org" name="cvl-domains">')).toEqual([]);
});
