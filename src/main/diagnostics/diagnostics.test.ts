/*
 * Checks what diagnostics give away and what they measure. Most cases write small files into a
 * temporary folder that is new for each test, then compare exact counts, redacted settings or
 * cleaned log lines. The report tests read the finished mail address back by decoding it. The
 * resource tests use the live process on Linux and fixed command lines or fixed output elsewhere.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Trash } from '@corvelane/core/trash/trash';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { NO_ENCRYPTION } from '../secrets/codec.ts';
import { secretsVault } from '../secrets/vault.ts';
import { diagnostics, installation } from './diagnostics.ts';
import { machineResources, roleOf, usedBytesFromVmStat } from './machine-resources.ts';
import { problemReportUrl } from './problem-report.ts';
import { ProcessList } from './process-list.ts';
import { withoutFileNames } from './without-file-names.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'diagnostics-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * The vault's file does not exist and there is no main window, so a description has to work
 * without either.
 */
const describe = (path: string | null) =>
  diagnostics({
    workspace: { path, pinned: false },
    vault: secretsVault(join(root, 'none'), NO_ENCRYPTION),
    main: null,
  });
const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), text);
};

test('a workspace is described by its size, and the person by nothing', async () => {
  // Each file holds the 4 bytes of 'four'. Content counts four of them, 16 bytes, because only the
  // app folder directly under the root is left out: the one inside Data counts, and so does
  // .drafts. Only Data/notes/a.md is a page. The shadow copy shows up under `appData` instead.
  for (const path of [
    'Data/notes/a.md',
    'Data/b.png',
    '.corvelane/shadow/a.md',
    'Data/.corvelane/c.md',
    '.drafts/d.md',
  ]) {
    write(path, 'four');
  }
  // Five characters give the 5 bytes expected for the index, while the history database is never
  // written and has to come out as 0.
  write('.corvelane/index.db', '12345');
  const named = { favorites: ['Divorce.md'], lastOpenPage: 'Divorce.md' };
  const settings = {
    profile: { name: 'Ada' },
    artifacts: { grants: { 'a.html': [] } },
    ui: { theme: 'dark', ...named },
  };
  write('.corvelane/settings.json', JSON.stringify(settings));
  const described = await describe(root);
  expect(described).toMatchObject({
    runtime: { nodeRuntime: process.version, platform: process.platform },
    workspace: {
      path: root,
      pages: 1,
      content: { files: 4, bytes: 16 },
      appData: { indexDbBytes: 5, historyDbBytes: 0, shadow: { files: 1, bytes: 4 }, trash: { files: 0, bytes: 0 } },
    },
    settings: {
      profile: '[redacted]',
      artifacts: '[redacted]',
      ui: { theme: 'dark', favorites: '[redacted]', lastOpenPage: '[redacted]' },
    },
  });
  // A section is redacted only when it is an object. A text in its place is a malformed setting
  // and stays readable.
  write('.corvelane/settings.json', '{"profile": "short"}');
  expect((await describe(root)).settings).toEqual({ profile: 'short' });
  // Broken JSON gives null for the settings and leaves the rest of the description intact.
  write('.corvelane/settings.json', '{');
  expect((await describe(root)).settings).toBeNull();
  expect(await describe(null)).toMatchObject({ workspace: null, settings: null });
});

test('a report is a mail with the end of the log', async () => {
  // Three things that could break the address: an ampersand that would end the body, a line break
  // that mail wants as CR LF, and half of a surrogate pair, on which `encodeURIComponent` throws.
  // The half has to arrive as the replacement character.
  const url = problemReportUrl(await installation(null), 'a & b\nhalf \ud83d');
  expect(url).toMatch(
    /^mailto:\S+@\S+\?subject=Corvelane%20\S+%3A%20problem%20report&body=What%20happened%3A%0D%0A\S+$/,
  );
  expect(decodeURIComponent(url)).toMatch(/\r\nRecent log:\r\na & b\r\nhalf \ufffd$/);
});

test('the log leaves without the names of files', async () => {
  for (const path of ['Data/Divorce/My plan.md', 'Data/Divorce/Costs (a+b).png', 'Team/Tasks/Call the lawyer.md'])
    write(path, '');
  // This page exists only in the trash, and its name and its folder's name must still be hidden.
  await new Trash(root).put('Custody/Old flat.md', '', 'Ada');
  // Pairs of a logged line and what may leave of it, with # for the placeholder. They cover names
  // that are percent-encoded, part of a full path, without their extension, or only a folder. The
  // last pair must stay as it is: costs.ts is no workspace file, though one here is called Costs
  // (a+b).png.
  const said: readonly (readonly [string, string])[] = [
    [
      '404 (http://workspace.cvl-asset.localhost:4000/My%20plan.png)',
      '404 (http://workspace.cvl-asset.localhost:4000/#)',
    ],
    [`ENOENT '${root}/Data/Divorce/My plan.md'`, `ENOENT '#'`],
    ['[error] the history of Divorce/My plan.md could not be written', '[error] the history of # could not be written'],
    ['Error: folder not found: Divorce', 'Error: folder not found: #'],
    ['[error] whether "Call the lawyer" is due could not be told', '[error] whether "#" is due could not be told'],
    ['[warn] team:Tasks/Call the lawyer.md: Tasks rest', '[warn] team:#: Tasks rest'],
    ['Error: file not found: Custody/Old flat.md', 'Error: file not found: #'],
    ['Error: folder not found: Custody', 'Error: folder not found: #'],
    // Nobody has kept that name.
    ['[error] the new name of My first plan.md could not be written', '[error] # could not be written'],
    ['at read (file:///app/costs.ts:1:2)', 'at read (file:///app/costs.ts:1:2)'],
  ];
  const places = { workspace: { path: root, pinned: false }, personalRoot: join(root, 'own') };
  // The lines go in as one text and are split again below, so the cleaning must also keep their
  // number and order.
  const sent = await withoutFileNames(said.map(([line]) => line).join('\n'), places);
  expect(sent.replaceAll('<workspace file>', '#').split('\n')).toEqual(said.map(([, line]) => line));
});

test('a log with long lines still fits in a mail', async () => {
  // One ü becomes six characters once encoded, so the long line alone would take 1.8 million. Cut
  // to 500 it takes about 3,000, which leaves room for the last line and for some of the older
  // ones before it.
  const log = `${'old\n'.repeat(5000)}${'ü'.repeat(300_000)}\nthe last line`;
  const url = problemReportUrl(await installation(null), log);
  expect(url.length).toBeLessThan(16_001);
  expect(decodeURIComponent(url)).toMatch(/\r\nRecent log:\r\nold\r\n(old\r\n)+ü{500}…\r\nthe last line$/);
});

test.runIf(process.platform === 'linux')('the application sees what it uses itself', async () => {
  const processes = new ProcessList();
  const start = performance.now();
  // A first reading before the work, so that the second one has something to be compared with.
  await machineResources(processes, root);
  const busyMs = 100;
  const { user } = process.cpuUsage();
  // Spins until the process has used 100 ms of user time, which `cpuUsage` counts in microseconds.
  // Waiting by the clock would prove less on a busy machine, where the process might hardly run.
  while (process.cpuUsage().user - user < busyMs * 1000) Math.sqrt(start);
  const { host, processes: own } = await machineResources(processes, root);
  const elapsedMs = performance.now() - start;
  expect(host.usedBytes).toBeLessThan(host.totalBytes);
  expect(own).toEqual([
    { pid: process.pid, name: 'Main', kind: 'app', cpu: expect.any(Number), memoryBytes: expect.any(Number) },
  ]);
  // The system counts in steps, and others may have had the processor most of the time.
  expect(own[0]?.cpu).toBeGreaterThan((busyMs / 2 / elapsedMs) * 100);
  expect(own[0]?.memoryBytes).toBeGreaterThan(10_000_000);
});

// The role comes from the command line alone. A utility process takes the last part of its
// sub-type as its name, and a browser command without a type is the browser itself.
test.each([
  ['corvelane-engine', 'Engine', 'engine'],
  ['/bin/chromium --type=renderer --x', 'Window', 'app'],
  ['/bin/chromium --type=gpu-process --x', 'GPU', 'app'],
  ['/bin/chromium --type=utility --utility-sub-type=network.mojom.NetworkService', 'NetworkService', 'helper'],
  ['/bin/chromium --no-first-run', 'Browser', 'helper'],
])('%s is the %s', (command, name, kind) => {
  expect(roleOf({ pid: 0, command })).toEqual({ name, kind });
});

test('memory in use on macOS leaves out what the system would give back', () => {
  const output = (purgeable: number, last = 'Pages occupied by compressor:     5.') =>
    `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Anonymous pages:     100.
Pages purgeable:     ${purgeable}.
Pages wired down:     20.
${last}`;
  // Anonymous less purgeable, plus wired and compressed: 100 - 10 + 20 + 5 = 115 pages of 16384
  // bytes, or 1,884,160 bytes.
  expect(usedBytesFromVmStat(output(10))).toBe(115 * 16384);
  // The same sum gives -875 pages here, and the result stops at 0 instead of going negative.
  expect(usedBytesFromVmStat(output(1000))).toBe(0);
  // With one figure missing the answer is null, not a sum that is too small.
  expect(usedBytesFromVmStat(output(10, ''))).toBeNull();
});
