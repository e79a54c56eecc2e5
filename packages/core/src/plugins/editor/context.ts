import { errorMessage } from '@corvelane/protocol/model/plugins/plugin-errors';
import type { Plugins } from '../plugins.ts';

/**
 * An editor script knows of the workspace what the plugin's main script tells it. So that one runs beside it, and what it
 * has told already is told again, to windows that were not there.
 */
export function informEditor(plugins: Plugins, pluginId: string): void {
  const { bridge, engine, runtime } = plugins;
  for (const [key, { value }] of bridge.session(pluginId).editorContext) {
    engine.events.emit({ type: 'plugin.editorContext', pluginId, key, value });
  }
  beside(plugins, pluginId, () => runtime.instance(pluginId));
}

/** Scripts read their settings when they start, and an editor script has no other way to hear of new ones. */
export function settingsChanged(plugins: Plugins, pluginId: string): void {
  beside(plugins, pluginId, () => plugins.runtime.renew(pluginId));
}

/** Nobody waits for the main script of a plugin that has both. One that may not run has no editor script to tell. */
function beside({ trusted, grants }: Plugins, pluginId: string, start: () => Promise<unknown>): void {
  const work = async (): Promise<void> => {
    const found = await trusted.read(pluginId);
    if (!found || grants.status(found).code !== 'enabled') return;
    const { main, editor } = found.manifest?.extension ?? {};
    if (main !== undefined && editor !== undefined) await start();
  };
  work().catch((error: unknown) =>
    console.warn(`[plugin:${pluginId}] its editor script hears nothing: ${errorMessage(error)}`),
  );
}
