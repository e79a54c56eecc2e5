import { permissionDenied } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { PluginPermissionId } from '@corvelane/protocol/model/plugins/plugin-permissions';
import type { PluginSession } from './bridge-state.ts';
import type { PluginNeighbours } from './neighbours.ts';

/** One running plugin, as what it can ask for sees it. */
export interface BridgeContext {
  pluginId: string;
  neighbours: PluginNeighbours;
  session: PluginSession;
}

/** Fails unless the plugin may do it now; `action` says what was refused. */
export function assertAllowed(
  { pluginId, neighbours, session }: BridgeContext,
  capability: PluginPermissionId,
  action: string,
  resource?: string,
): void {
  const decision = neighbours.broker.decide({
    pluginId,
    capability,
    ...(resource !== undefined && { resource }),
    ...(session.currentPage !== null && { currentPage: session.currentPage }),
  });
  if (decision !== 'allow') throw permissionDenied(`plugin "${pluginId}" may not ${action}`);
}
