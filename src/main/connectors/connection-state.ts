/*
 * Works out from a connector's held entries and the device's records whether it is connected or
 * expired, which secrets are set and whose sign-in it is. Entries that were kept for something
 * else count as expired, however complete they are.
 */
import type { ConnectorsStateFile } from '@corvelane/protocol';
import type { ConnectorOAuthTokens } from '@corvelane/protocol/model/connectors/connector-account';
import { connectorConnected } from '@corvelane/protocol/model/connectors/connectors';
import { isObject } from '@corvelane/protocol/util/objects';
import { parseJson } from '@corvelane/storage/json-file';
import type { ConnectorAuthSummary, ConnectorConnection } from '@corvelane/shared/bridge/connectors';
import { EXPIRED_ENTRY, oauthStateIn, type Entries } from './connector-entries.ts';
import { isKeptFor } from './kept-connectors.ts';

/** Whether a connector can be used, as the window shows it. Never tells a secret. */
export function connectionState(
  { id, auth, secrets = [], signIn, url }: ConnectorAuthSummary,
  held: Entries,
  state: Pick<ConnectorsStateFile, 'origins' | 'signedIn'>,
): ConnectorConnection {
  // With no entries held there is nothing to mistrust, so a connector that was never set up does
  // not show as expired.
  const isForOthers = auth !== 'none' && held.size > 0 && !isKeptFor(state, id, url);
  const isExpired = isForOthers || held.has(EXPIRED_ENTRY);
  const { tokens } = oauthStateIn(held);
  const identity = tokens && identityFromTokens(tokens);
  const secretsSet = isForOthers ? [] : secrets.filter((name) => held.has(name));
  const isSignedIn = state.signedIn[id] === true;
  // This looks at the held entries even when they are for others; the check of isExpired below
  // then keeps connected false.
  const isConnected = connectorConnected(
    { auth, secrets, signIn },
    { hasToken: tokens !== undefined, hasSecret: (name) => held.has(name), signedIn: isSignedIn },
  );
  return {
    connected: isConnected && !isExpired,
    ...(auth === 'api-key' && { secretsSet }),
    ...((auth === 'oauth' || auth === 'own-app') && identity !== undefined && { identity }),
    ...(signIn && { signedIn: isSignedIn }),
    ...(isExpired && { expired: true }),
  };
}

/** Only for the eye, so nobody needs to have signed it. */
export function identityFromTokens({ id_token: token }: ConnectorOAuthTokens): string | undefined {
  if (typeof token !== 'string') return undefined;
  // The payload is the second of the token's dot-separated parts. A token without a dot yields no
  // JSON and so no identity.
  const payload = parseJson(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8'));
  if (!payload.ok || !isObject(payload.value)) return undefined;
  const { email, preferred_username: username, name } = payload.value;
  // The first claim that is neither null nor missing wins, even if it is no text: an email of 5
  // gives undefined, not the username.
  const claim = email ?? username ?? name;
  return typeof claim === 'string' ? claim : undefined;
}
