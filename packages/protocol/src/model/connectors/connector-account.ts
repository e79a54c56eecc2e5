// Connector sign-ins that the person's account keeps, so that one device's sign-in serves the others.
import { Instant, openRecord, ownEntry, strictRecord, Uuid, z } from '../../util/schema.ts';
import { ConnectorAuth, ConnectorId, WebAddress } from './connectors.ts';

export const ConnectionEntryName = z
  .string()
  .regex(/^[^\s:]+$/, 'an entry name has no spaces or colons')
  .refine((name) => name !== 'expired', 'expired is a machine marker, not a secret');
export type ConnectionEntryName = z.infer<typeof ConnectionEntryName>;

/** The secret values of one sign-in by name; "oauth" and "own-app" hold JSON texts. */
export const ConnectionEntries = z.record(ConnectionEntryName, z.string());
export type ConnectionEntries = z.infer<typeof ConnectionEntries>;

export const ConnectorConnectionMeta = strictRecord({
  connectorId: ConnectorId,
  /** Counts the sign-ins kept for the connector. Cloud work is bound to one, and a later one pauses it. */
  revision: z.int().min(1),
  names: z.array(ConnectionEntryName),
  updatedAt: Instant,
  /** Only a new sign-in brings the connection back. */
  needsReconnect: z.boolean(),
  name: z.string().nullable(),
});
export type ConnectorConnectionMeta = z.infer<typeof ConnectorConnectionMeta>;
export const ConnectorConnectionList = strictRecord({ connections: z.array(ConnectorConnectionMeta) });
export type ConnectorConnectionList = z.infer<typeof ConnectorConnectionList>;

export const PutConnectorConnectionRequest = strictRecord({
  version: z.literal(1),
  entries: ConnectionEntries.refine(
    (entries) => Object.keys(entries).length > 0,
    'a connection holds at least one entry',
  ),
  /** Where the account refreshes an OAuth sign-in. */
  url: WebAddress.optional(),
  name: z.string().min(1).optional(),
}).refine(
  ({ entries, url }) => ownEntry(entries, 'oauth') === undefined || url !== undefined,
  'an OAuth sign-in names the server it is for',
);
export type PutConnectorConnectionRequest = z.infer<typeof PutConnectorConnectionRequest>;

export const ConnectorOAuthTokens = openRecord({ access_token: z.string() });
export type ConnectorOAuthTokens = z.infer<typeof ConnectorOAuthTokens>;
export const ConnectorOAuthClient = openRecord({ client_id: z.string() });
export type ConnectorOAuthClient = z.infer<typeof ConnectorOAuthClient>;
export const OAuthEntry = openRecord({ tokens: ConnectorOAuthTokens, clientInformation: ConnectorOAuthClient });
export type OAuthEntry = z.infer<typeof OAuthEntry>;

/** An OAuth client that the person registered with the vendor. */
export const OwnAppCredentials = strictRecord({ client_id: z.string().min(1), client_secret: z.string().min(1) });
export type OwnAppCredentials = z.infer<typeof OwnAppCredentials>;

/** Asks the account to carry out an OAuth sign-in. */
export const StartConnectorSignInRequest = strictRecord({
  version: z.literal(1),
  url: WebAddress,
  auth: ConnectorAuth.extract(['oauth', 'own-app']),
  ownApp: OwnAppCredentials.optional(),
  name: z.string().min(1).optional(),
}).refine(
  ({ auth, ownApp }) => (auth === 'own-app') === (ownApp !== undefined),
  'an own-app sign-in carries the client id and secret, and no other kind does',
);
export type StartConnectorSignInRequest = z.infer<typeof StartConnectorSignInRequest>;

export const ConnectorSignInId = Uuid;
export type ConnectorSignInId = z.infer<typeof ConnectorSignInId>;
/** The address is the page that the person opens in the browser. */
export const ConnectorSignInStarted = strictRecord({ signInId: ConnectorSignInId, authorizationUrl: z.url() });
export type ConnectorSignInStarted = z.infer<typeof ConnectorSignInStarted>;
export const ConnectorSignInStatus = strictRecord({ status: z.enum(['started', 'done', 'failed']) });
export type ConnectorSignInStatus = z.infer<typeof ConnectorSignInStatus>;

export const OpenedConnectorConnection = strictRecord({
  revision: z.int().min(1),
  entries: ConnectionEntries,
  updatedAt: Instant,
});
export type OpenedConnectorConnection = z.infer<typeof OpenedConnectorConnection>;

/** The time is that of the copy that this device holds. */
export const RefreshConnectorConnectionRequest = strictRecord({ version: z.literal(1), updatedAt: Instant });
export type RefreshConnectorConnectionRequest = z.infer<typeof RefreshConnectorConnectionRequest>;
