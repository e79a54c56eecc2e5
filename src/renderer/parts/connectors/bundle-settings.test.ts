import { expect, test } from 'vitest';
import {
  saveUserConfig,
  typedUserConfig,
  userConfigComplete,
  userConfigDefaults,
  userConfigFormValues,
} from './bundle-settings.ts';

const SCHEMA = {
  token: { type: 'string', required: true, sensitive: true },
  folders: { type: 'directory', multiple: true, default: ['a', 'b'] },
  limit: { type: 'number', default: 10 },
  deep: { type: 'boolean', required: true },
  quiet: { type: 'boolean', default: true },
};

test('a form begins with what the bundle suggests', () => {
  expect(userConfigDefaults(SCHEMA)).toEqual({ folders: 'a, b', limit: '10', quiet: true });
  expect(userConfigFormValues({ folders: ['x', 'y'], limit: 3, deep: false })).toEqual({
    folders: 'x, y',
    limit: '3',
    deep: false,
  });
});

test.each([
  [{}, false],
  [{ token: '  ' }, false],
  [{ token: 'a' }, true],
])('%o is complete: %s', (form, complete) => expect(userConfigComplete(SCHEMA, form)).toBe(complete));

test.each([
  [
    { folders: ' a,, b c ,', limit: 'abc', deep: true },
    { folders: ['a', 'b c'], deep: true, quiet: false },
  ],
  [
    { token: 'x', limit: '' },
    { token: 'x', limit: 0, deep: false, quiet: false },
  ],
  [
    { limit: '2.5', other: 'x' },
    { limit: 2.5, deep: false, quiet: false },
  ],
])('%o is kept as %o', (form, stored) => expect(typedUserConfig(SCHEMA, form)).toEqual(stored));

test('secrets go to the keychain, and a value that cannot be kept is no success', async () => {
  const kept: unknown[] = [];
  let error: string | undefined;
  const bridge = {
    connectorSetSecret: async (...secret: unknown[]) => (kept.push(['secret', ...secret]), { error }),
    connectorSetUserConfigValue: async (...value: unknown[]) => (kept.push(['value', ...value]), {}),
  };
  const values = { limit: 3, token: 'abc' };
  await saveUserConfig(bridge, 'cnx_a', SCHEMA, values);
  expect(kept.splice(0)).toEqual([
    ['secret', 'cnx_a', 'token', 'abc'],
    ['value', 'cnx_a', 'limit', 3],
  ]);
  error = 'The keychain is locked.';
  await expect(saveUserConfig(bridge, 'cnx_a', SCHEMA, values)).rejects.toThrow(error);
  expect(kept).toHaveLength(1);
});
