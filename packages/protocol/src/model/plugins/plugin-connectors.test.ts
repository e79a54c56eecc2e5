/*
 * Feeds small connector definitions to PluginConnectorDefinition and compares the first problem it
 * reports with the expected sentence. The tables cover launch commands and environment variables,
 * and a separate test covers remote connectors. The last test leaves the schema and checks display
 * names, keys and ids directly.
 */
import { describe, expect, it } from 'vitest';
import { firstIssueSentence } from '../../util/problem.ts';
import { ConnectorId } from '../connectors/connectors.ts';
import { pluginConnectorId, pluginConnectorIdPrefix, pluginConnectorKey } from './plugin-connector-ids.ts';
import {
  PLUGIN_CONNECTOR_COMMAND_SENTENCE,
  PLUGIN_CONNECTOR_ENV_SENTENCE,
  PLUGIN_CONNECTOR_PATH_SENTENCE,
  PLUGIN_CONNECTOR_SCRIPT_SENTENCE,
  PluginConnectorDefinition,
  pluginDisplayName,
} from './plugin-connectors.ts';

/**
 * The given fields are spread last, so a test can replace the stdio transport. An undefined result
 * means that the definition was accepted.
 */
const problemOf = (fields: object) =>
  firstIssueSentence(PluginConnectorDefinition, { id: 'search', name: 'Search', transport: 'stdio', ...fields });
/**
 * Reported sentences begin with the name of the offending field, hence the prefix.
 */
const NO_SCRIPT = `args ${PLUGIN_CONNECTOR_SCRIPT_SENTENCE}`;
const NO_COMMAND = `command ${PLUGIN_CONNECTOR_COMMAND_SENTENCE}`;
const OUTSIDE = `args ${PLUGIN_CONNECTOR_PATH_SENTENCE}`;

describe('the program of a plugin connector', () => {
  // With node the first argument must be the script, so --inspect fails there; deno may have "run"
  // before it. A bare "server" is refused, while "bin/server" passes for its slash. In "a:../b"
  // the parts around the colon are checked separately, and "../b" climbs out.
  it.each([
    ['node server.mjs --port=8080', undefined],
    ['node --inspect server.mjs', NO_SCRIPT],
    ['node server', NO_SCRIPT],
    ['node', NO_SCRIPT],
    ['node bin/server', undefined],
    ['node ../server.mjs', NO_SCRIPT],
    ['deno run main.mjs', undefined],
    ['deno main.mjs', undefined],
    ['${__dirname}/bin/server -v', undefined],
    ['${__dirname}', NO_COMMAND],
    ['${__dirname}/../x', NO_COMMAND],
    ['/usr/bin/node a.mjs', NO_COMMAND],
    ['node a.mjs ${__dirname}/data', undefined],
    ['node a.mjs PATH_LIKE=a:b', undefined],
    ['node a.mjs postgres://db.example.org/a', undefined],
    ['node a.mjs C:\\data', OUTSIDE],
    ['node a.mjs /etc/hosts', OUTSIDE],
    ['node a.mjs --out=/tmp/x', OUTSIDE],
    ['node a.mjs file:///etc', OUTSIDE],
    ['node a.mjs a:../b', OUTSIDE],
  ])('%s: %s', (line, problem) => {
    // Splitting at spaces means that no argument in the table can contain one.
    const [command, ...args] = line.split(' ');
    expect(problemOf({ command, args })).toBe(problem);
  });

  // Names are compared in upper case, so "path" is refused like PATH. "node_env" passes because
  // NODE_ENV is an exception to the refused NODE_ prefix.
  it.each([
    ['path', 'a', PLUGIN_CONNECTOR_ENV_SENTENCE],
    ['ld_preload', 'a', PLUGIN_CONNECTOR_ENV_SENTENCE],
    ['PYTHONPATH', 'a', PLUGIN_CONNECTOR_ENV_SENTENCE],
    ['node_env', 'test', undefined],
    ['MY_TOKEN', '${TOKEN}', undefined],
    ['DATA', '/etc', PLUGIN_CONNECTOR_PATH_SENTENCE],
  ])('environment %s=%s: %s', (name, value, problem) => {
    // The command and script are valid, so a problem can come only from the variable.
    const sentence = problemOf({ command: 'node', args: ['a.mjs'], env: { [name]: value } });
    expect(sentence).toBe(problem && `env ${problem}`);
  });
});

it('refuses what would let a connector pass for another kind', () => {
  const remote = { transport: 'http', url: 'https://example.org/mcp' };
  expect(problemOf(remote)).toBeUndefined();
  expect(problemOf({ transport: 'http' })).toBe('url is required for http and sse');
  expect(problemOf({ ...remote, catalog: 'github' })).toBe('catalog is not a field a plugin may set');
});

it('shows names and ids that stay with the plugin', () => {
  // The first name has nothing visible and falls back to the folder. Seventy letters are cut to 63
  // plus the ellipsis, which keeps the limit of 64.
  const names = ['\u0000\u200B', 'a'.repeat(70), ' Notes\u202E '].map((name) => pluginDisplayName(name, 'folder'));
  expect(names).toEqual(['folder', `${'a'.repeat(63)}…`, 'Notes']);
  expect(pluginConnectorKey('my-plugin', 'search')).toBe('plugin:my-plugin/search');
  const id = pluginConnectorId('my-plugin', 'search');
  // Four characters of "cnx_", 16 of the plugin's hash and 32 of the connector's make 52.
  expect(id).toHaveLength(52);
  expect(ConnectorId.parse(id).startsWith(pluginConnectorIdPrefix('my-plugin'))).toBe(true);
});
