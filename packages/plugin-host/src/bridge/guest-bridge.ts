import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { Mutex } from '@corvelane/protocol/util/mutex';
import type { HostFunction, HostFunctions } from '../host-functions.ts';
import { Pace } from '../pace.ts';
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

/** Of each second of the engine's thread, once a plugin has had the time that it may take at once. */
const ENGINE_MS_PER_SECOND = 100;
const ENGINE_MS_AT_ONCE = 500;

/**
 * Serves them one at a time, with a turn for the engine's other work after each. Whatever a plugin asks for, and however
 * much at once, it gets only a share of the engine, and little is still under way when it is stopped.
 */
function inTurn(functions: HostFunctions): HostFunctions {
  const turns = new Mutex();
  const pace = new Pace(ENGINE_MS_PER_SECOND, ENGINE_MS_AT_ONCE);
  const waiting = (run: HostFunction): HostFunction => {
    return (args, stopped) =>
      turns.run(async () => {
        await (pace.wait > 0 ? pause(pace.wait) : nextTurn());
        stopped.throwIfAborted();
        const before = performance.eventLoopUtilization();
        try {
          return await run(args, stopped);
        } finally {
          pace.pay(performance.eventLoopUtilization(before).active);
        }
      });
  };
  return Object.fromEntries(Object.entries(functions).map(([name, run]) => [name, waiting(run)]));
}

interface GuestBridge {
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
      ...inTurn({ ...workspaceFunctions(context), ...ownDataFunctions(context) }),
      ...watches.functions,
      ...windowFunctions(context),
      ...networkFunctions(context),
      ...aiFunctions(context, state.aiUse(pluginId)),
    },
    // Watches outlive the plugin's instances. Those that it did not ask for again are no longer wanted.
    verifyBoot: async () => neighbours.watches.reconcileAfterBoot(pluginId, await watches.admitted()),
  };
}
