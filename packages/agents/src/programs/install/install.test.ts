import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ExternalBinary } from '@corvelane/protocol/model/agents/external-agents';
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { mountSmallDisk } from '../../../../../e2e/endure/small-disk.ts';
import type { ProgramName } from '../../../../../e2e/stand-ins/agent-program/index.ts';
import {
  type ArchiveTrouble,
  type PackageRegistry,
  startPackageRegistry,
} from '../../../../../e2e/stand-ins/package-registry.ts';
import { layoutFor, platformKey } from '../installed/pins.ts';
import { runProcess } from '../process/process.ts';
import { installFromRegistry, pruneOlderVersions } from './install.ts';
import { resolveBinaryFromRegistry, type RegistryOffer } from './offer.ts';
import { isNewerRelease, isSupportedProgramVersion } from './versions.ts';

/**
 * Read once before a test changes TMPDIR, because tmpdir() follows that variable on POSIX systems
 * and would otherwise point into the folder of a test.
 */
const realTemp = tmpdir();
let dir: string;
let root: string;
let registry: PackageRegistry;
beforeEach(async () => {
  dir = mkdtempSync(join(realTemp, 'install-'));
  root = join(dir, 'programs');
  registry = await startPackageRegistry();
  // Where it can be seen whether something was left behind.
  process.env['TMPDIR'] = join(dir, 'temp');
  for (const folder of [root, process.env['TMPDIR']]) mkdirSync(folder);
});
afterEach(async () => {
  process.env['TMPDIR'] = realTemp;
  await registry.close();
  await rm(dir, { recursive: true, force: true });
});

const offered = (agentId: ProgramName, testedRange = '>=1 <2'): Promise<RegistryOffer> => {
  const { origin } = registry;
  return resolveBinaryFromRegistry({
    agentId,
    origin,
    platform: platformKey(),
    testedRange,
    layout: layoutFor(agentId)!,
  });
};
/**
 * The two versions differ so that a test can tell which one was used: claude-agent reports the
 * published 1.7.3, while for the others the program version is taken from the package version,
 * 1.2.0.
 */
async function buildOf(agentId: ProgramName): Promise<ExternalBinary> {
  await registry.publish(agentId, { version: '1.2.0', programVersion: '1.7.3' });
  return (await offered(agentId)).build!;
}
/**
 * A folder that does not exist reads as empty, so an expected [] means that nothing was left, not
 * that the folder is there.
 */
const inFolder = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder).toSorted() : []);

test.each<[ProgramName, string, string]>([
  ['claude-agent', '1.7.3', '1.2.0'],
  ['codex', '1.2.0', `1.2.0-${platformKey()}`],
  ['grok-build', '1.2.0', '1.2.0'],
])('%s is downloaded, unpacked and can be started', async (agentId, programVersion, version) => {
  const build = await buildOf(agentId);
  const progress: number[] = [];
  const installed = await installFromRegistry({
    agentId,
    build,
    root,
    onProgress: ({ receivedBytes, totalBytes }) => progress.push(receivedBytes / totalBytes),
  });
  // A program packed with Brotli loses its .br ending when it is unpacked, so the installed path
  // is expected without it.
  const executable = layoutFor(agentId)!.executable.replace(/\.br$/, '');
  const path = join(root, agentId, version, executable);
  expect(installed).toEqual({ version, programVersion, path, source: 'downloaded' });
  // The program must be executable, alone in its folder (so no compressed copy stayed beside it),
  // and the last progress report must have reached the full size.
  expect([statSync(path).mode & 0o777, inFolder(dirname(path)).length, progress.at(-1)]).toEqual([0o755, 1, 1]);
  const ran = await runProcess({ file: path, args: ['--version'], env: {}, cwd: dir }, { timeoutMs: 20_000 });
  expect(ran.stdout).toMatch(/\d+\.\d+\.\d+/);
  expect(inFolder(join(dir, 'temp'))).toEqual([]);
});

test('of the releases the newest that we are tested with is offered, and the latest is told of', async () => {
  // With the range >=1 <2 the offer must be 1.10.0: it beats 1.9.0 by number though not as text,
  // the beta is passed over as a prerelease, and 2.1.0 lies outside the range but is still told of
  // as the latest.
  for (const version of ['1.0.0', '1.9.0', '1.10.0', '2.0.0-beta.1', '2.1.0']) {
    // oxlint-disable-next-line no-await-in-loop -- the last one is the latest
    await registry.publish('codex', { version });
  }
  const { latest, build } = await offered('codex');
  expect(latest).toEqual({ version: '2.1.0', programVersion: '2.1.0' });
  expect(build).toMatchObject({ package: '@openai/codex', programVersion: '1.10.0' });
  expect(build!.tarballBytes).toBeGreaterThan(0);
  // Its builds are versions of the package itself, which is asked for once.
  expect(registry.log.filter((line) => !line.includes('/-/'))).toHaveLength(1);
  expect((await offered('codex', '>=3')).build).toBeNull();
});

test.each([
  [{ pin: '^1.2.0' }, 'registry_pin_not_exact', /pins @xai-official\/grok-\S+ at "\^1\.2\.0", which is not one exact/],
  [{ tarball: 'https://elsewhere.example/a.tgz' }, 'registry_tarball_origin', /which is not on http:/],
])('a release with %j is refused', async (wrong, code, message) => {
  await registry.publish('grok-build', { version: '1.2.0', ...wrong });
  await expect(offered('grok-build')).rejects.toMatchObject({ code, message: expect.stringMatching(message) });
});

test.each<[ArchiveTrouble, string, string]>([
  ['refused', 'download_failed', 'Could not download @openai/codex@1.2.0-PLATFORM (HTTP 403).'],
  ['wrong digest', 'download_mismatch', 'The download of @openai/codex did not match what Corvelane expected.'],
  ['oversize', 'download_failed', '@openai/codex is larger than its pin allows.'],
  ['stalled', 'download_failed', 'Could not download @openai/codex@1.2.0-PLATFORM.'],
])('a download that is %s leaves everything as it was', async (trouble, code, sentence) => {
  const build = await buildOf('codex');
  const { path } = await installFromRegistry({ agentId: 'codex', build, root });
  // The marker takes the place of the installed program, so a second installation that touched it
  // before failing would be noticed.
  writeFileSync(path, 'what was there');
  registry.trouble = trouble;
  const message = sentence.replace('PLATFORM', platformKey());
  // Half a second instead of the default minute, so that the stalled case ends within the test's
  // time.
  const again = installFromRegistry({ agentId: 'codex', build, root, stalledAfterMs: 500 });
  await expect(again).rejects.toMatchObject({ code, message });
  expect([inFolder(join(root, 'codex')), inFolder(join(dir, 'temp'))]).toEqual([[build.version], []]);
  expect(readFileSync(path, 'utf8')).toBe('what was there');
});

test('a download may come from elsewhere, and can be cancelled', async () => {
  const build = await buildOf('codex');
  registry.trouble = 'redirected';
  await installFromRegistry({ agentId: 'codex', build, root });
  // No folder is called "none", so this removes the version just installed; the empty folder
  // expected below then speaks for the cancelled download alone.
  await pruneOlderVersions(root, 'codex', 'none');

  registry.trouble = 'slow';
  const cancel = new AbortController();
  // The first progress report cancels, which puts the abort in the middle of the download.
  const onProgress = (): void => cancel.abort();
  const { signal } = cancel;
  await expect(installFromRegistry({ agentId: 'codex', build, root, signal, onProgress })).rejects.toThrow(/download/);
  expect([inFolder(join(root, 'codex')), inFolder(join(dir, 'temp'))]).toEqual([[], []]);
});

test('an archive that is none, or lacks the program, is not installed', async () => {
  const build = await buildOf('codex');
  // The archive itself is sound and passes its digest; only the path of the program inside it is
  // wrong, so the failure comes from the placing step and carries its code.
  const wrong = installFromRegistry({ agentId: 'codex', build: { ...build, executable: 'package/other' }, root });
  await expect(wrong).rejects.toMatchObject({ code: 'unpack_failed' });
  expect(inFolder(join(root, 'codex'))).toEqual([]);
});

/**
 * Mounted while the file loads, because skipIf needs to know by then whether there is such a disk.
 */
const disk = mountSmallDisk(1);
afterAll(() => disk?.remove());
test.skipIf(!disk)('a program that the disk has no room for is not installed by half', async () => {
  const build = await buildOf('codex');
  disk!.fill();
  const full = installFromRegistry({ agentId: 'codex', build, root: disk!.folder });
  await expect(full).rejects.toMatchObject({ code: 'ENOSPC', message: 'The disk is full.' });
  expect(inFolder(join(disk!.folder, 'codex'))).toEqual([]);
});

test('older versions go, homes stay', async () => {
  // The .unpacking folder stands for an installation that broke off; it must go although its name
  // begins with the version that is kept.
  for (const name of ['1.0.0', '1.1.0', '1.1.0.unpacking', 'home', 'scratch']) {
    mkdirSync(join(root, 'codex', name), { recursive: true });
  }
  await pruneOlderVersions(root, 'codex', '1.1.0');
  expect(inFolder(join(root, 'codex'))).toEqual(['1.1.0', 'home', 'scratch']);
  // This program has no folder at all, which must not be an error.
  await pruneOlderVersions(root, 'grok-build', '1.1.0');
});

// Only the three numbers count: 1.2.3-beta equals 1.2.3 and so is not newer, and a tag or a range
// has no three numbers, which makes the answer false on either side.
test.each([
  ['0.151.0-linux-x64', '0.150.0', true],
  ['1.2.3-beta', '1.2.3', false],
  ['1.10.0', '1.9.0', true],
  ['latest', '1.0.0', false],
  ['1.0.0', '^1', false],
])('%s is newer than %s: %s', (offer, installed, newer) => expect(isNewerRelease(offer, installed)).toBe(newer));

// The suffix is dropped before the range is applied; semver would read 0.150.0-linux-x64 as a
// prerelease below 0.150.0 and turn it down.
test.each([
  ['0.150.0-linux-x64', true],
  ['0.149.9', false],
  ['^0.150.0', false],
])('we are tested with %s: %s', (version, supported) =>
  expect(isSupportedProgramVersion(version, '>=0.150.0 <1')).toBe(supported),
);

// The final "!" fits no suffix, so the pattern has to fail after a very long run; it must do so
// without trying many ways to divide the hyphens.
test('a version that somebody made up to keep us busy is judged at once', () =>
  expect(isSupportedProgramVersion(`1.2.3${'-'.repeat(50_000)}!`, '>=1')).toBe(false));
