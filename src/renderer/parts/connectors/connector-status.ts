import type { Connector, ConnectorAuth, ConnectorListRow, ConnectorToolCache, Persona } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { ownEntry } from '@corvelane/protocol';
import type { ConnectorConnection } from '@corvelane/shared/bridge/connectors';
import type { CatalogEntry } from './catalog/catalog-entry.ts';

// What the screens say of a connector, from its row in the list and from what the shell knows of its sign-in.

type Rows = readonly ConnectorListRow[];
type Connections = Readonly<Record<string, ConnectorConnection>>;

export type CatalogTileStatus = 'soon' | 'needs-reconnect' | 'connected' | 'set-up' | null;

/** Null while no connector was made from the entry. */
export function catalogTileStatus(
  { id, status }: Pick<CatalogEntry, 'id' | 'status'>,
  rows: Rows,
  connections: Connections,
): CatalogTileStatus {
  if (status === 'soon') return 'soon';
  const connector = rows.find((row) => row.connector?.catalog === id)?.connector;
  if (!connector) return null;
  const connection = ownEntry(connections, connector.id);
  if (connection?.expired) return 'needs-reconnect';
  return connection?.connected ? 'connected' : 'set-up';
}

export const expiredSentence = (auth: ConnectorAuth): string =>
  auth === 'api-key' ? 'Needs a new key. The saved one no longer works.' : 'Needs reconnecting. The sign-in expired.';

export function connectionSentence(connection: ConnectorConnection | undefined, auth: ConnectorAuth): string {
  if (connection?.expired) return expiredSentence(auth);
  if (!connection?.connected) return 'Not connected';
  return connection.identity ? `Connected as ${connection.identity}` : 'Connected';
}

/** Whether it was added by hand, by a bundle or by a plugin, or cannot be read. */
export const isCustomConnectorRow = ({ connector }: ConnectorListRow): boolean => !connector?.catalog;

export function connectorRowStatusText(
  { connector, problem, needs }: ConnectorListRow,
  connections: Connections,
): string {
  if (!connector) return problem ?? 'The connector file could not be read.';
  return needs ?? connectionSentence(ownEntry(connections, connector.id), connector.auth);
}

/** Why a connector's page cannot be used. A page that cannot be read is known by its path alone. */
export const connectorProblem = (rows: Rows, connectorId: string, path: string | null): string | null =>
  rows.find((row) => row.connector?.id === connectorId || (path !== null && row.path === path))?.problem ?? null;

/** Also when the person never looked at the tools. */
export const toolsChangedSinceReview = (
  { reviewed }: Pick<Connector, 'reviewed'>,
  cache: Pick<ConnectorToolCache, 'fingerprint'> | null,
): boolean => cache !== null && cache.fingerprint !== reviewed;

interface AgentWithAccess {
  agent: Persona;
  mode: 'read' | 'change';
}

/** The built-in assistant may use every connector. */
export function agentsWithConnectorAccess(agents: readonly Persona[], connectorId: string): AgentWithAccess[] {
  const assistant = agents.filter(({ id }) => id === ASSISTANT_ID);
  const others = agents.filter(({ id }) => id !== ASSISTANT_ID);
  return [
    ...assistant.map((agent) => ({ agent, mode: 'change' as const })),
    ...others.flatMap((agent) => {
      const mode = ownEntry(agent.connectors ?? {}, connectorId);
      return mode ? [{ agent, mode }] : [];
    }),
  ];
}
