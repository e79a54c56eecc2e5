import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { Keychain } from '@corvelane/desktop';
import { reasonOf } from '@corvelane/storage/reason-of';

const CIPHER = 'aes-256-gcm';
const KEY_NAME = 'encryption-key';
const [KEY_BYTES, IV_BYTES, TAG_BYTES] = [32, 12, 16];

/** Encrypts what the application keeps on disk, with a key that only the person's login opens. */
export interface SecretCodec {
  isEncryptionAvailable(): boolean;
  encrypt(text: string): Uint8Array;
  /** Fails for anything that was not encrypted with the same key. */
  decrypt(bytes: Uint8Array): string;
}

/** A codec that works once the keychain is open, which may be when its person has typed a password. */
interface KeychainCodec extends SecretCodec {
  /** Asks the keychain again where it was not opened. True once it is open. */
  open(): Promise<boolean>;
}

/** The key is read once, since keychains answer late and the files are read at once. */
export function keychainCodec(keychain: Pick<Keychain, 'read' | 'write'>): KeychainCodec {
  let codec = NO_ENCRYPTION;
  let opening: Promise<boolean> | undefined;

  async function readKey(): Promise<boolean> {
    try {
      let key = await keychain.read(KEY_NAME);
      if (!key) {
        key = randomBytes(KEY_BYTES).toString('base64');
        await keychain.write(KEY_NAME, key);
      }
      codec = codecWith(Buffer.from(key, 'base64'));
    } catch (error) {
      console.warn(`secrets: keys last only until Corvelane ends. ${reasonOf(error)}`);
    }
    opening = undefined;
    return codec.isEncryptionAvailable();
  }
  return {
    open: async () => codec.isEncryptionAvailable() || (opening ??= readKey()),
    isEncryptionAvailable: () => codec.isEncryptionAvailable(),
    encrypt: (text) => codec.encrypt(text),
    decrypt: (bytes) => codec.decrypt(bytes),
  };
}

export const NO_ENCRYPTION: SecretCodec = {
  isEncryptionAvailable: () => false,
  encrypt: unavailable,
  decrypt: unavailable,
};

function unavailable(): never {
  throw new Error('There is no keychain to encrypt with.');
}

export function codecWith(key: Uint8Array): SecretCodec {
  return {
    isEncryptionAvailable: () => true,
    encrypt(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(CIPHER, key, iv);
      const data = [cipher.update(text, 'utf8'), cipher.final()];
      return Buffer.concat([iv, cipher.getAuthTag(), ...data]);
    },
    decrypt(bytes) {
      const iv = bytes.subarray(0, IV_BYTES);
      const data = bytes.subarray(IV_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      return Buffer.concat([decipher.update(data), decipher.final()]).toString('utf8');
    },
  };
}
