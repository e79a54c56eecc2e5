/*
 * Checks with tables of inputs that pasted configurations are read, refused or split into page
 * text and secrets, and that sign-in messages give up their address and code. Nothing here touches
 * an engine or a server.
 */
import { expect, test } from 'vitest';
import { parseDeviceCode } from './device-code.ts';
import { extractPastedSecrets, headerSecretName, pastedServers } from './pasted-config.ts';

const config = (key: string, servers: object): string => JSON.stringify({ [key]: servers });

// Between them the rows cover the accepted top keys, arguments kept beside the path, the longer
// transport name that becomes http, serverUrl in place of url, and an address of the wrong type.
test.each([
  [config('mcpServers', { a: { command: 'npx', args: ['x'], disabled: true } }), { command: 'npx', args: ['x'] }],
  [
    config('context_servers', { a: { command: { path: 'uvx', args: ['y'] }, env: {} } }),
    { command: 'uvx', args: ['y'] },
  ],
  [config('servers', { a: { type: 'sse', url: 'https://x.example' } }), { type: 'sse', url: 'https://x.example' }],
  [
    config('mcpServers', { a: { type: 'streamable-http', serverUrl: 'https://x.example' } }),
    { type: 'http', url: 'https://x.example' },
  ],
  [config('servers', { a: { url: 7 } }), null],
])('%s is read', (text, server) => {
  const read = pastedServers(text).get('a');
  if (server) expect(read).toMatchObject(server);
  else expect(read).toBeNull();
});

test.each([
  ['{', 'That is not valid JSON.'],
  ['{}', 'Expected a "mcpServers", "context_servers" or "servers" object.'],
  ['{"servers": []}', 'servers Invalid input: expected record, received array'],
])('%s is refused', (text, sentence) => expect(() => pastedServers(text)).toThrow(sentence));

test('values become secrets, unless they are blank or name one', () => {
  // C is blank and B already names a secret, so both stay as they are; the hyphen in D-E cannot
  // stand in a secret's name and becomes an underscore.
  expect(extractPastedSecrets({ A: 'x', B: '${OTHER}', C: ' ', 'D-E': 'y' })).toEqual({
    template: { A: '${A}', B: '${OTHER}', C: ' ', 'D-E': '${D_E}' },
    secrets: { A: 'x', D_E: 'y' },
  });
  expect(['X-API-Key', 'Authorization'].map(headerSecretName)).toEqual(['X_API_KEY', 'AUTHORIZATION']);
});

// The full stop after the address and the escaped quotes must not end up in it. Text that is not a
// JSON object with a message is itself the message.
test.each([
  [
    'To sign in, open https://login.example/device. Then enter the code ABCD-1234 to go on.',
    { verificationUrl: 'https://login.example/device', userCode: 'ABCD-1234', success: false },
  ],
  [
    '{"message":"Code: XY12Z at \\"http://a.example/x\\",","success":false}',
    { userCode: 'XY12Z', verificationUrl: 'http://a.example/x' },
  ],
  ['{"success":true}', { success: true, message: '{"success":true}' }],
  ['[1]', { success: false, message: '[1]' }],
])('%s says how to sign in', (text, code) => expect(parseDeviceCode(text)).toMatchObject(code));
