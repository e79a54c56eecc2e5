/*
 * Pins down how a typed server address is completed with a scheme and a path, and which ones are
 * refused.
 */
import { expect, test } from 'vitest';
import { serverAddress } from './server-address.ts';

// A closing slash counts as a path of its own, so no "/v1" is added there.
test.each([
  [' ', ''],
  ['localhost:11434', 'http://localhost:11434/v1'],
  ['192.168.1.5:8080/api/v1 ', 'http://192.168.1.5:8080/api/v1'],
  ['nas:1234', 'http://nas:1234/v1'],
  ['models.example.org/v1', 'https://models.example.org/v1'],
  ['http://localhost:11434', 'http://localhost:11434/v1'],
  ['http://localhost:11434/', 'http://localhost:11434/'],
])('%j is understood as %j', (typed, address) => {
  expect(serverAddress(typed)).toBe(address);
});

test.each(['my server', 'ftp://models', 'http://'])('%j is refused', (typed) => {
  expect(() => serverAddress(typed)).toThrow('not the address');
});
