import type { Connector } from '@corvelane/protocol';
import type { PluginStoppedCode } from '@corvelane/protocol/model/plugins/plugins';
import { ConnectorSessionError } from './session-error.ts';

/** A program inside a plugin's own package. */
export interface PluginLaunch {
  readonly command: string;
  /** The package folder. */
  readonly cwd: string;
}

/** Decides about the connectors that plugins ship. */
export interface PluginGate {
  /** Why the plugin does not run, or null when it does. */
  stopped(pluginId: string): PluginStoppedCode | null | Promise<PluginStoppedCode | null>;
  /** Null for a program that is not the plugin's own. */
  launch(connector: Connector): PluginLaunch | null | Promise<PluginLaunch | null>;
  launched(connector: Connector, launch: PluginLaunch): void;
  launchFailed(connector: Connector, launch: PluginLaunch): void;
}

export const noPlugins: PluginGate = {
  stopped: () => 'not-enabled-here',
  launch: () => null,
  launched: () => undefined,
  launchFailed: () => undefined,
};

const SWITCHED_OFF: readonly PluginStoppedCode[] = ['not-enabled-here', 'disabled', 'disabled-session-errors'];

/** How to start a plugin's connector; null where nothing of a plugin starts. Fails when the plugin may not run. */
export async function launchOf(gate: PluginGate, connector: Connector): Promise<PluginLaunch | null> {
  const { name, source, transport } = connector;
  if (!source) return null;
  const plugin = `the “${source.pluginName}” plugin`;
  const launch = transport === 'stdio' ? await gate.launch(connector) : null;
  if (transport === 'stdio' && !launch) {
    throw new ConnectorSessionError(
      `${name} is off: ${plugin} asks to run a program that is not inside its own package`,
      { code: 'plugin-command-not-allowed' },
    );
  }
  const stopped = await gate.stopped(source.pluginId);
  if (!stopped) return launch;
  throw SWITCHED_OFF.includes(stopped)
    ? new ConnectorSessionError(`${name} is off: ${plugin} is not enabled on this computer`, {
        code: 'plugin-not-enabled',
      })
    : new ConnectorSessionError(`${name} is off: ${plugin} stopped when its files changed`, { code: 'plugin-stopped' });
}
