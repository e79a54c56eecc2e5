import type { HostFunctions } from '../host-functions.ts';
import type { PluginBridgeState } from './bridge-state.ts';
import { aiFunctions } from './ai.ts';
import type { BridgeContext } from './context.ts';
import type { PluginNeighbours } from './neighbours.ts';
import { networkFunctions } from './network.ts';
import { ownDataFunctions } from './own-data.ts';
import { CVL_PRELUDE_SOURCE } from './prelude.ts';
import { watchFunctions } from './watches.ts';
import { windowFunctions } from './windows.ts';
import { workspaceFunctions } from './workspace.ts';

export interface GuestBridge {
  /** Goes before the plugin's own script, with a line break between them. */
  preludeSource: string;
  hostFunctions: HostFunctions;
  /** To be awaited once the script has run, and before the plugin is called. */
  verifyBoot: () => Promise<void>;
}

/** What a plugin can ask of the application, for one start of it. */
export function guestBridge(pluginId: string, neighbours: PluginNeighbours, state: PluginBridgeState): GuestBridge {
  const context: BridgeContext = { pluginId, neighbours, session: state.session(pluginId) };
  const watches = watchFunctions(context);
  return {
    preludeSource: CVL_PRELUDE_SOURCE,
    hostFunctions: {
      ...workspaceFunctions(context),
      ...watches.functions,
      ...ownDataFunctions(context),
      ...windowFunctions(context),
      ...networkFunctions(context),
      ...aiFunctions(context, state.aiUse(pluginId)),
    },
    // Watches outlive the plugin's instances. Those that it did not ask for again are no longer wanted.
    verifyBoot: async () => neighbours.watches.reconcileAfterBoot(pluginId, await watches.admitted()),
  };
}
