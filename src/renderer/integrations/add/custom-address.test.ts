import { expect, test } from 'vitest';
import { CustomAddress } from './custom-address.ts';

function typed(name: string, url: string, headers: { key: string; value: string }[] = []): CustomAddress {
  const server = new CustomAddress();
  server.name.set(name);
  server.url.set(url);
  server.headers.set(headers);
  return server;
}

test.each([
  ['https://a.example/mcp', 'https://a.example/mcp'],
  [' a.example/mcp ', 'https://a.example/mcp'],
  ['localhost:3000/mcp', 'http://localhost:3000/mcp'],
  ['127.0.0.1:3000', 'http://127.0.0.1:3000'],
])('the address %j is taken as %s', (address, url) => {
  expect(typed(' Team notes ', address).request()).toEqual({ custom: { name: 'Team notes', url }, scope: 'workspace' });
});

test.each([
  [' slack ', 'a.example', '"Slack" is a built-in connector.'],
  ['Files', 'file:///etc', 'That is no web address.'],
  ['Files', 'a b', 'That is no web address.'],
])('%j at %j is refused', (name, url, sentence) => expect(() => typed(name, url).request()).toThrow(sentence));

test('headers without a name are left out, and the last of a name counts', () => {
  const value = '${KEY}';
  const header = (key: string, value: string) => ({ key, value });
  const headersOf = (...headers: { key: string; value: string }[]) => typed('A', 'a.example', headers).request().custom;
  expect(headersOf(header(' ', 'x'))).not.toHaveProperty('headers');
  expect(headersOf(header(' X-Key ', 'old'), header('', 'x'), header('X-Key', value)).headers).toEqual({
    'X-Key': value,
  });
});
