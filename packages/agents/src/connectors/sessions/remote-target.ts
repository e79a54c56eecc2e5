/*
 * Turns a connector's URL template and headers into the address and headers for a connection,
 * filling in secrets along the way. The secrets used here are recorded in one FilledSecrets, and
 * that record then decides whether the server must match the one they were given for.
 */
import type { Connector } from '@corvelane/protocol';
import { connectorOrigin } from '@corvelane/protocol/model/connectors/connectors';
import type { ConnectorSecrets, FilledSecrets } from './secrets.ts';
import { ConnectorSessionError, mustReconnect } from './session-error.ts';

interface RemoteTarget {
  readonly url: URL;
  readonly headers: Headers;
}

/** Where a connector's server is, and what it is told to let us in. */
export function remoteTarget(connector: Connector, secrets: ConnectorSecrets, filled: FilledSecrets): RemoteTarget {
  const { id, name, url: template, auth } = connector;
  if (!template) throw new ConnectorSessionError(`${name} has no URL configured`);
  const address = filled.fill(template);
  if (address === null) throw mustReconnect(connector);
  // A header that lacks a secret is left out, whereas a gap in the address above asks for a
  // reconnect.
  const headers = new Headers(filled.fillAll(connector.headers));
  const token = auth === 'oauth' || auth === 'own-app' ? secrets.accessToken(id) : undefined;
  if (token) headers.set('Authorization', `Bearer ${filled.use(token, '<sign-in>')}`);

  // Must come after the address, headers and token are filled, since any reports only what was put
  // in by then.
  if (filled.any && secrets.origin(id) !== connectorOrigin(template)) throw mustReconnect(connector, 'other-server');
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw new ConnectorSessionError(`${name} could not be reached: its address is no web address`);
  }
  return { url, headers };
}
