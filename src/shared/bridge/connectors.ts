import type {
  Connector,
  ConnectorAuth,
  ConnectorSignIn,
  McpbUserConfigValue,
  MovableConnector,
} from '@corvelane/protocol';
import type { Unsubscribe } from './window.ts';

/** What the shell must know of a connector to tell whether it is signed in. */
export interface ConnectorAuthSummary {
  id: string;
  name: string;
  auth: ConnectorAuth;
  secrets?: string[] | undefined;
  signIn?: ConnectorSignIn | undefined;
  /** Of a server that is not a program on this device. What was given for one server goes to no other. */
  url?: string | undefined;
}

/** Without a keychain, what the person gives lasts until the application ends. */
export type KeptIn = 'keychain' | 'session';

export interface ConnectorConnection {
  connected: boolean;
  /** Who the sign-in belongs to. */
  identity?: string;
  /** The names of the secrets that are stored. */
  secretsSet?: string[];
  signedIn?: boolean;
  expired?: true;
  /** The person lets it start a program on this device. */
  allowed?: true;
}

/** Launch details of a bundled program. */
type Launch = Pick<Connector, 'args' | 'env' | 'secrets'> & { command: string };

export interface InstalledBundle {
  id: string;
  bundle: { name: string; version: string; sha256: string };
  title: string;
  serverType: string;
  userConfigSchema: Record<string, Record<string, unknown>>;
  /** How it starts on this device; null, as the template, while a required setting has no value. */
  config: Launch | null;
  /** How the connector's page names it, which is also what the person is asked to allow. */
  template: Launch | null;
  warning?: string;
}

type Outcome = { error?: string };

export interface ConnectorsBridge {
  connectorConnect(
    id: string,
    url: string,
    auth: ConnectorAuth,
  ): Promise<{ ok: true; storedIn?: KeptIn } | { ok: false; error: string }>;
  connectorAccountRedirectUrl(): Promise<{ url: string | null }>;
  /** With `removed`, also forgets what the person allowed and set for it, and its unpacked program. */
  connectorDisconnect(id: string, removed?: boolean): Promise<Outcome>;
  connectorMoveToAccount(connectors: MovableConnector[]): Promise<void>;
  connectorConnectionState(connectors: ConnectorAuthSummary[]): Promise<Record<string, ConnectorConnection>>;
  connectorSetSignedIn(id: string, signedIn: boolean): Promise<Outcome>;
  /** The address is the connector's own, whose server alone gets the secret. */
  connectorSetSecret(id: string, name: string, value: string, url?: string): Promise<Outcome & { storedIn?: KeptIn }>;
  /** Asks the person, unless they already agreed to exactly this program. */
  connectorConsent(
    id: string,
    command: string,
    args: string[],
    env: Record<string, string>,
    plugin?: string,
  ): Promise<{ granted: boolean }>;
  pickMcpbFile(): Promise<string | null>;
  connectorInstallBundle(
    id: string | null,
    filePath: string,
    userConfig?: Record<string, McpbUserConfigValue>,
  ): Promise<InstalledBundle>;
  connectorGetUserConfig(id: string): Promise<Record<string, McpbUserConfigValue>>;
  connectorSetUserConfigValue(id: string, name: string, value: McpbUserConfigValue): Promise<Outcome>;
  onConnectorConnectionChanged(handler: (id: string) => void): Unsubscribe;
}
