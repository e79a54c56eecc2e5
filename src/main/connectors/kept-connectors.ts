import type { ConnectorId, ConnectorsStateFile } from '@corvelane/protocol';
import { connectorOrigin } from '@corvelane/protocol/model/connectors/connectors';
import { pluginConnectorIdPrefix } from '@corvelane/protocol/model/plugins/plugin-connector-ids';
import type { KeptIn } from '@corvelane/shared/bridge/connectors';
import type { SecretsVault } from '../secrets/vault.ts';
import { connectorEntries, EXPIRED_ENTRY, type ConnectorEntries } from './connector-entries.ts';
import { connectorsDeviceState, type DeviceState } from './device-state.ts';

/** What this device keeps for connectors. */
export interface KeptConnectors {
  readonly entries: ConnectorEntries;
  readonly device: DeviceState;
}

export const openKeptConnectors = ({ tokenIo }: SecretsVault, stateFile: string): KeptConnectors => ({
  entries: connectorEntries(tokenIo),
  device: connectorsDeviceState(stateFile),
});

type WhichConnectors = (id: ConnectorId) => boolean;

/** Stands where others name a server: what was given for a program on this device goes to no server. */
const THIS_DEVICE = '';

/** Whom the secrets of a connector with this address are for. */
export const receiverOf = (url: string | undefined): string => (url === undefined ? THIS_DEVICE : connectorOrigin(url));

/** Whether the server at this address may have what is kept. One that nobody has named yet will be the first to be named. */
export const isKeptFor = ({ origins }: Pick<ConnectorsStateFile, 'origins'>, id: ConnectorId, url?: string): boolean =>
  url === undefined || (origins[id] ?? receiverOf(url)) === receiverOf(url);

/**
 * Keeps what was given for one receiver, and forgets all that the connector had for another one. Undefined where nobody
 * has said yet whom it is for.
 */
export async function keepFor(
  receiver: string | undefined,
  { entries, device }: KeptConnectors,
  id: ConnectorId,
  given: Readonly<Record<string, string>>,
): Promise<KeptIn> {
  if (receiver !== undefined) {
    await device.change(({ origins }) => {
      const before = origins[id];
      if (before !== undefined && before !== receiver) entries.clear((each) => each === id);
      origins[id] = receiver;
    });
  }
  return entries.change(id, { ...given, [EXPIRED_ENTRY]: null });
}

/** Its server refused what we have. A sign-in stays, because it may be renewed when the person asks for that. */
export const markConnectorExpired = ({ entries }: KeptConnectors, id: ConnectorId): KeptIn =>
  entries.change(id, { [EXPIRED_ENTRY]: '1' });

/** Forgets what was given to connectors for their servers. What the person allowed and set stays. */
export async function forgetSecrets({ entries, device }: KeptConnectors, isGone: WhichConnectors): Promise<void> {
  entries.clear(isGone);
  await device.change(({ origins, account }) => without([origins, account], isGone));
}

export async function forgetConnectors({ entries, device }: KeptConnectors, isGone: WhichConnectors): Promise<void> {
  entries.clear(isGone);
  await device.change(({ origins, account, consent, userConfig, signedIn, bundles }) =>
    without([origins, account, consent, userConfig, signedIn, bundles], isGone),
  );
}

/** Everything of the connectors that a plugin ships, for when it is no longer trusted. */
export function clearPluginConnectorState(kept: KeptConnectors, pluginId: string): Promise<void> {
  const prefix = pluginConnectorIdPrefix(pluginId);
  return forgetConnectors(kept, (id) => id.startsWith(prefix));
}

function without(maps: readonly Record<ConnectorId, unknown>[], isGone: WhichConnectors): void {
  for (const map of maps) for (const id of Object.keys(map)) if (isGone(id)) delete map[id];
}
