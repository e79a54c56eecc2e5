import type { Connector } from '@corvelane/protocol';

type Code =
  | 'not-consented'
  | 'plugin-not-enabled'
  | 'plugin-stopped'
  | 'plugin-command-not-allowed'
  /** The page names another server than the one that the person gave the keys for. */
  | 'other-server'
  /** The server itself turned the credentials down. */
  | 'refused';

/** What causes it is not kept, since causes quote addresses and headers. So it is noted here what callers must know. */
export class ConnectorSessionError extends Error {
  override readonly name = 'ConnectorSessionError';
  /** Only a new sign-in or key can help. */
  readonly unauthorized: boolean;
  readonly code: Code | undefined;

  constructor(message: string, { unauthorized = false, code }: { unauthorized?: boolean; code?: Code } = {}) {
    super(message);
    this.unauthorized = unauthorized;
    this.code = code;
  }
}

/** A server that was started anew knows no sessions. It did nothing of what was asked in one. */
export class SessionForgotten extends Error {
  override readonly name = 'SessionForgotten';
}

export const isUnauthorized = (error: unknown): boolean => error instanceof ConnectorSessionError && error.unauthorized;

export const reconnectSentence = (connectorName: string): string => `Reconnect ${connectorName} in Integrations`;

export const mustReconnect = ({ name }: Pick<Connector, 'name'>, code?: Code): ConnectorSessionError =>
  new ConnectorSessionError(reconnectSentence(name), { unauthorized: true, ...(code && { code }) });
