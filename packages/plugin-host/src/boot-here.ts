import type { QuickJSSyncVariant } from 'quickjs-emscripten-core';
import type { BootPlugin } from './plugin-host.ts';
import { PluginInstance } from './plugin-instance.ts';

/** Loads them in this thread, with the build of the script engine that runs here. */
export const bootHere =
  (loadVariant: () => Promise<QuickJSSyncVariant>): BootPlugin<PluginInstance> =>
  async (pluginId, source, limits, ...rest) =>
    PluginInstance.boot(pluginId, source, { ...limits, variant: await loadVariant() }, ...rest);
