/*
 * Reads a connector definition from a plugin's package and answers a list row, holding either the
 * connector or a sentence about what is wrong. The text must be readable, be JSON and fit the
 * definition's schema before `placed` turns its package paths into places on disk. What `placed`
 * throws becomes the row's problem, so a bad definition does not reject.
 */
import type { ConnectorListRow } from '@corvelane/protocol';
import { Connector } from '@corvelane/protocol/model/connectors/connectors';
import { pluginConnectorId, pluginConnectorKey } from '@corvelane/protocol/model/plugins/plugin-connector-ids';
import { errorMessage } from '@corvelane/protocol/model/plugins/plugin-errors';
import {
  isPluginConnectorInterpreter,
  PLUGIN_DIRNAME_PLACEHOLDER,
  PluginConnectorDefinition,
  pluginConnectorScriptIndex,
  pluginConnectorScriptPath,
  pluginDirnameRelativePath,
  pluginDisplayName,
} from '@corvelane/protocol/model/plugins/plugin-connectors';
import { firstIssueSentence } from '@corvelane/protocol/util/problem';
import { parseJson, type FolderStore } from '@corvelane/storage';
import { resolveInsideRoot } from '../../workspace/real-paths.ts';

interface Shipped {
  /** The package folder's name. */
  readonly pluginId: string;
  /** What the plugin calls itself. */
  readonly pluginName: string;
  /**
   * Relative to the package folder, with forward slashes, such as `connectors/c.json`.
   */
  readonly file: string;
}

/** One of a plugin's connectors, ready to be used, or why it cannot be. One bad definition harms no other. */
export async function shippedConnector(packages: FolderStore, shipped: Shipped): Promise<ConnectorListRow> {
  const { pluginId, file } = shipped;
  // A name for as long as the definition's own is unknown: `connectors/c.json` gives `c`. Without
  // a slash, `lastIndexOf` answers -1 and the slice starts at 0.
  const row = { connector: null, name: file.slice(file.lastIndexOf('/') + 1).replace(/\.json$/, '') };
  const path = pluginConnectorKey(pluginId, row.name);
  // Any failure to read, not just a missing file, ends in the same sentence.
  const text = await packages.read(`${pluginId}/${file}`).catch(() => null);
  if (text === null) return { ...row, path, problem: `“${file}” is not a file in this plugin` };
  const json = parseJson(text);
  if (!json.ok) return { ...row, path, problem: `“${file}” is not valid JSON` };
  const invalid = firstIssueSentence(PluginConnectorDefinition, json.value);
  if (invalid !== undefined) return { ...row, path, problem: `“${file}” is not valid: ${invalid}` };

  const definition = PluginConnectorDefinition.parse(json.value);
  // The key now comes from the definition's id, which may differ from the file name, so a row's
  // path can change once its file becomes valid.
  const named = { name: definition.name, path: pluginConnectorKey(pluginId, definition.id) };
  try {
    return { ...named, connector: await placed(packages.abs(pluginId), shipped, definition), problem: null };
  } catch (error) {
    // The message continues a sentence that begins with the file, which is why errors in `placed`
    // start with a verb.
    return { ...named, connector: null, problem: `“${file}” ${errorMessage(error)}` };
  }
}

async function placed(
  folder: string,
  { pluginId, pluginName }: Shipped,
  definition: PluginConnectorDefinition,
): Promise<Connector> {
  const { id, command, args, notes = '', ...rest } = definition;
  // `path` is what gets looked up; `value` is only quoted in the error, as the plugin wrote it. A
  // null path is refused like a missing file.
  const inside = async (value: string, path: string | null): Promise<string> => {
    const place = path === null ? null : await resolveInsideRoot(folder, path);
    if (place !== null) return place;
    throw new Error(`names “${value}”, which is not a file inside the plugin folder`);
  };
  const isPlaced = (value: string): boolean => value.includes(PLUGIN_DIRNAME_PLACEHOLDER);
  const script = command === undefined ? null : pluginConnectorScriptIndex(command, args ?? []);
  // The script is resolved even without a placeholder: for `python3` with `server.py` and
  // `--port=1`, the first becomes a full path and the second stays as it is.
  const placedArgs = args?.map(async (value, at) => {
    if (at === script) return inside(value, pluginConnectorScriptPath(value));
    return isPlaced(value) ? inside(value, pluginDirnameRelativePath(value)) : value;
  });
  // An interpreter keeps its bare name here and is looked up at launch.
  const own = command !== undefined && !isPluginConnectorInterpreter(command);
  // The conditional spreads leave `command` and `args` out entirely when the definition has none.
  const connector = {
    ...rest,
    id: pluginConnectorId(pluginId, id),
    notes,
    path: pluginConnectorKey(pluginId, id),
    ...(command !== undefined && {
      command: own ? await inside(command, pluginDirnameRelativePath(command)) : command,
    }),
    ...(placedArgs && { args: await Promise.all(placedArgs) }),
    source: {
      kind: 'plugin' as const,
      pluginId,
      pluginName: pluginDisplayName(pluginName, pluginId),
      connectorId: id,
    },
  };
  // The first check saw the definition only; the ids, the resolved paths and the source were added
  // since.
  const invalid = firstIssueSentence(Connector, connector);
  if (invalid !== undefined) throw new Error(`is not valid: ${invalid}`);
  return connector;
}
