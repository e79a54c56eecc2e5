/*
 * Builds the clients for the account, the personal settings and the connector sign-ins. The last
 * two send through one shared function, which takes the current session from the account client
 * and checks each answer against a schema. Settings also keep changes that have not been sent yet
 * in the account's storage.
 */
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  ConnectorConnectionList,
  ConnectorConnectionMeta,
  type ConnectorSignInId,
  ConnectorSignInStarted,
  ConnectorSignInStatus,
  OpenedConnectorConnection,
  type PutConnectorConnectionRequest,
  type StartConnectorSignInRequest,
} from '@corvelane/protocol/model/connectors/connector-account';
import {
  PersonalSettingsChanges,
  PersonalSettingsResponse,
} from '@corvelane/protocol/model/settings/personal-settings';
import { type CloudCalls, cloudRequest, NO_ANSWER, pathText } from '@corvelane/storage/cloud/request';
import type { AccountStorage } from './account-storage.ts';
import { sessionClient, type SessionClient, type SessionClientOptions } from './session-client.ts';

/**
 * The entry's name in storage; under another name, changes kept by an earlier run would not be
 * found.
 */
const UNSENT = 'corvelane.settings.unsent';
const SETTINGS = '/api/settings';
const CONNECTORS = `${SETTINGS}/connectors`;

/** Through these the shell talks to the cloud about the account itself. */
export function createCloudClients(options: SessionClientOptions) {
  const account = sessionClient(options);
  const calls: CloudCalls = async (path, call, schema) => {
    // The session is read anew for each call, so signing in or out takes effect without rebuilding
    // the clients. With none, the call is refused before anything is sent.
    const session = account.session();
    if (!session) throw new SessionRefused();
    return cloudRequest(session, path, call, schema);
  };
  return {
    account,
    settings: settingsClient(calls, account, options.storage),
    connections: connectionsClient(calls),
    session: account.session,
  };
}

export type SettingsClient = ReturnType<typeof settingsClient>;
/**
 * Reading and changing both answer with the full response schema, so a caller can treat the two
 * results alike.
 */
const settingsClient = (calls: CloudCalls, account: SessionClient, storage: AccountStorage) => ({
  signedIn: account.hasCredential,
  read: () => calls(SETTINGS, { method: 'GET' }, PersonalSettingsResponse),
  change: (changes: PersonalSettingsChanges) =>
    calls(SETTINGS, { method: 'PATCH', body: { version: 1, changes } }, PersonalSettingsResponse),
  // An entry that is missing or no longer fits the schema comes back as null, the same as nothing
  // unsent.
  readUnsent: (): PersonalSettingsChanges | null => storage.read(UNSENT, PersonalSettingsChanges) ?? null,
  // Passing null removes the entry, which is how the unsent changes are cleared.
  writeUnsent: (changes: PersonalSettingsChanges | null): void => storage.write(UNSENT, changes),
});

/** The connector sign-ins that the account keeps. */
export type ConnectionsClient = ReturnType<typeof connectionsClient>;
const connectionsClient = (calls: CloudCalls) => {
  // The id goes through pathText before it becomes part of a path. For "mail" the result is
  // /api/settings/connectors/mail, to which the calls below add their endings.
  const connector = (id: string): string => `${CONNECTORS}/${pathText(id)}`;
  return {
    // The type leaves out version because it is set here; a version in the request would override
    // the 1, as it is spread later.
    startSignIn: (id: string, request: Omit<StartConnectorSignInRequest, 'version'>) =>
      calls(`${connector(id)}/sign-in`, { method: 'POST', body: { version: 1, ...request } }, ConnectorSignInStarted),
    // Takes the id of a started sign-in, not that of a connector, hence the separate path.
    signInStatus: (id: ConnectorSignInId) =>
      calls(`${CONNECTORS}/sign-ins/${pathText(id)}`, { method: 'GET' }, ConnectorSignInStatus),
    list: () => calls(CONNECTORS, { method: 'GET' }, ConnectorConnectionList),
    open: (id: string) => calls(`${connector(id)}/entries`, { method: 'GET' }, OpenedConnectorConnection),
    /** Names the copy that this device holds by its time. */
    refresh: (id: string, updatedAt: string) =>
      calls(`${connector(id)}/refresh`, { method: 'POST', body: { version: 1, updatedAt } }, OpenedConnectorConnection),
    remove: (id: string) => calls(connector(id), { method: 'DELETE', body: {} }, NO_ANSWER),
    // Answers with the connection's meta only, unlike open and refresh, which return the opened
    // connection.
    put: (id: string, request: Omit<PutConnectorConnectionRequest, 'version'>) =>
      calls(connector(id), { method: 'PUT', body: { version: 1, ...request } }, ConnectorConnectionMeta),
  };
};
