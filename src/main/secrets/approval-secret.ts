import { randomBytes } from 'node:crypto';
import { quarantineFileSync, readFileIfPresentSync } from '@corvelane/storage/guarded-read';
import { writeOrLog } from '../files/write-or-log.ts';
import type { SecretCodec } from './codec.ts';

const SECRET = /^[0-9a-f]{64}$/;
const OWNER_ONLY = { mode: 0o600 };

/** The secret of this device that signs tool approvals; without it, whoever edits a transcript could approve things. */
export function approvalSecretSource(filePath: string, codec: SecretCodec): () => string {
  let held: string | undefined;

  function write(secret: string): boolean {
    const data = codec.isEncryptionAvailable() ? codec.encrypt(secret) : secret;
    return writeOrLog(filePath, data, OWNER_ONLY);
  }

  /** Undefined where there is none yet; null where the file belongs to another key. */
  function stored(): string | null | undefined {
    const bytes = readFileIfPresentSync(filePath);
    if (!bytes) return undefined;
    const text = bytes.toString('utf8').trim();
    if (!text) {
      quarantineFileSync(filePath);
      return undefined;
    }
    if (SECRET.test(text)) {
      // Written while there was no keychain.
      if (codec.isEncryptionAvailable()) write(text);
      return text;
    }
    try {
      const secret = codec.decrypt(bytes).trim();
      return SECRET.test(secret) ? secret : null;
    } catch {
      return null;
    }
  }

  return () => {
    if (held !== undefined) return held;
    const found = stored();
    if (found) return found;
    const minted = randomBytes(32).toString('hex');
    if (found === null) {
      console.error(`approval secret: could not decrypt ${filePath}; this session signs with a secret of its own`);
      held = minted;
    } else if (!write(minted)) {
      held = minted;
    }
    return minted;
  };
}
