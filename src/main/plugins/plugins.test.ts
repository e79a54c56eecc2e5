import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { testManifest } from '@corvelane/core/plugins/test/manifest';
import { pluginConnectorIdPrefix } from '@corvelane/protocol/model/plugins/plugin-connector-ids';
import type { MainToWorkerMessage, PluginMainToWorkerMessage } from '@corvelane/shared/engine-messages';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { codecWith } from '../secrets/codec.ts';
import { openKeptConnectors } from '../connectors/kept-connectors.ts';
import { secretsVault } from '../secrets/vault.ts';
import type { Shell, ShellPart } from '../shell.ts';
import { pluginPart } from './plugin-part.ts';

let userData: string;
let workspace: string;
let part: ShellPart;
let shell: Shell;
let ask: (channel: string, args?: object) => Promise<unknown>;
/** What the engine was told. */
let told: MainToWorkerMessage[];
let pushes: number;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'plugin-grants-'));
  workspace = join(userData, 'workspace');
  told = [];
  pushes = 0;
  put('a.js', 'one');
  const vault = secretsVault(join(userData, 'secrets.json'), codecWith(randomBytes(32)));
  shell = {
    userData,
    workspace: { path: workspace, pinned: false },
    vault,
    connectors: openKeptConnectors(vault, join(userData, 'connectors.json')),
    engine: { post: (message: MainToWorkerMessage) => void told.push(message) },
    pushSecrets: async () => void (pushes += 1),
  } as Partial<Shell> as Shell;
  open();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(userData, { recursive: true });
});

function open(): void {
  const answers = new Map<string, (caller: never, args: unknown[]) => Promise<unknown>>();
  part = pluginPart(shell);
  part.channels!({ answer: (channel: string, answer: never) => answers.set(channel, answer) } as never);
  ask = async (channel, args) => answers.get(channel)!(undefined as never, args ? [args] : []);
}

function put(name: string, text: string): void {
  const manifest = testManifest('p', { extension: { editor: 'a.js' } });
  const place = (file: string) => join(workspace, '.corvelane/plugins/p', file);
  mkdirSync(dirname(place(name)), { recursive: true });
  writeFileSync(place('manifest.json'), JSON.stringify(manifest));
  writeFileSync(place(name), text);
}

const [ZEROS, ONES] = ['0'.repeat(64), '1'.repeat(64)];
const grant = (more: object = {}) => ({
  pluginId: 'p',
  fingerprint: ZEROS,
  userId: 'ada',
  workspaceId: 'w',
  capabilities: { read: { kind: 'workspace' } },
  ...more,
});
const allow = (more?: object) =>
  ask('plugin.grant', { grant: grant(more), approvedPermissions: { read: 'workspace' } });

type Grants = Extract<PluginMainToWorkerMessage, { type: 'pluginGrants' }>;
const grantsTold = (): Grants[] => told.filter((message) => message.type === 'pluginGrants');
const heard = async (count: number): Promise<Grants> => {
  await expect.poll(() => grantsTold().length).toBe(count);
  return grantsTold().at(-1)!;
};

test('an approval is for the files that are installed, and follows them when the engine says so', async () => {
  await allow();
  const { grants, seq } = await heard(1);
  const [{ grant: given, ...facts }] = grants as [Grants['grants'][0]];
  expect(given).toMatchObject({ environment: expect.stringMatching(/^device:./), formatVersion: 1 });
  expect(given.fingerprint).not.toBe(ZEROS);
  expect([facts, seq]).toEqual([{ approvedPermissions: { read: 'workspace' }, editsWhileTyping: true }, 1]);

  const rebind = { type: 'plugin.rebind', pluginId: 'p', fingerprint: ONES };
  expect(part.engineMessage!({ ...rebind, expectedPriorFingerprint: ZEROS })).toBe(true);
  expect(part.engineMessage!({ ...rebind, expectedPriorFingerprint: given.fingerprint })).toBe(true);
  const next = await heard(2);
  expect(next).toMatchObject({ seq: 2, grants: [{ grant: { ...given, fingerprint: ONES } }] });
  expect(next.grants[0]).not.toHaveProperty('approvedPermissions');
  expect(part.engineMessage!({ type: 'connector.expired', id: 'x' })).toBe(false);

  await expect(allow({ pluginId: '../p' })).rejects.toThrow('cannot grant plugin "../p"');
  shell.workspace.path = null;
  await expect(allow()).rejects.toThrow('cannot grant plugin "p": no workspace is open');
  expect(grantsTold()).toHaveLength(2);
});

test('what is revoked leaves nothing behind but the settings, and another plugin of that name starts switched on', async () => {
  const watch = { pluginId: 'p', watchId: 'w', spec: { pattern: '**', events: ['change'] } };
  const prefix = pluginConnectorIdPrefix('p');
  shell.vault.save(`${prefix}abc:token`, 'secret');
  shell.vault.save('cnx_other:token', 'kept');
  await ask('plugin.setSetting', { pluginId: 'p', name: 'key', value: 'mine' });
  expect(await ask('plugin.settingsState', { pluginId: 'p', names: ['key', 'other'] })).toEqual({
    set: { key: true, other: false },
  });
  await allow();
  part.engineMessage!({ type: 'plugin.watch.sync', pluginId: 'p', records: [watch] });
  await ask('plugin.setDisabled', { pluginId: 'p', disabled: true });
  expect((await heard(2)).disabled).toEqual(['p']);
  await allow();
  expect((await heard(3)).disabled).toEqual(['p']);
  await allow({ workspaceId: 'elsewhere' });
  expect((await heard(4)).disabled).toEqual([]);

  // The next start finds it all again.
  open();
  told = [];
  await part.engineStarted!();
  expect(told).toMatchObject([
    { type: 'pluginGrants', grants: [{ grant: { pluginId: 'p' } }] },
    { type: 'pluginWatches', watches: [watch] },
  ]);
  expect(await ask('plugin.revoke', { pluginId: 'p' })).toBeUndefined();
  told = [];
  await part.engineStarted!();
  expect(told).toMatchObject([{ grants: [], disabled: [] }, { watches: [] }]);
  expect(shell.vault.stored()).toEqual({ 'cnx_other:token': 'kept', 'plugin:p:key': 'mine' });
  expect(await part.secrets!()).toEqual({ pluginSettings: { 'p:key': 'mine' } });
  expect(pushes).toBe(2);
});

test('icons are hidden for one workspace, once each', async () => {
  const icon = { pluginId: 'p', kind: 'command', id: 'go' };
  const hide = (hidden: boolean) => ask('plugin.setHeaderIconHidden', { ref: icon, hidden });
  await Promise.all([hide(true), hide(true)]);
  expect(await ask('plugin.hiddenHeaderIcons')).toEqual({ refs: [icon] });
  const file = (): unknown => JSON.parse(readFileSync(join(workspace, '.corvelane/plugin-ui.json'), 'utf8'));
  expect(file()).toEqual({ formatVersion: 1, hiddenHeaderIcons: [icon] });
  await hide(false);
  expect(file()).toEqual({ formatVersion: 1, hiddenHeaderIcons: [] });
});

test('approvals of the first version have addresses of the own network apart', async () => {
  const withNetwork = (...domains: string[]) => ({ network: { domains } });
  const entry = {
    grant: {
      ...grant({ capabilities: withNetwork('a.org', 'LOCALHOST:3000') }),
      environment: 'device:d',
      formatVersion: 1,
    },
    approvedPermissions: { ...withNetwork('192.168.0.9'), optional: { ai: true } },
  };
  writeFileSync(join(userData, 'plugins.json'), JSON.stringify({ formatVersion: 1, grants: [entry], disabled: ['q'] }));
  await part.engineStarted!();
  expect(grantsTold()[0]).toMatchObject({
    grants: [
      {
        grant: { capabilities: { network: { domains: ['a.org'], localAddresses: ['localhost:3000'] } } },
        approvedPermissions: { network: { localAddresses: ['192.168.0.9'] }, optional: { ai: true } },
      },
    ],
    disabled: ['q'],
  });

  const said = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  writeFileSync(join(userData, 'plugins.json'), '{"formatVersion":9}');
  told = [];
  await part.engineStarted!();
  expect([told, said.mock.calls.length]).toEqual([[], 1]);
});
