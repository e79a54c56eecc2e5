import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { emptyExternalAgentsState, ExternalAgentEntry } from '@corvelane/protocol/model/agents/external-agents';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { placeProgram, type ProgramName, type Scenario } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { adapterBinPath, installedAdapter } from './adapter-entry.ts';
import { externalCatalogsFrom } from './catalogs.ts';
import { detectInstalledCopy } from './detect.ts';
import { createExternalAgentsHost, type ExternalAgentsHost } from './host.ts';
import { layoutFor } from './pins.ts';

let dir: string;
let host: ExternalAgentsHost;
let stateFile: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'host-'));
  const externalAgentsDir = join(dir, 'external-agents');
  // Must equal the path that the host derives from the same folder, or the tests would look at a
  // file that the store never writes.
  stateFile = `${externalAgentsDir}.json`;
  host = createExternalAgentsHost({
    externalAgentsDir,
    workspaceRoot: dir,
    nodeExecPath: process.execPath,
    appVersion: '1.0.0',
  });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(dir, { recursive: true, force: true });
});

const installed = { version: '2.1.3', path: '/bin/claude', source: 'installed' } as const;
/**
 * A function, so that each call reads the file anew. It throws while there is no file.
 */
const stored = () => JSON.parse(readFileSync(stateFile, 'utf8')).agents;

test('what is known of a program outlives a restart, and changes at once do not undo each other', async () => {
  const { state } = host;
  expect(await state.entry('codex')).toEqual({ signedIn: false, models: [] });
  // The entry above was made from the defaults of the schema: reading a missing file does not
  // create it.
  expect(existsSync(stateFile)).toBe(false);
  // The three changes start without waiting for each other. Each one reads, alters and rewrites
  // the whole file, so without the store's mutex a later write could drop an earlier one.
  await Promise.all([
    state.patch('claude-agent', { installed }),
    state.patch('claude-agent', { signedIn: true, account: 'ada' }),
    state.patch('codex', { signedIn: true }),
  ]);
  // JSON leaves out a key whose value is undefined, so the account disappears from the file.
  await state.patch('claude-agent', { account: undefined });
  await state.remove('codex');
  expect(stored()).toEqual({ 'claude-agent': { installed, signedIn: true, models: [] } });
  expect(await host.executableFor('claude-agent')).toBe(installed.path);
  // The merged entry is parsed before anything is written, so a bad patch rejects and the earlier
  // copy stays.
  await expect(state.patch('claude-agent', { installed: { version: '3' } as never })).rejects.toThrow();
  expect(stored()['claude-agent'].installed).toEqual(installed);
});

test.each(['{"version":2,"agents":{}}', 'no JSON', '{"version":1,"agents":{"cursor":{}}}'])(
  'a state file that says %s is set aside and kept',
  async (text) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    writeFileSync(stateFile, text);
    expect(await host.state.read()).toEqual(emptyExternalAgentsState());
    // The kept file's name ends in Date.now(), which has 13 digits.
    const [kept = ''] = readdirSync(dir).filter((name) => /\.unreadable-\d{13}$/.test(name));
    expect(readFileSync(join(dir, kept), 'utf8')).toBe(text);
    // The rename has freed the path, so this change starts from an empty state and writes a new
    // file.
    await host.state.patch('codex', { signedIn: true });
    expect(Object.keys(stored())).toEqual(['codex']);
  },
);

test('a state file that cannot be read now is never written over', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  await rm(stateFile, { force: true });
  // A folder in its place fails to be read, for anybody.
  const { mkdir } = await import('node:fs/promises');
  await mkdir(stateFile);
  // A read turns the error into a warning and an empty state, but the changes below pass it on and
  // so never reach the write.
  expect(await host.state.read()).toEqual(emptyExternalAgentsState());
  await expect(host.state.patch('codex', { signedIn: true })).rejects.toThrow(/could not read/);
  await expect(host.state.remove('codex')).rejects.toThrow(/could not read/);
});

test('the models of installed, signed-in programs are offered, the default first', () => {
  const ready = ExternalAgentEntry.parse({ installed, signedIn: true });
  const models = [
    { id: 'a', label: 'A' },
    { id: 'default', label: 'Theirs' },
  ];
  const state = emptyExternalAgentsState();
  // The keys stand in another order than the expected catalogs, since the state does not decide
  // the order. The program that is not signed in drops out.
  state.agents = { 'grok-build': ready, codex: { ...ready, models }, 'claude-agent': { ...ready, signedIn: false } };
  const byDefault = { id: 'default', label: 'Default' };
  expect(externalCatalogsFrom(state, [])).toEqual([
    { id: 'codex', label: 'Codex', models: [byDefault, { id: 'a', label: 'A' }] },
    { id: 'grok-build', label: 'Grok Build', models: [byDefault] },
  ]);
  expect(externalCatalogsFrom(state, ['codex', 'grok-build'])).toEqual([]);
});

// A null expects no copy to be found: 2.0.9 lies below the tested range, and 0.150.0-alpha.1 comes
// before 0.150.0. Parsing drops what follows a plus sign, so 2.4.0+build.7 is reported as 2.4.0.
test.each<[ProgramName, string, Scenario['version'], string | null]>([
  ['claude-agent', 'a tested version', undefined, '2.1.3'],
  ['claude-agent', 'an old version', '2.0.9 (Claude Code)', null],
  ['claude-agent', 'a version below other words', 'Welcome!\n2.4.0+build.7 (Claude Code)', '2.4.0'],
  ['codex', 'a tested version', undefined, '0.150.0'],
  ['codex', 'a version before its release', 'codex-cli 0.150.0-alpha.1', null],
  ['grok-build', 'a version with more words', 'grok 1.0.13 (abc)', '1.0.13'],
  ['grok-build', 'no version', 'grok', null],
])('a copy of %s on the search path with %s', async (agentId, _, version, expected) => {
  const { folder, executable } = await placeProgram(agentId, join(dir, 'bin'), { version });
  vi.stubEnv('PATH', `/nowhere${delimiter}${folder}${delimiter}${process.env['PATH']}`);
  const found = await detectInstalledCopy(agentId, host.paths);
  expect(found).toEqual(expected && { version: expected, path: executable });
  vi.unstubAllEnvs();
});

test('the adapters that come with the application are found by their packages', () => {
  expect(host.adapterEntry('claude-agent')).toMatch(/claude-agent-acp\/dist\/index\.js$/);
  expect(host.adapterEntry('codex')).toMatch(/codex-acp\/dist\/index\.js$/);
  expect(host.adapterEntry('grok-build')).toBeNull();
  const facts = { externalAgentsDir: dir, workspaceRoot: dir, nodeExecPath: '', appVersion: '' };
  // The replaced lookup finds no package, which must fail for an agent that needs an adapter
  // instead of giving null.
  const broken = createExternalAgentsHost({ ...facts, resolveAdapter: () => null });
  expect(() => broken.adapterEntry('codex')).toThrow('codex-acp is missing');
  expect(installedAdapter('@agentclientprotocol/nothing')).toBeNull();
  const named = '@agentclientprotocol/claude-agent-acp';
  // Among several entries, the one named after the package without its scope is taken. A single
  // entry is taken under whatever name, and two without a match fail.
  expect(adapterBinPath(named, { other: 'b.js', 'claude-agent-acp': 'a.js' })).toBe('a.js');
  expect(adapterBinPath(named, { other: 'b.js' })).toBe('b.js');
  expect(() => adapterBinPath(named, { a: 'a.js', b: 'b.js' })).toThrow(
    `${named} publishes 2 bin entries (a, b) and none is named after the package`,
  );
});

test('a program is where its vendor packs it, on the systems that it is made for', () => {
  expect(layoutFor('codex', 'linux-arm64')).toEqual({
    executable: 'package/vendor/aarch64-unknown-linux-musl/bin/codex',
    brotli: false,
  });
  // The ending ".br" of the path sets the brotli flag. A platform that the table lacks gives null.
  expect(layoutFor('grok-build', 'win32-x64')).toEqual({ executable: 'package/bin/grok.exe.br', brotli: true });
  expect(layoutFor('claude-agent', 'freebsd-x64')).toBeNull();
});
