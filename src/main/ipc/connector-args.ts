import { ConnectionEntryName } from '@corvelane/protocol/model/connectors/connector-account';
import {
  ConnectorAuth,
  ConnectorId,
  ConnectorSignIn,
  McpbUserConfigValue,
  MovableConnector,
  WebAddress,
} from '@corvelane/protocol/model/connectors/connectors';
import { record, z } from '@corvelane/protocol/util/schema';

const named = z.string().min(1);
const Id = record({ id: ConnectorId });
/** A sign-in is never typed. */
const SecretName = ConnectionEntryName.refine((name) => name !== 'oauth');
const UserConfig = z.record(z.string(), McpbUserConfigValue);

/** What tells whether a connector is signed in. */
const ConnectorAuthSummary = record({
  id: ConnectorId,
  name: z.string(),
  auth: ConnectorAuth,
  secrets: z.array(z.string()).optional(),
  signIn: ConnectorSignIn.optional(),
  url: z.string().optional(),
});

export const CONNECTOR_ARGS = {
  'connector.connect': z.tuple([Id.extend({ url: WebAddress, auth: ConnectorAuth })]),
  'connector.accountRedirectUrl': z.tuple([]),
  'connector.disconnect': z.tuple([Id.extend({ removed: z.boolean().optional() })]),
  'connector.connectionState': z.tuple([record({ connectors: z.array(ConnectorAuthSummary) })]),
  'connector.moveToAccount': z.tuple([record({ connectors: z.array(MovableConnector) })]),
  'connector.setSignedIn': z.tuple([Id.extend({ signedIn: z.boolean() })]),
  'connector.setSecret': z.tuple([Id.extend({ name: SecretName, value: z.string(), url: z.string().optional() })]),
  'connector.consent': z.tuple([
    Id.extend({
      command: named,
      args: z.array(z.string()),
      env: z.record(z.string(), z.string()),
      plugin: named.optional(),
    }),
  ]),
  'connector.installBundle': z.tuple([
    record({ id: ConnectorId.optional(), filePath: z.string().endsWith('.mcpb'), userConfig: UserConfig.optional() }),
  ]),
  'connector.getUserConfig': z.tuple([Id]),
  'connector.setUserConfigValue': z.tuple([Id.extend({ name: named, value: McpbUserConfigValue })]),
} as const;
