/*
 * Points the session bus at a socket that does not exist, so every use of the keychain fails:
 * available() turns that into false, while read and write reject.
 */
import { expect, test, vi } from 'vitest';
import { openKeychain } from './keychain.ts';

test.runIf(process.platform === 'linux')('without a keychain nothing is kept, not even for this run', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  const keychain = openKeychain('corvelane-test');
  expect(await keychain.available()).toBe(false);
  await expect(keychain.write('key', 'secret')).rejects.toThrow('The keychain of this computer cannot be used.');
  await expect(keychain.read('key')).rejects.toThrow('The keychain of this computer cannot be used.');
});
