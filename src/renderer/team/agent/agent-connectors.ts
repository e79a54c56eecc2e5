import { type ConnectorGrantMode, type ConnectorListRow, ownEntry } from '@corvelane/protocol';
import type { ConnectorConnection } from '@corvelane/shared/bridge/connectors';
import { connectionSentence } from '../../parts/connectors/connector-status.ts';

interface AgentConnectorRow {
  id: string;
  name: string;
  /** Undefined for one that the agent may not use. */
  mode: ConnectorGrantMode | undefined;
  /** Whether any of its tools changes something; one that does not say which it has may have such a tool. */
  hasWrites: boolean;
  isRemoved: boolean;
  isConnected: boolean;
  status: string;
}

/** The connectors that are connected here, and those that the agent may use wherever they are. */
export function agentConnectorRows(
  rows: readonly ConnectorListRow[],
  connections: Readonly<Record<string, ConnectorConnection>>,
  granted: Readonly<Record<string, ConnectorGrantMode>>,
): AgentConnectorRow[] {
  const listed = rows.flatMap(({ connector }): AgentConnectorRow[] => {
    if (!connector) return [];
    const { id, name, tools, auth } = connector;
    const connection = ownEntry(connections, id);
    const isKnownHere = connection?.connected || connection?.expired;
    return [
      {
        id,
        name,
        mode: ownEntry(granted, id),
        hasWrites: !tools?.length || tools.some(({ readOnly }) => !readOnly),
        isRemoved: false,
        isConnected: connection?.connected === true,
        status: isKnownHere
          ? connectionSentence(connection, auth)
          : 'Not connected on this computer. Connect it in Integrations',
      },
    ];
  });
  const removed = Object.entries(granted)
    .filter(([id]) => !listed.some((row) => row.id === id))
    .map(([id, mode]) => ({
      id,
      name: 'Unknown connector',
      mode,
      hasWrites: false,
      isRemoved: true,
      isConnected: false,
      status: 'Removed',
    }));
  return [...listed.filter(({ isConnected, mode }) => isConnected || mode), ...removed];
}
