// Connector sign-ins that the account keeps, so that one device's sign-in serves the others.
import {
  ConnectorConnectionList,
  ConnectorConnectionMeta,
  OAuthEntry,
  OpenedConnectorConnection,
  PutConnectorConnectionRequest,
  RefreshConnectorConnectionRequest,
  type ConnectionEntries,
} from '@corvelane/protocol/model/connectors/connector-account';
import { strictRecord } from '@corvelane/protocol/util/schema';
import { pauseWhere } from './approvals.ts';
import { advance, type OAuthProgress } from './connector-oauth.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { keptFor, type Cloud, type Person } from './state.ts';

/**
 * Keeps each person's connector sign-ins and lends them to their devices. A record enters through
 * keepConnection, whether a device sends it or the account carried out the sign-in itself. Routes
 * find it again with connectionOf and hand out its entries through opened. A refresh or a removal
 * changes the record in place, while a new sign-in puts a new record in its place. Work bound to
 * the connector is paused when a sign-in is replaced, removed or lost.
 */
export interface Connection {
  readonly connectorId: string;
  readonly revision: number;
  readonly name: string | null;
  readonly url: string | undefined;
  entries: ConnectionEntries;
  updatedAt: string;
  needsReconnect: boolean;
  isRemoved: boolean;
  /** Devices that ask meanwhile wait for the same tokens: the old ones serve only once. */
  refreshing?: Promise<void> | undefined;
}

type Made = Pick<Connection, 'connectorId' | 'entries' | 'url' | 'name'>;

/**
 * Gives the names of the entries but not their values, so lists and the answer to PUT hold no
 * tokens. The values leave only by the entries and refresh routes.
 */
const metaOf = ({ connectorId, revision, entries, updatedAt, needsReconnect, name }: Connection) => ({
  connectorId,
  revision,
  names: Object.keys(entries),
  updatedAt,
  needsReconnect,
  name,
});

/** Keeps a new sign-in, on which work approved with the old one does not go on unasked. */
export function keepConnection(cloud: Cloud, person: Person, made: Made): Connection {
  const { connections } = keptFor(cloud, person);
  const { connectorId } = made;
  // Counts on from a removed record too, as it stays in the map: after a sign-in with revision 3
  // is removed, the next one gets 4. The very first gets 0 + 1 = 1.
  const revision = (connections.get(connectorId)?.revision ?? 0) + 1;
  const connection = {
    ...made,
    revision,
    updatedAt: cloud.clock.instant(),
    needsReconnect: false,
    isRemoved: false,
  };
  // A new object instead of a change to the old one: a refresh still under way writes its tokens
  // to the record it began with, not over the new sign-in.
  connections.set(connectorId, connection);
  pauseWhere(cloud, person, { ...boundTo(connectorId), reason: 'connection_changed' });
  return connection;
}

const boundTo = (connectorId: string) => ({
  connectorId,
  // One match is enough: work that lists connectors "a" and "b" is paused by a change to either.
  fits: ({ connectorIds }: { connectorIds: readonly string[] }) => connectorIds.includes(connectorId),
});

export function connectionRoutes(cloud: Cloud): Route[] {
  const at = '/api/settings/connectors';
  const connectionOf = (person: Person, id = ''): Connection => {
    const connection = keptFor(cloud, person).connections.get(id);
    return connection && !connection.isRemoved ? connection : refuse('not_found');
  };
  // Once a refresh has failed, the entries are held back until a new sign-in replaces the record,
  // as nothing sets needsReconnect back on the old one.
  const opened = ({ revision, entries, updatedAt, needsReconnect }: Connection) =>
    needsReconnect ? refuse('needs_reconnect') : { revision, entries, updatedAt };

  async function refresh(person: Person, connection: Connection): Promise<void> {
    const { connectorId, entries, url } = connection;
    const oauth = await refreshed(entries['oauth'], url);
    // Moves on failure as well. Devices send back the updatedAt they know, and the refresh route
    // compares it to tell whether their tokens are still the current ones.
    connection.updatedAt = cloud.clock.instant();
    connection.needsReconnect = oauth === null;
    // Only the oauth entry is replaced; others, such as "own-app", stay as they were.
    if (oauth) connection.entries = { ...entries, oauth };
    else pauseWhere(cloud, person, { ...boundTo(connectorId), reason: 'connection_lost' });
  }

  return [
    route(`GET ${at}`, { answer: ConnectorConnectionList }, ({ person }) => ({
      connections: [...keptFor(cloud, person).connections.values()].filter(({ isRemoved }) => !isRemoved).map(metaOf),
    })),

    route(
      `PUT ${at}/:connector`,
      { body: PutConnectorConnectionRequest, answer: ConnectorConnectionMeta },
      ({ body: { entries, url, name = null }, params: { connector: connectorId = '' }, person }) =>
        metaOf(keepConnection(cloud, person, { connectorId, entries, url, name })),
    ),

    route(`DELETE ${at}/:connector`, { body: strictRecord({}) }, ({ params, person }) => {
      const connection = connectionOf(person, params['connector']);
      // Marked and not deleted, so that the revision goes on counting. connectionOf and the list
      // treat the record as absent.
      connection.isRemoved = true;
      pauseWhere(cloud, person, { ...boundTo(connection.connectorId), reason: 'connection_lost' });
    }),

    route(`GET ${at}/:connector/entries`, { answer: OpenedConnectorConnection }, ({ params, person }) =>
      opened(connectionOf(person, params['connector'])),
    ),

    route(
      `POST ${at}/:connector/refresh`,
      { body: RefreshConnectorConnectionRequest, answer: OpenedConnectorConnection },
      async ({ body, params, person }) => {
        const connection = connectionOf(person, params['connector']);
        // Another device may have been sooner, and its tokens are there already.
        if (connection.updatedAt === body.updatedAt && !connection.needsReconnect) {
          // There is no await between the check and this assignment, so two requests can't both
          // start a refresh. The second finds the promise and waits for it. Clearing it at the end
          // lets a later refresh start, also after an error.
          connection.refreshing ??= refresh(person, connection).finally(() => (connection.refreshing = undefined));
          await connection.refreshing;
        }
        // Read after the wait, so each device that waited gets the new tokens or the same refusal.
        // If two devices hold T1 and the first has already moved the record to T2, the second
        // skips the refresh and gets the T2 entries.
        return opened(connection);
      },
    ),
  ];
}

/** Null when the server wants the person again. */
async function refreshed(oauth: string | undefined, url: string | undefined): Promise<string | null> {
  // A missing entry fails the parse and leaves undefined, which ends in null below, as a missing
  // url does.
  const entry = OAuthEntry.safeParse(oauth && JSON.parse(oauth)).data;
  if (!entry || !url) return null;
  const { tokens, clientInformation: client } = entry;
  const progress: OAuthProgress = {
    serverUrl: url,
    redirectUrl: url,
    state: '',
    client,
    tokens: { token_type: 'Bearer', ...tokens },
  };
  // An error counts the same as a server that wants the person to agree again: both give null, and
  // the caller then marks the connection.
  const isFresh = await advance(progress).catch(() => false);
  // The tokens are read from progress only now, because advance replaces them there. The client
  // information is carried over from the old entry.
  return isFresh ? JSON.stringify({ ...entry, tokens: progress.tokens }) : null;
}
