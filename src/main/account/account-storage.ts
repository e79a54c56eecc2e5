import { rmSync } from 'node:fs';
import { ownEntry, z } from '@corvelane/protocol/util/schema';
import { readFileIfPresentSync } from '@corvelane/storage/guarded-read';
import { parseJsonAs } from '@corvelane/storage/json-file';
import { reasonOf } from '@corvelane/storage/reason-of';
import { writeOrLog } from '../files/write-or-log.ts';
import type { SecretCodec } from '../secrets/codec.ts';

/** In the application's own files. */
export const ACCOUNT_FILE = 'account';

const Entries = z.record(z.string(), z.unknown());
type Entries = z.infer<typeof Entries>;

/** What this device remembers of the account: the session first of all, so no other program may read it. */
export interface AccountStorage {
  /** Undefined unless the schema takes what is kept there. */
  read<T>(key: string, schema: z.ZodType<T>): T | undefined;
  /** Null removes the entry. */
  write(key: string, value: unknown): void;
}

/** Without a keychain the account is remembered only until the application ends. One that opens late is asked then. */
export function accountStorage(filePath: string, codec: SecretCodec): AccountStorage {
  let held: Entries = {};
  let isLoaded = false;
  function all(): Entries {
    if (isLoaded || !codec.isEncryptionAvailable()) return held;
    isLoaded = true;
    return (held = { ...load(filePath, codec), ...held });
  }
  return {
    read: (key, schema) => schema.safeParse(ownEntry(all(), key)).data,
    write(key, value) {
      const entries = all();
      if (value === null && !Object.hasOwn(entries, key)) return;
      if (value === null) delete entries[key];
      else entries[key] = value;
      if (codec.isEncryptionAvailable()) writeOrLog(filePath, codec.encrypt(JSON.stringify(entries)), { mode: 0o600 });
      else rmSync(filePath, { force: true }); // of an earlier session, which must not come back after this one
    },
  };
}

function load(filePath: string, codec: SecretCodec): Entries {
  const bytes = readFileIfPresentSync(filePath);
  if (!bytes) return {};
  try {
    const parsed = parseJsonAs(codec.decrypt(bytes), Entries);
    if (parsed.ok) return parsed.value;
  } catch (error) {
    // Signing in again replaces it.
    console.warn(`account: ${filePath} cannot be read, so nobody is signed in. ${reasonOf(error)}`);
  }
  return {};
}
