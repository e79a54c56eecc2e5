/*
 * Gathers what one persona's turns need of the workspace's connectors into a single setup object.
 * A connected check is built first, over an index of the connectors and the device's secrets. The
 * grants then keep the connectors for which the persona has a mode and that check passes, and the
 * same check is handed on with the setup.
 */
import type { Connector, ConnectorGrantMode, Persona } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { connectorConnected } from '@corvelane/protocol/model/connectors/connectors';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { ConnectorGrant, ConnectorSetup } from './connector-setup.ts';
import type { ConnectorSecrets } from './sessions/secrets.ts';
import { cacheStore } from './tools/tool-cache.ts';

interface Host extends Pick<ConnectorSetup, 'pool' | 'runtimeMissing' | 'ledger'> {
  readonly secrets: ConnectorSecrets;
  readonly workspaceRoot: string;
}

/** What an agent's turns have of the workspace's connectors. */
export function runConnectorsFor(
  persona: Persona,
  connectors: readonly Connector[],
  { secrets, workspaceRoot, ...host }: Host,
): ConnectorSetup {
  const connected = connectedPredicate(connectors, secrets);
  return {
    ...host,
    grants: connectorGrants(persona, connectors, connected),
    cache: cacheStore(workspaceRoot),
    connected,
    names: new Map(connectors.map(({ id, name }) => [id, name])),
  };
}

function connectedPredicate(
  connectors: readonly Connector[],
  secrets: ConnectorSecrets,
): (connectorId: string) => boolean {
  const byId = new Map(connectors.map((connector) => [connector.id, connector]));
  // Secrets are read at each call, so the answer can change after a sign-in or sign-out, whereas
  // the grants built from it are fixed when the setup is made. An id outside the given list counts
  // as not connected.
  return (id) => {
    const connector = byId.get(id);
    if (!connector) return false;
    return connectorConnected(connector, {
      hasToken: secrets.accessToken(id) !== undefined,
      hasSecret: (name) => secrets.get(id, name) !== undefined,
      signedIn: secrets.signedIn(id),
    });
  };
}

const connectorGrants = (
  persona: Persona,
  connectors: readonly Connector[],
  connected: (connectorId: string) => boolean,
): ConnectorGrant[] =>
  connectors.flatMap((connector) => {
    const mode = grantedMode(persona, connector.id);
    return mode && connected(connector.id) ? [{ connector, mode }] : [];
  });

/**
 * The assistant gets 'change' for any connector, whatever its own entries say; another persona
 * without an entry gets undefined, which drops the connector from its grants.
 */
export const grantedMode = ({ id, connectors = {} }: Persona, connectorId: string): ConnectorGrantMode | undefined =>
  id === ASSISTANT_ID ? 'change' : ownEntry(connectors, connectorId);
