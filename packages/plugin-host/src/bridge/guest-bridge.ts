import { Mutex } from '@corvelane/protocol/util/mutex';
import type { HostFunction, HostFunctions } from '../host-functions.ts';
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

/**
 * Serves them one at a time. However much a plugin asks for at once, the engine gets to its other work in between, and
 * little is still under way when the plugin is stopped.
 */
function inTurn(functions: HostFunctions): HostFunctions {
  const turns = new Mutex();
  const waiting = (run: HostFunction): HostFunction => {
    return (args, stopped) =>
      turns.run(() => {
        stopped.throwIfAborted();
        return run(args, stopped);
      });
  };
  return Object.fromEntries(Object.entries(functions).map(([name, run]) => [name, waiting(run)]));
}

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
      ...inTurn(workspaceFunctions(context)),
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
