/*
 * Tests how a plugin's definition becomes a connector and whether that connector may still start
 * later, using real files and links in a temporary folder. `beforeEach` builds a fresh package,
 * and `shipped` writes a definition into it and reads it back through `shippedConnector`. Some
 * tests then pass the connector to `staysInside`, which looks at the disk again.
 */
import { mkdirSync, mkdtempSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Connector } from '@corvelane/protocol';
import { FolderStore } from '@corvelane/storage';
import { beforeEach, expect, test } from 'vitest';
import { shippedConnector } from './definitions.ts';
import { staysInside } from './plugin-connectors.ts';

let root: string;
let folder: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'shipped-'));
  folder = join(root, 'p');
  mkdirSync(join(folder, 'bin'), { recursive: true });
  // Empty files are enough, since nothing here is run.
  for (const name of ['server.py', 'bin/server', 'data.json']) writeFileSync(join(folder, name), '');
  // Its name lies in the package but its target does not, so a check of the name alone would
  // accept it.
  symlinkSync('/bin/sh', join(folder, 'out.sh'));
});

/**
 * An object gets the id `c` and the name `C` unless it brings its own; a string is written as it
 * is, which allows broken JSON. The definition always lands in `connectors/c.json`, so another
 * `file` asks for one that was not written.
 */
async function shipped(definition: object | string, file = 'connectors/c.json') {
  mkdirSync(join(folder, 'connectors'), { recursive: true });
  const text = typeof definition === 'string' ? definition : JSON.stringify({ id: 'c', name: 'C', ...definition });
  writeFileSync(join(folder, 'connectors/c.json'), text);
  return shippedConnector(new FolderStore(root), { pluginId: 'p', pluginName: '\u200B', file });
}

test('a program, its script and its files are found in the package', async () => {
  // The script of `deno` comes after `run`, so it is the second argument that must be found as the
  // script.
  const { connector, ...row } = await shipped({
    transport: 'stdio',
    command: 'deno',
    args: ['run', '${__dirname}/bin/server', '--port=8080', '${__dirname}/data.json'],
    env: { HOME_PAGE: 'https://a.org/x' },
  });
  expect(row).toEqual({ path: 'plugin:p/c', name: 'C', problem: null });
  expect(connector).toMatchObject({
    id: expect.stringMatching(/^cnx_[0-9a-f]{48}$/),
    notes: '',
    command: 'deno',
    args: ['run', join(folder, 'bin/server'), '--port=8080', join(folder, 'data.json')],
    // A name that nobody can see is none.
    source: { kind: 'plugin', pluginId: 'p', pluginName: 'p', connectorId: 'c' },
  });
  expect(await staysInside(folder, connector!)).toBe(true);
  // Without an interpreter the command itself must be a file of the package.
  const own = await shipped({ transport: 'stdio', command: '${__dirname}/bin/server' });
  expect(own.connector).toMatchObject({ command: join(folder, 'bin/server') });
});

const program = (args: string[], env = {}) => ({ transport: 'stdio', command: 'python3', args, env });

// The cases follow the order of the checks: JSON, then the definition's rules, then the files on
// disk. `none.py` and `x` do not exist, while `out.sh` exists but leads out.
test.each<[definition: object | string, problem: string]>([
  ['{', 'is not valid JSON'],
  [{ transport: 'http' }, 'is not valid: url is required for http and sse'],
  [{ transport: 'http', url: 'https://a.org', catalog: 'x' }, 'is not valid: catalog is not a field a plugin may set'],
  [
    program(['--flag', 'server.py']),
    'is not valid: args must start with a script the plugin ships, with no flag before it',
  ],
  [program(['server.py', '../data']), 'is not valid: args must not name a path outside the plugin folder'],
  [
    program(['server.py'], { LD_PRELOAD: 'x' }),
    'is not valid: env must not set a variable that changes what the program loads',
  ],
  [program(['none.py']), 'names “none.py”, which is not a file inside the plugin folder'],
  [program(['out.sh']), 'names “out.sh”, which is not a file inside the plugin folder'],
  [
    program(['server.py', '--in=${__dirname}/x']),
    'names “--in=${__dirname}/x”, which is not a file inside the plugin folder',
  ],
])('of %j the person learns what is wrong', async (definition, problem) => {
  // A refused definition still resolves to a row; it does not reject.
  expect(await shipped(definition)).toMatchObject({ connector: null, problem: `“connectors/c.json” ${problem}` });
});

test('a missing definition is told by its file', async () => {
  // With no definition to read, the name and the key come from the file name.
  expect(await shipped({}, 'none.json')).toEqual({
    connector: null,
    path: 'plugin:p/none',
    name: 'none',
    problem: '“none.json” is not a file in this plugin',
  });
});

test('what left the package since it was read does not start', async () => {
  const { connector } = await shipped(program(['server.py']));
  // A field in `more` replaces the whole field, so `args` must again begin with the script.
  const starts = (more: Partial<Connector> = {}) => staysInside(folder, { ...connector!, ...more });
  // The script is still good here; the second argument alone is the reason for the refusal.
  expect(await starts({ args: [join(folder, 'server.py'), '/etc/passwd'] })).toBe(false);
  expect(await starts({ env: { NODE_OPTIONS: '--require=x' } })).toBe(false);
  expect(await starts({ env: { FILE: join(folder, 'data.json') } })).toBe(true);
  expect(await starts({ command: '/bin/sh' })).toBe(false);
  // The connector stays the same and only the disk changes. The file must go first, because a link
  // cannot be created over an existing path.
  unlinkSync(join(folder, 'server.py'));
  symlinkSync('/bin/sh', join(folder, 'server.py'));
  expect(await starts()).toBe(false);
});
