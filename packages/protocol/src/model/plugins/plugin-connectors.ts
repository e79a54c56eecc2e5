// A connector that a plugin ships may run a program outside the plugin sandbox, so its launch has to stay inside the
// plugin's own package. These checks are textual; whoever starts the program resolves the paths on disk as well.
import { z } from '../../util/schema.ts';
import { ConnectorAuth, ConnectorFields, ConnectorToolRow, withTransportRules } from '../connectors/connectors.ts';
import {
  INVISIBLE_CHARACTER,
  PLUGIN_CONNECTOR_NAME_MAX,
  PluginContributionId,
  pluginPackageRelativePath,
} from './plugin-ids.ts';

/** Stands for the plugin's package folder in a command, an argument or an environment value. */
export const PLUGIN_DIRNAME_PLACEHOLDER = '${__dirname}';
export const PLUGIN_CONNECTOR_COMMANDS = ['node', 'python3', 'python', 'deno', 'bun'] as const;

const SCRIPT_SUBCOMMANDS = new Map([['deno', 'run']]);
const REFUSED_ENV_NAMES = new Set(['PATH', 'HOME', 'SHELL']);
const REFUSED_ENV_PREFIXES = ['NODE_', 'PYTHON', 'DENO_', 'BUN_', 'LD_', 'DYLD_', 'ELECTRON_'];
const ALLOWED_ENV_NAMES = new Set(['NODE_ENV', 'PYTHONUNBUFFERED', 'PYTHONIOENCODING']);
const REMOTE_ADDRESS = /^(?:https?|wss?|postgres|postgresql):\/\//;
const ABSOLUTE_PATH = /^(?:[A-Za-z]:)?[/\\]/;
/** A bare word is no script; a name with an extension is one at the top of the package. */
const ROOT_SCRIPT_NAME = /\.[A-Za-z0-9]+$/;

export const PLUGIN_CONNECTOR_COMMAND_SENTENCE = `must name a file the plugin ships with ${PLUGIN_DIRNAME_PLACEHOLDER}, or be one of ${PLUGIN_CONNECTOR_COMMANDS.join(', ')}`;
export const PLUGIN_CONNECTOR_SCRIPT_SENTENCE = 'must start with a script the plugin ships, with no flag before it';
export const PLUGIN_CONNECTOR_PATH_SENTENCE = 'must not name a path outside the plugin folder';
export const PLUGIN_CONNECTOR_ENV_SENTENCE = 'must not set a variable that changes what the program loads';
const NOT_FOR_PLUGINS_SENTENCE = 'is not a field a plugin may set';

/** Whether one fragment of an argument or environment value stays clear of paths outside the package. */
export function partAllowed(part: string): boolean {
  if (part === '' || REMOTE_ADDRESS.test(part)) return true;
  if (part.includes('://') || ABSOLUTE_PATH.test(part)) return false;
  if (part.includes(':')) return part.split(':').every(partAllowed);
  return !part.split(/[/\\]/).includes('..');
}

export const pluginConnectorTokenAllowed = (value: string): boolean => value.split(/[=,;]/).every(partAllowed);

/** The path inside the package that a value beginning with the placeholder names. */
export function pluginDirnameRelativePath(value: string): string | null {
  if (!value.startsWith(PLUGIN_DIRNAME_PLACEHOLDER)) return null;
  const path = value.slice(PLUGIN_DIRNAME_PLACEHOLDER.length).replace(/^\/+/, '');
  return path.includes(PLUGIN_DIRNAME_PLACEHOLDER) ? null : pluginPackageRelativePath(path);
}

export function pluginConnectorScriptPath(value: string): string | null {
  if (value.startsWith('-')) return null;
  if (value.includes(PLUGIN_DIRNAME_PLACEHOLDER)) return pluginDirnameRelativePath(value);
  if (!value.includes('/') && !ROOT_SCRIPT_NAME.test(value)) return null;
  return pluginPackageRelativePath(value);
}

export const isPluginConnectorInterpreter = (command: string): boolean =>
  PLUGIN_CONNECTOR_COMMANDS.some((interpreter) => interpreter === command);

/** Where an interpreter's script stands among its arguments; null for a program that the plugin ships. */
export function pluginConnectorScriptIndex(command: string, args: readonly string[]): number | null {
  if (!isPluginConnectorInterpreter(command)) return null;
  const subcommand = SCRIPT_SUBCOMMANDS.get(command);
  return subcommand !== undefined && args[0] === subcommand ? 1 : 0;
}

/** The arguments that the program itself gets. */
export function pluginConnectorTokens(command: string, args: readonly string[]): readonly string[] {
  const script = pluginConnectorScriptIndex(command, args);
  return script === null ? args : args.slice(script + 1);
}

export function pluginConnectorEnvKeyAllowed(name: string): boolean {
  const upper = name.toUpperCase();
  if (REFUSED_ENV_NAMES.has(upper)) return false;
  return ALLOWED_ENV_NAMES.has(upper) || !REFUSED_ENV_PREFIXES.some((prefix) => upper.startsWith(prefix));
}

function launchProblems({ command, args = [], env = {} }: ConnectorFields): [field: string, message: string][] {
  const problems: [string, string][] = [];
  if (command !== undefined) {
    const interpreter = isPluginConnectorInterpreter(command);
    if (!interpreter && pluginDirnameRelativePath(command) === null) {
      problems.push(['command', PLUGIN_CONNECTOR_COMMAND_SENTENCE]);
    }
    const script = args[pluginConnectorScriptIndex(command, args) ?? 0];
    if (interpreter && (script === undefined || pluginConnectorScriptPath(script) === null)) {
      problems.push(['args', PLUGIN_CONNECTOR_SCRIPT_SENTENCE]);
    }
    if (!pluginConnectorTokens(command, args).every(pluginConnectorTokenAllowed)) {
      problems.push(['args', PLUGIN_CONNECTOR_PATH_SENTENCE]);
    }
  }
  if (!Object.keys(env).every(pluginConnectorEnvKeyAllowed)) problems.push(['env', PLUGIN_CONNECTOR_ENV_SENTENCE]);
  if (!Object.values(env).every(pluginConnectorTokenAllowed)) problems.push(['env', PLUGIN_CONNECTOR_PATH_SENTENCE]);
  return problems;
}

/** The content of a file that a plugin's manifest lists under its connectors. */
export const PluginConnectorDefinition = withTransportRules(
  ConnectorFields.extend({
    id: PluginContributionId,
    name: z.string().min(1).max(PLUGIN_CONNECTOR_NAME_MAX),
    notes: z.string().optional(),
    auth: ConnectorAuth.default('none'),
    tools: z.array(ConnectorToolRow).default([]),
  }),
).superRefine((definition, context) => {
  const report = (field: string, message: string) => context.addIssue({ code: 'custom', path: [field], message });
  // Refused, not dropped: with them the connector could pass for a built-in one or an installed bundle.
  if (definition.catalog !== undefined) report('catalog', NOT_FOR_PLUGINS_SENTENCE);
  if (definition.bundle !== undefined) report('bundle', NOT_FOR_PLUGINS_SENTENCE);
  for (const [field, message] of launchProblems(definition)) report(field, message);
});
export type PluginConnectorDefinition = z.infer<typeof PluginConnectorDefinition>;

/** A name that can be shown as the plugin's own, or the fallback when nothing of it is visible. */
export function pluginDisplayName(name: string, fallback: string): string {
  const shown = name.replace(new RegExp(INVISIBLE_CHARACTER, 'gu'), ' ').trim();
  if (shown.length <= PLUGIN_CONNECTOR_NAME_MAX) return shown || fallback;
  return `${shown.slice(0, PLUGIN_CONNECTOR_NAME_MAX - 1)}…`;
}
