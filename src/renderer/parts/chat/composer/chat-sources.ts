import { isUnderFolder } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { connectorRunsOnDeviceOnly, type ConnectorListRow } from '@corvelane/protocol/model/connectors/connectors';
import type { Persona } from '@corvelane/protocol/model/agents/personas';

// What the agents of one conversation may use. Null for folders: all of them; an empty list: none.

export interface ChatConnectorRow {
  id: string;
  name: string;
  /** Which of the well-known connectors it is. */
  catalog?: string | undefined;
  /** A run in the cloud cannot reach it. */
  deviceOnly: boolean;
}

/** The connectors that the agent has and that are signed in. */
export function chatConnectorRows(
  agent: Persona | undefined,
  connectors: readonly ConnectorListRow[],
  connections: Readonly<Record<string, { connected: boolean }>>,
): ChatConnectorRow[] {
  return connectors.flatMap(({ connector }) => {
    if (!connector || !connections[connector.id]?.connected) return [];
    const { id, name, catalog } = connector;
    const isGranted = agent?.id === ASSISTANT_ID || Object.hasOwn(agent?.connectors ?? {}, id);
    return isGranted ? [{ id, name, catalog, deviceOnly: connectorRunsOnDeviceOnly(connector) }] : [];
  });
}

type Scope = readonly string[] | null;

const covers = (scope: Scope, folder: string): boolean =>
  !scope || scope.some((chosen) => chosen === folder || isUnderFolder(chosen, folder));

/** Also when only something inside the folder is chosen. */
export const folderIsOn = (scope: Scope, folder: string): boolean =>
  covers(scope, folder) || scope!.some((chosen) => isUnderFolder(folder, chosen));

export const allFoldersOn = (scope: Scope, folders: readonly string[]): boolean =>
  !scope || (folders.length > 0 && folders.every((folder) => covers(scope, folder)));

export function scopeSummary(scope: Scope): string {
  if (!scope) return 'All folders';
  if (!scope.length) return 'No folders';
  return scope.length === 1 ? scope[0]! : `${scope.length} folders`;
}

export function scopeWith(scope: Scope, folders: readonly string[], folder: string, on: boolean): string[] | null {
  const chosen = folders.filter((other) => (other === folder ? on : folderIsOn(scope, other)));
  return chosen.length === folders.length ? null : chosen;
}
