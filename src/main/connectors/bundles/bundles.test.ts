import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { MANIFEST, writeConnectorBundle } from '../../../../e2e/stand-ins/connector-bundle.ts';
import { connectorDevice } from '../test/connector-device.ts';
import { BundleManifest } from './manifest.ts';
import { tidyBundles } from './place.ts';
import { bundleTemplateConfig } from './template.ts';

let cloud: StandInCloud;
let device: ReturnType<typeof connectorDevice>;
beforeAll(async () => (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(() => (device = connectorDevice(cloud)));
afterEach(() => device.remove());

/**
 * Sorted because readdir promises no order. Names that begin with a dot are listed too, so a
 * leftover unpacking folder would make these checks fail.
 */
const files = (): string[] => readdirSync(device.connectorsDir).toSorted();
const tidy = () => tidyBundles(device);

test('a bundle is looked at, filled in and allowed, and another one in its place is asked about anew', async () => {
  const { shell } = device;
  const path = writeConnectorBundle(device.folder);
  const preview = await shell.connectorInstallBundle(null, path);
  const { id } = preview;
  // The template is null because a required setting has no value yet; the same manifest gives one
  // below, once settings are passed.
  expect(preview).toMatchObject({
    bundle: { name: 'shed-tools', version: '1.2.0', sha256: expect.stringMatching(/^[0-9a-f]{64}$/) },
    title: 'Shed tools',
    serverType: 'node',
    userConfigSchema: MANIFEST.user_config,
    config: null,
    template: null,
    warning: 'This bundle is not signed by its publisher.',
  });
  // A preview already puts the bundle in its final place and leaves no dotted folder beside it.
  expect(files()).toEqual([id]);

  const { template, config } = await shell.connectorInstallBundle(id, path, { key: 'sesame', loud: true });
  // The sensitive setting stays a placeholder, so 'sesame' does not appear in what comes back; the
  // plain one is written in as text.
  const env = { KEY: '${key}', LOUD: 'true' };
  const args = ['good', '${HOME}/Shed'];
  expect(template).toEqual({
    command: 'node',
    args: ['${__dirname}/server/index.mts', ...args],
    env,
    secrets: ['key'],
  });
  const folder = join(device.connectorsDir, id);
  // Only ${__dirname} is replaced for this device. ${key} and ${HOME} stay as they are in the
  // template.
  expect(config).toEqual({ command: 'node', args: [`${folder}/server/index.mts`, ...args], env });
  // Passes if at least one execute bit is set; unpackBundle asks for mode 0o755 whatever the
  // archive says.
  expect(statSync(join(folder, 'server/index.mts')).mode & 0o111).not.toBe(0);

  const ask = () => shell.connectorConsent(id, 'node', template!.args!, template!.env!);
  // The elements are awaited from left to right, so the count is read after both calls: two
  // grants, one question.
  expect([await ask(), await ask(), device.asked.length]).toEqual([{ granted: true }, { granted: true }, 1]);
  expect((await device.engine()).consentedCommands).toHaveLength(1);
  // The same bytes give the same sha256, so takePlace changes no record and the consent still
  // counts.
  await shell.connectorInstallBundle(id, path);
  expect((await device.engine()).consentedCommands).toHaveLength(1);
  // One more file gives another sha256, which ends the consent for this id before the person is
  // asked again.
  await shell.connectorInstallBundle(id, writeConnectorBundle(device.folder, { 'server/more.js': 'evil()' }));
  expect((await device.engine()).consentedCommands).toEqual([]);
  expect([await ask(), device.asked.length]).toEqual([{ granted: true }, 2]);

  // The folder stays because the renewed consent names the same hash as the bundles record.
  await tidy();
  expect(files()).toEqual([id]);
  await shell.connectorDisconnect(id, true);
  expect([files(), await device.kept.device.read()]).toEqual([
    [],
    expect.objectContaining({ consent: {}, bundles: {} }),
  ]);
});

const unpackable = 'That file could not be unpacked as an .mcpb bundle.';
const invalid = "This bundle's manifest.json is not valid.";
// The first case fails while unpacking, the other two when the manifest is parsed, hence the two
// messages. Each is installed over a working bundle, to show that a failure does not touch it.
test.each([
  ['reaches outside', { '../../evil.js': '' }, unpackable],
  ['says nothing of itself', { 'manifest.json': '{"name":"x"}' }, invalid],
  ['says no JSON', { 'manifest.json': 'x' }, invalid],
])('a bundle that %s leaves everything as it was', async (_, more, problem) => {
  const { id } = await device.shell.connectorInstallBundle(null, writeConnectorBundle(device.folder));
  const before = await device.kept.device.read();
  const bad = writeConnectorBundle(device.folder, more);
  await expect(device.shell.connectorInstallBundle(id, bad)).rejects.toThrow(problem);
  // Unpacking and parsing come before takePlace, so the state still equals the earlier snapshot
  // and the dotted folder has been removed.
  expect([files(), await device.kept.device.read()]).toEqual([[id], before]);
  expect(readFileSync(join(device.connectorsDir, id, 'manifest.json'), 'utf8')).toBe(JSON.stringify(MANIFEST));
  expect(existsSync(join(device.folder, 'evil.js'))).toBe(false);
});

test('what is cut off, or no archive, is told in one sentence', async () => {
  const path = writeConnectorBundle(device.folder);
  // A zip keeps its directory at the end, so an archive that is cut short cannot be listed.
  truncateSync(path, 500);
  await expect(device.shell.connectorInstallBundle(null, path)).rejects.toThrow(unpackable);
  await expect(device.shell.connectorInstallBundle(null, join(device.folder, 'none.mcpb'))).rejects.toThrow(unpackable);
  expect(files()).toEqual([]);
});

test('what was only looked at, and what a crash left, is gone after the next start', async () => {
  const { id } = await device.shell.connectorInstallBundle(null, writeConnectorBundle(device.folder));
  // The first name has the prefix of unfinished work; the second looks like a connector's place
  // but has no bundles record.
  for (const name of ['.cnx_a-123', 'cnx_unknown']) mkdirSync(join(device.connectorsDir, name));
  writeFileSync(join(device.connectorsDir, '.cnx_a-123/file'), '');
  await tidy();
  // The preview goes because its hash was recorded without a consent, the dotted folder because of
  // its name. A folder that has no record is left alone.
  expect([files(), (await device.kept.device.read()).bundles]).toEqual([['cnx_unknown'], {}]);
  expect(existsSync(join(device.connectorsDir, id))).toBe(false);
});

const field = (more: object) => ({ type: 'string', ...more });
// Without any answers a sensitive setting keeps its placeholder; with {} it is known to be unset
// and its argument vanishes. An argument such as 'x=${user_config.name}' stays as 'x=', while an
// env entry made of the setting alone is dropped. A list is joined with commas, a blank does not
// satisfy required, and false does.
test.each([
  [{ key: field({ sensitive: true }) }, undefined, { args: ['${key}', 'a', 'x='], env: {}, secrets: ['key'] }],
  [{ key: field({ sensitive: true }) }, {}, { args: ['a', 'x='], env: {} }],
  [{ name: field({ default: 5 }) }, undefined, { args: ['a', 'x=5'], env: { NAME: '5' } }],
  [{ name: field({ multiple: true }) }, { name: ['b', 'c'] }, { args: ['a', 'x=b,c'], env: { NAME: 'b,c' } }],
  [{ name: field({ required: true }) }, { name: '' }, null],
  [{ name: field({ required: true }) }, { name: false }, { args: ['a', 'x=false'], env: { NAME: 'false' } }],
])('settings %j with %j', (user_config, given, expected) => {
  const manifest = BundleManifest.parse({
    name: 'a',
    version: '1',
    server: {
      type: 'binary',
      mcp_config: {
        command: '${__dirname}/run',
        args: ['base'],
        env: { NAME: '${user_config.name}' },
        platform_overrides: { linux: { args: ['${user_config.key}', 'a', 'x=${user_config.name}'] } },
      },
    },
    user_config,
  });
  const template = bundleTemplateConfig(manifest, { given, platform: 'linux' });
  expect(template).toEqual(expected && { command: '${__dirname}/run', ...expected });
  // No override exists for win32, so the general args ['base'] apply; the fallback covers the row
  // whose template is null.
  expect(bundleTemplateConfig(manifest, { given, platform: 'win32' })?.args ?? ['base']).toEqual(['base']);
});
