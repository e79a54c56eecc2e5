import { sha256Hex } from '../../util/digest.ts';
import type { ConnectorId } from '../connectors/connectors.ts';

/** The path of a plugin's connector, where others have that of their page. */
export const pluginConnectorKey = (pluginFolder: string, connectorId: string): string =>
  `plugin:${pluginFolder}/${connectorId}`;

/** Shared by all connectors of one plugin, so that what this device keeps of them can go with its grant. */
export const pluginConnectorIdPrefix = (pluginFolder: string): string =>
  `cnx_${sha256Hex(`plugin:${pluginFolder}`).slice(0, 16)}`;

export const pluginConnectorId = (pluginFolder: string, connectorId: string): ConnectorId =>
  pluginConnectorIdPrefix(pluginFolder) + sha256Hex(connectorId).slice(0, 32);
