/*
 * Lists the connectors of enabled plugins and decides whether one may start. `listed` and
 * `trusted` build their rows alike from two stores, but only `trusted` notes refusals. `launch`
 * looks at the package again and answers the command and its working folder, which `launched` or
 * `launchFailed` then takes to record how the start went. A refusal is recorded by `launch`
 * itself.
 */
import type { Connector, ConnectorListRow } from '@corvelane/protocol';
import {
  isPluginConnectorInterpreter,
  pluginConnectorEnvKeyAllowed,
  pluginConnectorScriptIndex,
  pluginConnectorTokenAllowed,
  pluginConnectorTokens,
} from '@corvelane/protocol/model/plugins/plugin-connectors';
import { pluginPackageRoot } from '@corvelane/protocol/model/plugins/plugin-package-paths';
import type { PluginStoppedCode } from '@corvelane/protocol/model/plugins/plugins';
import { isInsideRoot } from '../../workspace/real-paths.ts';
import type { PluginStore } from '../packages/plugin-store.ts';
import type { Plugins } from '../plugins.ts';
import { noteRefusal } from '../running/entry-points.ts';
import type { DecisionRecord } from '../trust/decision-log.ts';
import { shippedConnector } from './definitions.ts';

const CONNECTORS = 'connectors';

interface Launch {
  /**
   * An interpreter as `findProgram` found it, or the plugin's own program.
   */
  readonly command: string;
  /** The package folder. */
  readonly cwd: string;
}

/** The connectors that enabled plugins ship. `findProgram` looks an interpreter up as a terminal would. */
export function pluginConnectors(plugins: Plugins, findProgram: (command: string) => string | null) {
  const { engine, grants, listed, trusted, decisions, driver } = plugins;
  const packages = engine.pluginPackages;

  async function rowsOf(store: PluginStore, onStopped?: (pluginId: string, code: PluginStoppedCode) => void) {
    const rows = new Map<string, ConnectorListRow>();
    for (const found of await store.list()) {
      const { name: pluginId, manifest } = found;
      // Comes before the status, so `onStopped` hears nothing of plugins without connectors.
      if (!manifest?.connectors?.length) continue;
      const { code } = grants.status(found);
      if (code !== 'enabled') onStopped?.(pluginId, code);
      else {
        const shipped = { pluginId, pluginName: manifest.name };
        // oxlint-disable-next-line no-await-in-loop -- one package at a time, as they are listed
        const own = await Promise.all(
          manifest.connectors.map((file) => shippedConnector(packages, { ...shipped, file })),
        );
        // Two definitions with the same id share a path, and the first in the manifest wins.
        // `Promise.all` keeps the manifest's order, whichever file was read first.
        for (const row of own) if (!rows.has(row.path)) rows.set(row.path, row);
      }
    }
    return [...rows.values()].toSorted((a, b) => a.path.localeCompare(b.path));
  }

  const note = (connector: Connector, more: Pick<DecisionRecord, 'result' | 'outcome' | 'binary'>): void => {
    // A connector that no plugin ships has no source, and no decision is recorded for it.
    if (!connector.source) return;
    const { pluginId, connectorId } = connector.source;
    const at = new Date().toISOString();
    decisions.record({ at, pluginId, driver, capability: 'extension', resource: `connector:${connectorId}`, ...more });
  };

  return {
    listed: () => rowsOf(listed),
    async trusted() {
      // Only a plugin that looks enabled in `listed` but is stopped in `trusted` is worth a note;
      // one that is off in both was not expected to run.
      const seemEnabled = new Set<string>();
      for (const found of await listed.list()) if (grants.status(found).code === 'enabled') seemEnabled.add(found.name);
      return rowsOf(trusted, (pluginId, code) => {
        if (seemEnabled.has(pluginId)) noteRefusal(plugins, pluginId, CONNECTORS, code);
      });
    },
    async stopped(pluginId: string): Promise<PluginStoppedCode | null> {
      const found = await trusted.read(pluginId);
      // A plugin that cannot be found is treated as one that is not enabled here.
      const code = found ? grants.status(found).code : 'not-enabled-here';
      if (code === 'enabled') return null;
      noteRefusal(plugins, pluginId, CONNECTORS, code);
      return code;
    },
    /** Null when the program is not the plugin's own, or not on this computer. */
    async launch(connector: Connector): Promise<Launch | null> {
      const name = connector.source && pluginPackageRoot(connector.source.pluginId);
      if (!name) return null;
      const cwd = packages.abs(name);
      const { command = '' } = connector;
      // Only an interpreter is searched for on the computer. `staysInside` still gets the
      // connector with the bare name, from which it tells where the script stands.
      const binary = isPluginConnectorInterpreter(command) ? findProgram(command) : command;
      if (binary && (await staysInside(cwd, connector))) return { command: binary, cwd };
      // Covers both an interpreter that was not found and a path that leads out of the package.
      note(connector, { result: 'deny' });
      return null;
    },
    launched: (connector: Connector, { command }: Launch) =>
      note(connector, { result: 'allow', outcome: 'launched', binary: command }),
    // The result stays `allow`, since permission was given and only the start failed.
    launchFailed: (connector: Connector, { command }: Launch) =>
      note(connector, { result: 'allow', outcome: 'launch-failed', binary: command }),
  };
}

/** The last look before a program starts: links may have changed since its definition was read. */
export async function staysInside(folder: string, { command, args = [], env = {} }: Connector): Promise<boolean> {
  // Without a command there is no program to start.
  if (!command) return false;
  const script = pluginConnectorScriptIndex(command, args);
  // With an interpreter the script is what must lie in the package: for `python3` and a script at
  // index 0, `args[0]` is checked and not `python3`. An index beyond the arguments gives
  // undefined, which is refused.
  const program = script === null ? command : args[script];
  if (program === undefined || !(await isInsideRoot(folder, program))) return false;
  // Names are checked apart from values, because a variable can change what a program loads
  // whatever its value is.
  if (!Object.keys(env).every(pluginConnectorEnvKeyAllowed)) return false;
  const tokens = [...pluginConnectorTokens(command, args), ...Object.values(env)];
  // Each value needs only one of the two: to be acceptable by itself, or to lead to a place in the
  // package. `/etc/passwd` has neither, and one such value stops the start.
  const allowed = await Promise.all(
    tokens.map(async (token) => pluginConnectorTokenAllowed(token) || isInsideRoot(folder, token)),
  );
  return allowed.every(Boolean);
}
