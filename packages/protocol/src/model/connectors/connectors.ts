// A connector is a tool server that agents may use: a page in an integrations folder, plus what this device keeps.
import { randomId } from '../../util/random-id.ts';
import { Instant, openRecord, record, strictRecord, z } from '../../util/schema.ts';
import { ConnectorSource } from '../plugins/plugin-ids.ts';

export const ConnectorId = z.string().regex(/^cnx_[0-9a-z]+$/, 'id must look like cnx_<random>');
export type ConnectorId = z.infer<typeof ConnectorId>;

export const newConnectorId = (): ConnectorId => randomId('cnx_');

/** Streamable HTTP, server-sent events, or a local program spoken to over its standard input and output. */
export const ConnectorTransport = z.enum(['http', 'sse', 'stdio']);
export type ConnectorTransport = z.infer<typeof ConnectorTransport>;

/** "own-app" is an OAuth sign-in with a client that the person registered with the vendor. */
export const ConnectorAuth = z.enum(['oauth', 'own-app', 'api-key', 'none']);
export type ConnectorAuth = z.infer<typeof ConnectorAuth>;

export const ConnectorPermission = z.enum(['allow', 'ask', 'block']);
export type ConnectorPermission = z.infer<typeof ConnectorPermission>;

/** The keys under which a pasted client configuration may list its servers; the first one present counts. */
export const PASTED_CONFIG_KEYS = ['mcpServers', 'context_servers', 'servers'] as const;

/** For servers that sign the person in through tools of their own. Agents never see these tools. */
export const ConnectorSignIn = record({
  start: z.string().min(1),
  check: z.string().min(1),
  hide: z.array(z.string()).optional(),
});
export type ConnectorSignIn = z.infer<typeof ConnectorSignIn>;

/** The person's settings for one of the server's tools. */
export const ConnectorToolRow = record({
  name: z.string().min(1),
  permission: ConnectorPermission.default('ask'),
  /** Agents with "read" access get the tool, and its calls are not recorded as changes. */
  readOnly: z.boolean().optional(),
  /** Offered to the model from the start of a turn instead of waiting behind the tool loader. */
  alwaysLoaded: z.boolean().optional(),
});
export type ConnectorToolRow = z.infer<typeof ConnectorToolRow>;

/** `url` and the values of `headers` and `env` may name a secret as "${NAME}"; secret values never stand here. */
export const ConnectorFields = record({
  /** The entry of the built-in catalog that the connector was created from. */
  catalog: z.string().optional(),
  transport: ConnectorTransport,
  url: z.string().optional(),
  headers: z.record(z.string(), z.string()).optional(),
  secrets: z.array(z.string()).optional(),
  command: z.string().optional(),
  args: z.array(z.string()).optional(),
  env: z.record(z.string(), z.string()).optional(),
  signIn: ConnectorSignIn.optional(),
  /** The bundle file that the connector was installed from. */
  bundle: record({ name: z.string(), version: z.string(), sha256: z.string() }).optional(),
  /** The fingerprint of the tool list that the person last reviewed. */
  reviewed: z.string().optional(),
});
export type ConnectorFields = z.infer<typeof ConnectorFields>;

/** Adds the rule that a connector names what its transport needs. */
export function withTransportRules<Shape extends typeof ConnectorFields.shape>(
  fields: z.ZodObject<Shape>,
): z.ZodObject<Shape> {
  return fields.superRefine((value, context) => {
    const { transport, url, command } = value as ConnectorFields;
    if (transport !== 'stdio' && url === undefined) {
      context.addIssue({ code: 'custom', path: ['url'], message: 'is required for http and sse' });
    }
    if (transport === 'stdio' && command === undefined) {
      context.addIssue({ code: 'custom', path: ['command'], message: 'is required for stdio' });
    }
  });
}

const DefinitionFields = ConnectorFields.extend({
  auth: ConnectorAuth.default('none'),
  tools: z.array(ConnectorToolRow).default([]),
});

/** A connector as a template or another bundle declares it, without an id. */
export const ConnectorDefinition = withTransportRules(DefinitionFields);
export type ConnectorDefinition = z.infer<typeof ConnectorDefinition>;

/** The frontmatter of a connector's page. */
export const ConnectorFrontmatter = withTransportRules(DefinitionFields.extend({ id: ConnectorId }));
export type ConnectorFrontmatter = z.infer<typeof ConnectorFrontmatter>;

export const Connector = ConnectorFields.extend({
  id: ConnectorId,
  auth: ConnectorAuth,
  tools: z.array(ConnectorToolRow),
  name: z.string(),
  notes: z.string(),
  /** The page's workspace path, or the plugin connector key of a connector that a plugin ships. */
  path: z.string(),
  source: ConnectorSource.optional(),
});
export type Connector = z.infer<typeof Connector>;

export const ConnectorListRow = record({
  connector: Connector.nullable(),
  path: z.string(),
  name: z.string(),
  /** Why the definition could not be used. */
  problem: z.string().nullable(),
  /** What this computer lacks to run the connector. */
  needs: z.string().optional(),
});
export type ConnectorListRow = z.infer<typeof ConnectorListRow>;

/** A tool as the server listed it. */
export const CachedToolDefinition = openRecord({
  name: z.string(),
  description: z.string().optional(),
  inputSchema: z.record(z.string(), z.unknown()).optional(),
  annotations: z.record(z.string(), z.unknown()).optional(),
});
export type CachedToolDefinition = z.infer<typeof CachedToolDefinition>;

export const ConnectorToolCache = record({
  tools: z.array(CachedToolDefinition),
  instructions: z.string().optional(),
  serverInfo: record({ name: z.string().optional(), version: z.string().optional() }).optional(),
  /** Compared with the page's `reviewed` to notice that the server changed its tools. */
  fingerprint: z.string(),
  fetchedAt: z.string(),
});
export type ConnectorToolCache = z.infer<typeof ConnectorToolCache>;

export const WebAddress = z.url({ protocol: /^https?$/ });

/** What the account needs of a connector to take over its sign-in. */
export const MovableConnector = z.union([
  record({
    id: ConnectorId,
    name: z.string().min(1),
    url: WebAddress,
    auth: ConnectorAuth.extract(['oauth', 'own-app']),
  }),
  record({ id: ConnectorId, name: z.string().min(1), auth: z.literal('api-key') }),
]);
export type MovableConnector = z.infer<typeof MovableConnector>;

/** The person's decision about starting a connector's local program, for exactly the command it was asked about. */
export const ConnectorConsentRecord = record({
  granted: z.boolean(),
  fingerprint: z.string(),
  /** Checksum of the bundle that was unpacked then. The command stays the same when another one takes its place. */
  bundle: z.string().optional(),
});
export type ConnectorConsentRecord = z.infer<typeof ConnectorConsentRecord>;

/** An answer to one of a bundle's configuration questions; secret answers go to the secrets vault instead. */
export const McpbUserConfigValue = z.union([z.string(), z.number(), z.boolean(), z.array(z.string())]);
export type McpbUserConfigValue = z.infer<typeof McpbUserConfigValue>;

/** Which copy of a sign-in kept in the account this device holds. */
export const AccountConnectionCopy = strictRecord({ revision: z.int().min(1), updatedAt: Instant });
export type AccountConnectionCopy = z.infer<typeof AccountConnectionCopy>;

/** What belongs to connectors on this device only. */
export const ConnectorsStateFile = record({
  formatVersion: z.literal(2),
  consent: z.record(ConnectorId, ConnectorConsentRecord).default({}),
  userConfig: z.record(ConnectorId, z.record(z.string(), McpbUserConfigValue)).default({}),
  /** Whether the sign-in through the server's own tools was completed here. */
  signedIn: z.record(ConnectorId, z.boolean()).default({}),
  /** The server that secrets and sign-in were given for, as `connectorOrigin` has it. */
  origins: z.record(ConnectorId, z.string()).default({}),
  /** Checksum of the bundle that is unpacked here. */
  bundles: z.record(ConnectorId, z.string()).default({}),
  account: z.record(ConnectorId, AccountConnectionCopy).default({}),
});
export type ConnectorsStateFile = z.infer<typeof ConnectorsStateFile>;

/**
 * The server that a connector's address names. Pages are shared, and whoever can change the address must not get what
 * the person gave for another one. An address that is a secret itself is known by its placeholder.
 */
export function connectorOrigin(url: string): string {
  const parsed = URL.parse(url);
  return parsed ? `${parsed.protocol}//${parsed.host}` : url.split(/[/?#]/, 1)[0]!;
}

export function signInToolNames({ signIn }: Pick<Connector, 'signIn'>): string[] {
  return signIn ? [signIn.start, signIn.check, ...(signIn.hide ?? [])] : [];
}

interface ConnectorDeviceState {
  hasToken: boolean;
  hasSecret: (name: string) => boolean;
  signedIn: boolean;
}

export function connectorConnected(
  connector: Pick<Connector, 'auth' | 'signIn' | 'secrets'>,
  state: ConnectorDeviceState,
): boolean {
  if (connector.signIn && !state.signedIn) return false;
  if (connector.auth === 'oauth' || connector.auth === 'own-app') return state.hasToken;
  if (connector.auth === 'api-key') return (connector.secrets ?? []).every((name) => state.hasSecret(name));
  return true;
}

/** Work that runs in the cloud never uses such connectors. */
export function connectorRunsOnDeviceOnly(connector: Pick<Connector, 'transport' | 'source' | 'signIn'>): boolean {
  return connector.transport === 'stdio' || connector.source !== undefined || connector.signIn !== undefined;
}
