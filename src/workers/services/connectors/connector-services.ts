import type { ToolCacheStore } from '@corvelane/agents/connectors/connector-setup';
import { loadConnectors } from '@corvelane/agents/connectors/definitions/load';
import type { PluginGate } from '@corvelane/agents/connectors/sessions/plugin-gate';
import type { SessionPool } from '@corvelane/agents/connectors/sessions/session-pool';
import type { Actor, Connector, ConnectorListRow, EngineClient } from '@corvelane/protocol';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';

export const CONNECTOR_ACTOR: Actor = { kind: 'system', id: 'connector-handlers', displayName: 'Integrations' };

/** The connectors that enabled plugins ship, as rows like those of pages, and whether they may run. */
export interface PluginConnectors extends PluginGate {
  /** For the eye. */
  listed(): Promise<readonly ConnectorListRow[]>;
  /** Of packages that were looked at anew; only these may be contacted. */
  trusted(): Promise<readonly ConnectorListRow[]>;
}

export interface ConnectedFromCatalog {
  readonly catalogId: string;
  readonly connectorId: string;
}

export interface ConnectorServices {
  readonly client: EngineClient;
  readonly pool: SessionPool;
  readonly cache: ToolCacheStore;
  readonly plugins: () => PluginConnectors;
  readonly runtimeMissing: (connector: Connector) => string | null;
  /** Tells the windows that one connector changed, or any of them. */
  readonly changed: (id?: string) => void;
  readonly connectedFromCatalog: (connected: ConnectedFromCatalog) => void;
}

export async function connectorRows(
  { client, plugins }: Pick<ConnectorServices, 'client' | 'plugins'>,
  mode: 'listed' | 'trusted',
): Promise<ConnectorListRow[]> {
  const [pages, fromPlugins] = await Promise.all([loadConnectors(client), plugins()[mode]()]);
  return [...pages, ...fromPlugins];
}

export async function requireConnector(
  services: ConnectorServices,
  id: string,
  mode: 'listed' | 'trusted',
): Promise<Connector> {
  const found = (await connectorRows(services, mode)).find(({ connector }) => connector?.id === id)?.connector;
  if (!found) throw new Error(`connector not found: ${id}`);
  return found;
}

/** Changes a page as it is now, whatever was written since the caller looked at it. */
export const changePage = (client: EngineClient, path: string, change: (markdown: string) => string): Promise<void> =>
  retryStale(async () => {
    const { markdown } = await client['page.read']({ path });
    const content = change(markdown);
    if (content !== markdown) await client['file.write']({ path, content, actor: CONNECTOR_ACTOR, basedOn: markdown });
  });
