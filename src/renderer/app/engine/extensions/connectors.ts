import { signal } from '@angular/core';
import { type ConnectorListRow, type EngineClient, integrationsDirOf, isUnderFolder } from '@corvelane/protocol';
import type { Concern } from '../concerns.ts';
import type { ConnectorConnection, ConnectorsBridge } from '@corvelane/shared/bridge/connectors';
import { inBackground, logged, shownInOrder } from '../connection/reads.ts';
import type { Answer } from '../contract.ts';
import { listedItems, touches } from '../listed-items.ts';

const FOLDERS = [integrationsDirOf('workspace'), integrationsDirOf('personal')];
const isIntegration = (path: string): boolean => FOLDERS.some((folder) => isUnderFolder(folder, path));

export function connectors(
  client: EngineClient,
  bridge: Pick<ConnectorsBridge, 'connectorConnectionState' | 'onConnectorConnectionChanged'>,
) {
  const connections = signal<Record<string, ConnectorConnection>>({});
  const store = listedItems<ConnectorListRow, Answer<'connector.get'>>({
    list: async () => (await client['connector.list']({})).connectors,
    detail: (id) => client['connector.get']({ id }),
    afterList: () => refreshConnections(),
    concerns: (event) =>
      event.type === 'connector.changed' || event.type === 'plugin.changed' || touches(event, isIntegration),
  });

  /** The shell keeps the sign-ins, and says only whether there are any. */
  async function readConnections(): Promise<Record<string, ConnectorConnection> | void> {
    const asked = store.rows().flatMap(({ connector }) => {
      if (!connector) return [];
      const { id, name, auth, secrets, signIn, transport, url } = connector;
      return [{ id, name, auth, secrets, signIn, url: transport === 'stdio' ? undefined : url }];
    });
    if (asked.length === 0) return {};
    return bridge.connectorConnectionState(asked).catch(logged('the sign-ins of connectors could not be read'));
  }
  const refreshConnections = shownInOrder(readConnections, (states) => states && connections.set(states));

  bridge.onConnectorConnectionChanged(() => inBackground('Reading the sign-ins of connectors', refreshConnections()));

  return {
    offers: {
      connectors: store.rows,
      connectorListFailed: store.listFailed,
      connectorConnections: connections.asReadonly(),
      refreshConnectors: store.refreshList,
      refreshConnectorConnections: refreshConnections,
      openConnectorDetail: store.open,
      refreshConnectorDetail: store.refreshDetail,
      connectorDetail: store.detailOf,
      connectorDetailFailed: store.failedFor,
    },
    hears: store.onEvent,
    later: [() => store.refreshList().then(refreshConnections)],
  } satisfies Concern<object>;
}
