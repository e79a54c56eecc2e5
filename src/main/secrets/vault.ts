import { existsSync } from 'node:fs';
import { ownEntry, z } from '@corvelane/protocol/util/schema';
import { quarantineFileSync, readFileIfPresentSync } from '@corvelane/storage/guarded-read';
import { parseJsonAs } from '@corvelane/storage/json-file';
import { writeOrLog } from '../files/write-or-log.ts';
import type { SecretCodec } from './codec.ts';

/**
 * Everything secret by name: provider keys under the id of their profile, others under "<connector id>:<name>" and
 * "plugin:<plugin id>:<name>".
 */
const StoredSecrets = z.record(z.string(), z.string());
type StoredSecrets = z.infer<typeof StoredSecrets>;

type StoredIn = 'keychain' | 'session' | 'none';

class SecretsUnavailableError extends Error {
  override readonly name = 'SecretsUnavailableError';
  readonly code = 'secrets_unavailable';
  readonly filePath: string;
  constructor(filePath: string) {
    super(`could not decrypt ${filePath}, so no secret can be saved to it this session`);
    this.filePath = filePath;
  }
}

/** The whole map, for those who keep several entries in it. */
export interface TokenIo {
  readAll(): StoredSecrets;
  readAllForUpdate(): StoredSecrets;
  /** False when the entries last only until the application ends. */
  writeAll(secrets: StoredSecrets): boolean;
}

export interface SecretsVault {
  stored(): StoredSecrets;
  saved(profileId: string): { key: string; source: 'session' | 'keychain' } | { key: null; source: 'none' };
  /** Answers where the key went; a blank one is forgotten. */
  save(profileId: string, key: string): StoredIn;
  /** Whether a key saved now would outlast the application. */
  canPersist(): boolean;
  /** Whether there are entries that nobody can read while the keychain is not open. */
  isLocked(): boolean;
  /** Keeps what was entered while the keychain was not open. */
  keepSession(): void;
  clearSession(): void;
  readonly tokenIo: TokenIo;
}

export function secretsVault(filePath: string, codec: SecretCodec): SecretsVault {
  /** What there is no file for, for as long as the application runs. */
  let session: StoredSecrets = {};
  /** All that there is, while the file could not take it: on a full disk, say. */
  let unwritten: StoredSecrets | null = null;
  /** The file belongs to another key, which may come back: it is not to be replaced. */
  let undecryptable = false;

  /** Null while the file can be neither read nor written. */
  function load(): StoredSecrets | null {
    if (undecryptable || !codec.isEncryptionAvailable()) return null;
    if (unwritten) return unwritten;
    const bytes = readFileIfPresentSync(filePath);
    if (!bytes) return {};
    let text: string;
    try {
      text = codec.decrypt(bytes);
    } catch (error) {
      undecryptable = true;
      console.error(`secrets: could not decrypt ${filePath}; stored keys are unavailable this session`, error);
      return null;
    }
    const parsed = parseJsonAs(text, StoredSecrets);
    if (parsed.ok) return parsed.value;
    quarantineFileSync(filePath);
    return {};
  }

  function loadForUpdate(): StoredSecrets | null {
    const stored = load();
    if (undecryptable) throw new SecretsUnavailableError(filePath);
    return stored;
  }

  function persist(secrets: StoredSecrets): boolean {
    const written = writeOrLog(filePath, codec.encrypt(JSON.stringify(secrets)));
    unwritten = written ? null : secrets;
    return written;
  }

  const stored = (): StoredSecrets => ({ ...load(), ...session });

  return {
    stored,
    saved(profileId) {
      const held = ownEntry(session, profileId);
      if (held) return { key: held, source: 'session' };
      const key = ownEntry(load() ?? {}, profileId);
      return key ? { key, source: unwritten ? 'session' : 'keychain' } : { key: null, source: 'none' };
    },
    save(profileId, given) {
      const key = given.trim();
      const { [profileId]: _, ...others } = session;
      if (!key) {
        session = others;
        const { [profileId]: old, ...rest } = loadForUpdate() ?? {};
        if (old !== undefined) persist(rest);
        return 'none';
      }
      const secrets = load();
      session = secrets ? others : { ...others, [profileId]: key };
      return secrets && persist({ ...secrets, [profileId]: key }) ? 'keychain' : 'session';
    },
    canPersist: () => load() !== null,
    isLocked: () => !codec.isEncryptionAvailable() && existsSync(filePath),
    keepSession() {
      const secrets = load();
      if (secrets && Object.keys(session).length > 0 && persist({ ...secrets, ...session })) session = {};
    },
    clearSession() {
      session = {};
      unwritten = null;
    },
    tokenIo: {
      readAll: stored,
      readAllForUpdate: () => loadForUpdate() ?? { ...session },
      writeAll(secrets) {
        if (loadForUpdate() !== null) return persist(secrets);
        session = { ...secrets };
        return false;
      },
    },
  };
}
