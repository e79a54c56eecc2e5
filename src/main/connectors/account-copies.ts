// Sign-ins that the person's account keeps, so that one device's sign-in serves the others.
import type { ConnectorId, MovableConnector } from '@corvelane/protocol';
import type {
  ConnectionEntries,
  ConnectorConnectionMeta,
  OpenedConnectorConnection,
} from '@corvelane/protocol/model/connectors/connector-account';
import { CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { KeptIn } from '@corvelane/shared/bridge/connectors';
import type { ConnectionsClient } from '../account/cloud-clients.ts';
import {
  EXPIRED_ENTRY,
  OAUTH_ENTRY,
  oauthStateIn,
  OWN_APP_ENTRY,
  pageSecrets,
  type Entries,
} from './connector-entries.ts';
import { forgetSecrets, keepFor, type KeptConnectors } from './kept-connectors.ts';

/** Keeps what the account has opened. */
export async function keepAccountCopy(
  kept: KeptConnectors,
  id: ConnectorId,
  { entries, ...copy }: OpenedConnectorConnection,
  receiver?: string,
): Promise<KeptIn> {
  const storedIn = await keepFor(receiver, kept, id, entries);
  await noteCopy(kept, id, copy);
  return storedIn;
}

/** Tells a sign-in that came from the account from one made here. */
export const noteCopy = (
  { device }: KeptConnectors,
  id: ConnectorId,
  { revision, updatedAt }: Pick<ConnectorConnectionMeta, 'revision' | 'updatedAt'>,
): Promise<void> => device.change(({ account }) => void (account[id] = { revision, updatedAt }));

/** Brings this device's copies up to date. Answers which connectors have changed. */
export async function pullAccountConnections(
  kept: KeptConnectors,
  { list, open }: ConnectionsClient,
): Promise<ConnectorId[]> {
  const { connections } = await list();
  const { account } = await kept.device.read();
  const listed = new Set(connections.map(({ connectorId }) => connectorId));
  const gone = Object.keys(account).filter((id) => !listed.has(id));
  if (gone.length > 0) await forgetSecrets(kept, (id) => gone.includes(id));

  const changed = connections.filter(({ connectorId, updatedAt }) => account[connectorId]?.updatedAt !== updatedAt);
  for (const meta of changed) {
    const { connectorId: id, needsReconnect } = meta;
    /* oxlint-disable no-await-in-loop -- a list may be long, and nobody waits for it */
    const opened = needsReconnect ? null : await openUnlessRefused(open(id));
    if (opened) await keepAccountCopy(kept, id, opened);
    else {
      kept.entries.change(id, { [OAUTH_ENTRY]: null, [EXPIRED_ENTRY]: '1' });
      await noteCopy(kept, id, meta);
    }
    /* oxlint-enable no-await-in-loop */
  }
  return [...gone, ...changed.map(({ connectorId }) => connectorId)];
}

/** Null when only a new sign-in can help. */
export const openUnlessRefused = (
  opening: Promise<OpenedConnectorConnection>,
): Promise<OpenedConnectorConnection | null> =>
  opening.catch((error: unknown) => {
    if (error instanceof CloudRefused && error.code === 'needs_reconnect') return null;
    throw error;
  });

/** Sign-ins made here without the account stay. */
export async function forgetAccountCopies(kept: KeptConnectors): Promise<ConnectorId[]> {
  const { account } = await kept.device.read();
  const copies = Object.keys(account);
  if (copies.length > 0) await forgetSecrets(kept, (id) => copies.includes(id));
  return copies;
}

/** Hands the sign-ins made here to the account, which then serves the person's other devices with them. */
export async function moveSignInsToAccount(
  kept: KeptConnectors,
  { list, put }: ConnectionsClient,
  connectors: readonly MovableConnector[],
): Promise<ConnectorId[]> {
  const { connections } = await list();
  const { account } = await kept.device.read();
  const there = new Set([...connections.map(({ connectorId }) => connectorId), ...Object.keys(account)]);
  const moved: ConnectorId[] = [];
  for (const connector of connectors) {
    const { id, name } = connector;
    const entries = there.has(id) ? null : signInEntries(connector, kept.entries.of(id));
    if (!entries) continue;
    const url = 'url' in connector ? { url: connector.url } : {};
    /* oxlint-disable no-await-in-loop -- what was moved before a failure stays so */
    await noteCopy(kept, id, await put(id, { entries, name, ...url }));
    /* oxlint-enable no-await-in-loop */
    moved.push(id);
  }
  return moved;
}

/** What of a sign-in serves other devices too; null where there is nothing, or nothing that still works. */
function signInEntries({ auth }: MovableConnector, held: Entries): ConnectionEntries | null {
  if (held.has(EXPIRED_ENTRY)) return null;
  if (auth === 'api-key') {
    const secrets = pageSecrets(held);
    return secrets.length > 0 ? Object.fromEntries(secrets) : null;
  }
  const { tokens, clientInformation } = oauthStateIn(held);
  if (!tokens || !clientInformation) return null;
  const ownApp = auth === 'own-app' && held.get(OWN_APP_ENTRY);
  return {
    [OAUTH_ENTRY]: JSON.stringify({ tokens, clientInformation }),
    ...(ownApp && { [OWN_APP_ENTRY]: ownApp }),
  };
}
