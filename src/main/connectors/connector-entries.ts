// The connectors' part of the secrets file: what the person typed for them, and what their sign-ins brought.
import { ConnectorId } from '@corvelane/protocol/model/connectors/connectors';
import {
  ConnectorOAuthClient,
  ConnectorOAuthTokens,
  OwnAppCredentials,
} from '@corvelane/protocol/model/connectors/connector-account';
import { openRecord, z } from '@corvelane/protocol/util/schema';
import { parseJsonAs } from '@corvelane/storage/json-file';
import type { KeptIn } from '@corvelane/shared/bridge/connectors';
import type { TokenIo } from '../secrets/vault.ts';

/** Entries of our own. Every other one is a secret that the connector's page names. */
export const OAUTH_ENTRY = 'oauth';
export const OWN_APP_ENTRY = 'own-app';
/** Its server refused what we have. */
export const EXPIRED_ENTRY = 'expired';
const OWN_ENTRIES: ReadonlySet<string> = new Set([OAUTH_ENTRY, OWN_APP_ENTRY, EXPIRED_ENTRY]);

/** Of one connector, by name. */
export type Entries = ReadonlyMap<string, string>;
const NO_ENTRIES: Entries = new Map();

const StoredOAuthState = openRecord({
  tokens: ConnectorOAuthTokens.optional(),
  clientInformation: ConnectorOAuthClient.optional(),
  /** In milliseconds, when it was renewed without the person. */
  renewedAt: z.number().optional(),
});
type StoredOAuthState = z.infer<typeof StoredOAuthState>;

export interface ConnectorEntries {
  all(): ReadonlyMap<ConnectorId, Entries>;
  of(id: ConnectorId): Entries;
  /** Null takes an entry away. */
  change(id: ConnectorId, changes: Readonly<Record<string, string | null>>): KeptIn;
  clear(isGone: (id: ConnectorId) => boolean): void;
}

export function connectorEntries(io: TokenIo): ConnectorEntries {
  function all(): Map<ConnectorId, Map<string, string>> {
    const found = new Map<ConnectorId, Map<string, string>>();
    for (const [key, value] of Object.entries(io.readAll())) {
      const split = splitKey(key);
      if (!split) continue;
      const entries = found.get(split.id) ?? new Map<string, string>();
      found.set(split.id, entries.set(split.name, value));
    }
    return found;
  }

  return {
    all,
    of: (id) => all().get(id) ?? NO_ENTRIES,
    change(id, changes) {
      const secrets = new Map(Object.entries(io.readAllForUpdate()));
      for (const [name, value] of Object.entries(changes)) {
        if (value === null) secrets.delete(`${id}:${name}`);
        else secrets.set(`${id}:${name}`, value);
      }
      return io.writeAll(Object.fromEntries(secrets)) ? 'keychain' : 'session';
    },
    clear(isGone) {
      const before = Object.entries(io.readAllForUpdate());
      const kept = before.filter(([key]) => {
        const split = splitKey(key);
        return !split || !isGone(split.id);
      });
      if (kept.length < before.length) io.writeAll(Object.fromEntries(kept));
    },
  };
}

/** Other parts keep theirs in the same file, under keys that are no connector's. */
function splitKey(key: string): { id: ConnectorId; name: string } | null {
  const colon = key.indexOf(':');
  const id = key.slice(0, colon);
  return colon > 0 && ConnectorId.safeParse(id).success ? { id, name: key.slice(colon + 1) } : null;
}

/** The secrets that the connector's page names. */
export const pageSecrets = (entries: Entries): [name: string, value: string][] =>
  [...entries].filter(([name]) => !OWN_ENTRIES.has(name));

/** Empty where there is none, or one that cannot be read. */
export function oauthStateIn(entries: Entries): StoredOAuthState {
  const state = parseJsonAs(entries.get(OAUTH_ENTRY) ?? '', StoredOAuthState);
  return state.ok ? state.value : {};
}

export function ownAppIn(entries: Entries): OwnAppCredentials | null {
  const credentials = parseJsonAs(entries.get(OWN_APP_ENTRY) ?? '', OwnAppCredentials);
  return credentials.ok ? credentials.value : null;
}
