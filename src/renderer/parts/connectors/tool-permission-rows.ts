import type { CachedToolDefinition, ConnectorPermission, ConnectorToolRow } from '@corvelane/protocol';
import { ownEntry } from '@corvelane/protocol';

export interface ToolPermissionRow {
  name: string;
  description?: string;
  /** What the tool costs in every request to a model. */
  tokens: number;
  permission: ConnectorPermission;
  readOnly: boolean;
  alwaysLoaded: boolean;
}

/** What the server offers with what the person decided, then what is decided but no longer offered. */
export function toolPermissionRows(
  offered: readonly CachedToolDefinition[],
  decided: readonly ConnectorToolRow[],
  tokensByName: Readonly<Record<string, number>>,
): ToolPermissionRow[] {
  const decisions = new Map(decided.map((row) => [row.name, row]));
  const names = new Set(offered.map(({ name }) => name));
  return [
    ...offered.map(({ name, description, annotations }) => ({
      name,
      ...(description && { description }),
      tokens: ownEntry(tokensByName, name) ?? 0,
      ...settings(decisions.get(name) ?? undecided(annotations?.['readOnlyHint'] === true)),
    })),
    ...decided.filter(({ name }) => !names.has(name)).map((row) => ({ name: row.name, tokens: 0, ...settings(row) })),
  ];
}

const undecided = (readOnly: boolean) => ({ permission: readOnly ? 'allow' : 'ask', readOnly }) as const;

const settings = ({ permission, readOnly, alwaysLoaded }: Omit<ConnectorToolRow, 'name'>) => ({
  permission,
  readOnly: readOnly ?? false,
  alwaysLoaded: permission !== 'block' && (alwaysLoaded ?? false),
});
