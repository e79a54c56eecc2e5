/*
 * Checks how keys, tokens and the approval secret survive restarts, failed writes and a keychain
 * that is missing, locked or holds another key. A restart is played by building a second vault or
 * secret source over the same file, so what it returns must have come from disk. The shared codec
 * stands for a working keychain, NO_ENCRYPTION for none, and a codec with fresh random bytes for a
 * foreign one.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { holdFolder } from '@corvelane/storage/make-folder';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { approvalSecretSource } from './approval-secret.ts';
import { codecWith, keychainCodec, NO_ENCRYPTION } from './codec.ts';
import { providerKeys, readSecret } from './provider-keys.ts';
import { secretsVault } from './vault.ts';

const key = randomBytes(32);
const codec = codecWith(key);
let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'));
  file = join(folder, 'file');
  // Several cases log on purpose, so the console is silenced; restoring the mocks afterwards
  // brings it back.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('keys are kept for the next start, and never in the clear', () => {
  const vault = secretsVault(file, codec);
  expect(vault.save('openai', '  sk-secret ')).toBe('keychain');
  // Connection tokens share one map and one file with the provider keys. Writing replaces the map,
  // so the current entries are spread in first; without them the key saved above would be lost.
  expect(vault.tokenIo.writeAll({ ...vault.tokenIo.readAllForUpdate(), 'cnx_a:token': 'tok' })).toBe(true);
  // Latin-1 maps each byte to one character, so encrypted bytes can be searched as text. The
  // profile's name must not show either, not just the key.
  expect(readFileSync(file).toString('latin1')).not.toMatch(/sk-secret|openai|tok/);

  const next = secretsVault(file, codec);
  expect(next.saved('openai')).toEqual({ key: 'sk-secret', source: 'keychain' });
  // A key of blanks counts as empty once trimmed and removes the entry, while the token beside it
  // stays.
  expect(next.save('openai', '   ')).toBe('none');
  expect(secretsVault(file, codec).stored()).toEqual({ 'cnx_a:token': 'tok' });
});

test('without a keychain everything works until the application ends, and nothing is written', () => {
  const vault = secretsVault(file, NO_ENCRYPTION);
  expect(vault.canPersist()).toBe(false);
  expect(vault.save('openai', 'sk')).toBe('session');
  // False says that nothing reached the disk, not that the token was lost: the next line finds it
  // in memory.
  expect(vault.tokenIo.writeAll({ ...vault.tokenIo.readAllForUpdate(), 'cnx_a:token': 'tok' })).toBe(false);
  expect(vault.stored()).toEqual({ openai: 'sk', 'cnx_a:token': 'tok' });
  vault.clearSession();
  expect(vault.saved('openai')).toEqual({ key: null, source: 'none' });
  expect(existsSync(file)).toBe(false);
});

test('what cannot be written lasts until the application ends, or until it can', () => {
  const place = join(folder, 'not there');
  onTestFinished(holdFolder(place)); // or it would be made
  const vault = secretsVault(join(place, 'file'), codec);
  expect(vault.save('openai', 'sk')).toBe('session');
  expect(vault.tokenIo.writeAll({ ...vault.tokenIo.readAllForUpdate(), 'cnx_a:token': 'tok' })).toBe(false);
  expect([vault.saved('openai').source, vault.stored()]).toEqual(['session', { openai: 'sk', 'cnx_a:token': 'tok' }]);
  mkdirSync(place);
  // Once the folder exists, the next save also writes what was waiting in memory, so the token
  // comes back from disk though it was not saved again.
  expect(vault.save('openai', 'new')).toBe('keychain');
  expect(secretsVault(join(place, 'file'), codec).stored()).toEqual({ openai: 'new', 'cnx_a:token': 'tok' });
});

test('a vault of another key is left as it is', () => {
  secretsVault(file, codecWith(randomBytes(32))).save('openai', 'old');
  const before = readFileSync(file);
  const vault = secretsVault(file, codec);
  expect(vault.save('openai', 'new')).toBe('session');
  expect(vault.saved('openai')).toEqual({ key: 'new', source: 'session' });
  // Setting a key can fall back to the session, but removing one or replacing the whole map cannot
  // be done without reading the file, so these throw instead of seeming to work.
  expect(() => vault.save('openai', '')).toThrow('could not decrypt');
  expect(() => vault.tokenIo.writeAll({})).toThrow(expect.objectContaining({ code: 'secrets_unavailable' }));
  // The bytes are compared because the file may still be opened with its own key later;
  // overwriting it would lose the old entries for good.
  expect(readFileSync(file)).toEqual(before);
});

test('a vault with something else in it is set aside', () => {
  // This decrypts and parses well, but is a list where a map is expected. The file is kept under
  // the name with ".bad", and the vault starts empty.
  writeFileSync(file, codec.encrypt('["no map"]'));
  expect(secretsVault(file, codec).stored()).toEqual({});
  expect(existsSync(`${file}.bad`)).toBe(true);
});

test('a key in the environment comes before a stored one', () => {
  vi.stubEnv('OPENAI_API_KEY', 'env');
  // An empty variable counts as not set, so the stored key for mistral is used. The custom profile
  // has no variable at all.
  vi.stubEnv('MISTRAL_API_KEY', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const vault = secretsVault(file, codec);
  for (const id of ['openai', 'mistral', 'custom']) vault.save(id, 'stored');
  expect(readSecret(vault, 'openai')).toEqual({ key: 'env', source: 'env' });
  expect(providerKeys(vault)).toMatchObject({ openai: 'env', mistral: 'stored', custom: 'stored' });
});

test('the approval secret outlasts a keychain that comes later, and one that goes', () => {
  const plain = approvalSecretSource(file, NO_ENCRYPTION)();
  expect(plain).toMatch(/^[0-9a-f]{64}$/);
  // The mask drops the file type bits and leaves the permissions: reading and writing for the
  // owner alone.
  expect(statSync(file).mode & 0o777).toBe(0o600);

  // Finding the secret in plain text while encryption is available rewrites the file encrypted and
  // keeps the same value. The next call therefore has to decrypt it.
  expect(approvalSecretSource(file, codec)()).toBe(plain);
  expect(readFileSync(file).toString('latin1')).not.toContain(plain);
  expect(approvalSecretSource(file, codec)()).toBe(plain);

  const encrypted = readFileSync(file);
  const withoutKeychain = approvalSecretSource(file, NO_ENCRYPTION);
  expect(withoutKeychain()).toMatch(/^[0-9a-f]{64}$/);
  // The file cannot be decrypted here, so a new secret is minted and held in memory by this
  // source. Without that, each call would sign with a different one.
  expect(withoutKeychain()).toBe(withoutKeychain());
  expect(withoutKeychain()).not.toBe(plain);
  // The encrypted file must stay untouched, so that the first secret is back when the keychain is.
  expect(readFileSync(file)).toEqual(encrypted);
});

test('one key in the keychain opens what was written before', async () => {
  const entries = new Map<string, string>();
  const keychain = {
    read: async (name: string) => entries.get(name) ?? null,
    write: async (name: string, value: string) => void entries.set(name, value),
  };
  const [first, second] = [keychainCodec(keychain), keychainCodec(keychain)];
  // The calls run one after the other: the first finds no key, makes one and writes it, and the
  // second reads that same key.
  expect([await first.open(), await second.open()]).toEqual([true, true]);
  expect(second.decrypt(first.encrypt('text'))).toBe('text');
});

test('a locked keychain gives back what it held once it is opened, and keeps what came meanwhile', async () => {
  secretsVault(file, codec).save('openai', 'old');
  // One answer for each attempt to open: the first is refused, the second brings the key that the
  // file was written with.
  const answers = [Promise.reject(new Error('dismissed')), Promise.resolve(key.toString('base64'))];
  const late = keychainCodec({ read: () => answers.shift()!, write: async () => {} });
  const vault = secretsVault(file, late);
  expect([await late.open(), vault.isLocked(), vault.canPersist()]).toEqual([false, true, false]);
  expect(vault.save('mistral', 'new')).toBe('session');
  // A failed attempt is forgotten when it ends, so opening again asks the keychain anew instead of
  // repeating the first result.
  expect([await late.open(), vault.isLocked()]).toEqual([true, false]);
  // Writes the entries that were saved while the keychain was locked. They join those already in
  // the file, so "old" and "new" are both there afterwards.
  vault.keepSession();
  expect(secretsVault(file, codec).stored()).toEqual({ openai: 'old', mistral: 'new' });
});
