/*
 * Pins how address text is sorted into kinds, and which entries and URLs count as local. The
 * tables run from single literals, through parsing an entry, to matching a parsed entry against a
 * URL. Each row is a separate test, and none opens a connection.
 */
import { expect, test } from 'vitest';
import { addressKind, matchesLocalAddress, namesNonPublicAddress, parseLocalAddress } from './addresses.ts';

test.each([
  ['93.184.216.34', 'public'],
  ['2606:4700::1111', 'public'],
  ['127.8.9.1', 'local'],
  ['10.0.0.1', 'local'],
  ['172.31.0.1', 'local'],
  ['192.168.1.1', 'local'],
  ['100.64.0.1', 'local'],
  ['::1', 'local'],
  ['fd00::1', 'local'],
  ['::ffff:127.0.0.1', 'local'],
  ['64:ff9b::c0a8:1', 'local'],
  ['::c0a8:1', 'local'],
  ['64:ff9b::808:808', 'public'],
  ['169.254.1.1', 'link-local'],
  ['fe80::1', 'link-local'],
  ['0.0.0.0', 'reserved'],
  ['::', 'reserved'],
  ['255.255.255.255', 'reserved'],
  ['224.0.0.1', 'reserved'],
  ['192.0.2.1', 'reserved'],
  ['198.18.0.1', 'reserved'],
  ['2002:c0a8:1::', 'reserved'],
  ['2001::1', 'reserved'],
  ['::ffff:0:127.0.0.1', 'reserved'],
  ['127.1', null],
  ['0177.0.0.1', null],
  ['0x7f000001', null],
  ['2130706433', null],
  ['localhost', null],
  ['', null],
])('%s is %s', (text, kind) => expect(addressKind(text)).toBe(kind));

test.each([
  ['[::1]', { host: '[::1]', port: null }],
  ['127.0.0.1:8080', { host: '127.0.0.1', port: '8080' }],
  ['10.1.2.3', { host: '10.1.2.3', port: null }],
  ['[fd00::1]:1', { host: '[fd00::1]', port: '1' }],
  ['[::ffff:7f00:1]', { host: '[::ffff:7f00:1]', port: null }],
  ['localhost:65535', { host: 'localhost', port: '65535' }],
  ['nas.local:5000', { host: 'nas.local', port: '5000' }],
])('%s is a local address', (entry, address) => expect(parseLocalAddress(entry)).toEqual(address));

test.each([
  '8.8.8.8',
  '169.254.1.1',
  '[fe80::1]',
  '0.0.0.0',
  '127.1',
  '0x7f.1',
  '[0:0:0:0:0:0:0:1]',
  '[::ffff:127.0.0.1]',
  'Localhost',
  'localhost:0',
  'localhost:65536',
  'localhost.',
  '-a.local',
  'a..b',
  'http://localhost',
  'localhost/x',
  'me@localhost',
  '::1',
  'localhost\n',
  '',
])('%j is no local address', (entry) => expect(parseLocalAddress(entry)).toBeNull());

test.each([
  ['localhost', 'http://localhost:3000/a', true],
  ['localhost', 'https://LOCALHOST', true],
  ['localhost:3000', 'http://localhost:3000', true],
  ['localhost:3000', 'http://localhost', false],
  ['localhost:80', 'http://localhost:80/', true],
  ['localhost:443', 'http://localhost', false],
  ['127.0.0.1', 'http://2130706433/', true],
  ['localhost', 'ws://localhost', false],
  ['localhost', 'http://a.localhost', false],
  ['localhost/', 'http://localhost', false],
  ['localhost', 'localhost', false],
])('%s approves %s: %s', (entry, url, approved) => expect(matchesLocalAddress([entry], url)).toBe(approved));

test('names of non-public addresses', () => {
  expect(['LocalHost', '[::1]', '10.0.0.1', '169.254.0.1', '0.0.0.0'].every(namesNonPublicAddress)).toBe(true);
  // `nas.local` is not flagged, since a name other than localhost is never resolved here.
  expect(['example.org', 'nas.local', '8.8.8.8', '[2606:4700::1111]'].some(namesNonPublicAddress)).toBe(false);
});
