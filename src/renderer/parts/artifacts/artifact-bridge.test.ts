// A frame's own script on one side of a port and a real workspace on the other, without the frame.
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { BRIDGE_LIMITS } from '@corvelane/protocol/model/pages/artifacts';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openWindow } from '../../app/engine/test/window.ts';
import { artifactAccess } from './artifact-access.ts';
import { type BridgeHandle, openArtifactBridge } from './artifact-bridge.ts';
import type { FrameAccess } from './frame-methods.ts';
import { frameScript } from './frame-script.ts';
import { KeptState } from './kept-state.ts';

interface Cvl {
  version: number;
  search(query: string): Promise<{ path: string }[]>;
  readPage(path?: string): Promise<{ path: string; markdown: string; frontmatter: object }>;
  listPages(prefix?: string): Promise<string[]>;
  frontmatter(prefix?: string): Promise<{ path: string; frontmatter: object }[]>;
  write(path: string, markdown: string): Promise<{ checkpointId: string }>;
  watch(prefixes: string | string[], changed: (path: string) => void): () => void;
  state: { get(): Promise<string>; set(value: unknown): Promise<{ bytes: number }> };
  fetch(url: string, init?: unknown): Promise<{ bodyText: string }>;
  plugin?: { invoke(name: string, args?: unknown): Promise<unknown> };
  view?: { file: string | null };
}

let workspace: Awaited<ReturnType<typeof openWindow>>;
let writes: string[];
let isStorageDown: boolean;
let state: KeptState;
let failures: unknown[];
const opened: BridgeHandle[] = [];

beforeAll(async () => {
  workspace = await openWindow();
  write('Reports/Board.md', '---\nstatus: open\n---\nThe board knows lamps.');
  write('Reports/Board notes.md', 'x'.repeat(BRIDGE_LIMITS.pageChars + 1));
  write('Notes/a.md', 'Private lamps');
  write('Notes2/b.md', 'Other lamps');
  await workspace.workspace().rescan();
  await workspace.engine.connect();
  await workspace.engine.refreshTree();
});
afterAll(() => workspace.close());

beforeEach(() => {
  [writes, failures, isStorageDown] = [[], [], false];
  state = new KeptState({
    read: async () => writes.at(-1) ?? '',
    write: async (text) => {
      if (isStorageDown) throw new Error('no disk');
      writes.push(text);
    },
    onFailure: (error) => failures.push(error),
  });
});
afterEach(() => opened.splice(0).forEach((handle) => handle.close()));

function write(path: string, text: string): void {
  const file = workspace.file(path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

function openFrame(access: Partial<FrameAccess> = {}, view: { file: string | null } | null = null): Cvl {
  const { port1, port2 } = new MessageChannel();
  const all: FrameAccess = {
    via: 'Reports/Board.html',
    scopes: () => ['Reports'],
    state,
    domains: () => ['example.com', 'closed.org'],
    localAddresses: () => ['localhost:5000', 'localhost:6000'],
    approvedDomains: () => ['example.com', 'other.net'],
    approvedLocalAddresses: () => ['localhost:5000'],
    ...access,
  };
  opened.push(openArtifactBridge(all, { ...workspace.engine, ...artifactAccess(workspace.engine) }, port1));
  const window = Object.assign(new EventTarget(), { parent: {} }) as EventTarget & { cvl: Cvl; parent: object };
  // oxlint-disable-next-line typescript/no-implied-eval -- running this text is what a frame does with it
  (new Function('window', `return ${String(frameScript)}`)(window) as typeof frameScript)('port', 1000, view);
  const message = { data: 'port', ports: [port2], source: window.parent };
  window.dispatchEvent(Object.assign(new Event('message'), message));
  return window.cvl;
}

test('a frame finds, reads, writes and hears of what its folders hold, and nothing else', async () => {
  const cvl = openFrame();
  expect((await cvl.search('lamps')).map(({ path }) => path)).toEqual(['Reports/Board.md']);
  expect(await cvl.search('  ')).toEqual([]);
  expect(await cvl.listPages()).toEqual(['Reports/Board.md', 'Reports/Board notes.md']);
  expect(await cvl.listPages('Notes')).toEqual([]);
  expect(await cvl.readPage('Reports/Board.md')).toMatchObject({ frontmatter: { status: 'open' } });
  expect((await cvl.frontmatter()).map(({ path }) => path)).toContain('Reports/Board.md');

  const heard: string[] = [];
  const stop = cvl.watch(['Reports/Board.md', 'Notes'], (path) => heard.push(path));
  await cvl.write('Reports/Board.md', 'New lamps');
  await vi.waitFor(() => expect(heard).toContain('Reports/Board.md'), 20_000);
  expect(readFileSync(workspace.file('Reports/Board.md'), 'utf8')).toBe('New lamps');
  expect((await workspace.engine.historyOf('Reports/Board.md'))[0]).toMatchObject({ via: 'Reports/Board.html' });
  stop();
});

test('no link leads a frame out of its folders, and none changes what other programs obey', async () => {
  for (const [name, target] of Object.entries({ out: '../Notes', top: '..', in: '.' })) {
    symlinkSync(target, workspace.file(`Reports/${name}`));
  }
  const cvl = openFrame();
  const outside = /is outside what this artifact may read or change\.$/;
  for (const path of ['Reports/out/a.md', 'Reports/top/Notes/a.md', 'Reports/in/in/out/a.md']) {
    await expect(cvl.readPage(path)).rejects.toThrow(outside);
    await expect(cvl.write(path, 'changed')).rejects.toThrow(outside);
  }
  expect(readFileSync(workspace.file('Notes/a.md'), 'utf8')).toBe('Private lamps');
  await expect(cvl.write('Reports/.rules/do.md', 'x')).rejects.toThrow('A board cannot change hidden files.');
});

test('a view of a plugin reaches the file that it shows, and its plugin', async () => {
  const invokeExport = vi.fn(async (name: string, args: unknown) => ({ name, args }));
  const cvl = openFrame({ scopes: () => [], invokeExport }, { file: '</script>' });
  expect([cvl.version, cvl.view]).toEqual([3, { file: '</script>' }]);
  expect(await cvl.plugin!.invoke('sum', [1, 2])).toEqual({ name: 'sum', args: [1, 2] });
  expect(await cvl.listPages()).toEqual([]);

  write('Money/Costs.csv', 'lamp,7');
  const table = openFrame({ scopes: () => ['Money/Costs.csv'], file: 'Money/Costs.csv' });
  expect(await table.readPage('Money/Costs.csv')).toMatchObject({ markdown: 'lamp,7', frontmatter: {} });
  await table.write('Money/Costs.csv', 'lamp,8');
  expect(readFileSync(workspace.file('Money/Costs.csv'), 'utf8')).toBe('lamp,8');
  await expect(cvl.plugin!.invoke('sum', () => 1)).rejects.toThrow(
    'Plugin arguments must be JSON, with no functions and no cycles.',
  );
});

test.each<[string, (cvl: Cvl) => Promise<unknown>]>([
  ['Notes/a.md is outside what this artifact may read or change.', (cvl) => cvl.readPage('Notes/a.md')],
  ['Notes/a.md is outside what this artifact may read or change.', (cvl) => cvl.write('Notes/a.md', '')],
  [' is outside what this artifact may read or change.', (cvl) => cvl.readPage()],
  ['This page is too large for a board to read.', (cvl) => cvl.readPage('Reports/Board notes.md')],
  ['“None” no longer exists.', (cvl) => cvl.readPage('Reports/None.md')],
  ['State must be text or a JSON value.', (cvl) => cvl.state.set(() => 1)],
  ['State is limited to 262144 bytes.', (cvl) => cvl.state.set('é'.repeat(BRIDGE_LIMITS.stateBytes / 2 + 1))],
  ['Only http and https URLs can be fetched: file:///etc/passwd', (cvl) => cvl.fetch('file:///etc/passwd')],
  [
    'localhost is on this computer or its local network. Name it in <meta name="cvl-local-addresses"> and approve it for this file.',
    (cvl) => cvl.fetch('http://localhost:6000/'),
  ],
  [
    'closed.org is not a host this workspace allows. Approve it in Settings, under AI.',
    (cvl) => cvl.fetch('https://closed.org/'),
  ],
  [
    'other.net is not a host this artifact declares. Name it in <meta name="cvl-domains">.',
    (cvl) => cvl.fetch('https://other.net/'),
  ],
  [
    'fetch options must be a method, string headers and a text body.',
    (cvl) => cvl.fetch('https://example.com/', { signal: () => 1, body: 5 }),
  ],
])('refuses: %s', async (sentence, call) => {
  await expect(call(openFrame())).rejects.toMatchObject({ message: sentence });
});

test('machinery can be read but not written, and a frame holds 16 watchers', async () => {
  const cvl = openFrame({ scopes: () => [''] });
  await expect(cvl.write('team:Agents/x.md', '')).rejects.toThrow(
    'A board can change pages, not agents, skills or connectors.',
  );
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (let count = 0; count < 17; count++) cvl.watch('Notes', () => {});
  await vi.waitFor(
    () => expect(String(warned.mock.calls[0])).toContain('An artifact may hold at most 16 watchers.'),
    20_000,
  );
  warned.mockRestore();
});

test('more than 120 calls in a minute are refused', async () => {
  const cvl = openFrame();
  const answers = await Promise.allSettled(Array.from({ length: 121 }, () => cvl.search('')));
  expect(answers.filter(({ status }) => status === 'rejected')).toMatchObject([
    { reason: { message: 'Too many bridge calls. Slow down.' } },
  ]);
});

test('many changes of the state become one write, which a later frame reads even while the disk fails', async () => {
  const cvl = openFrame();
  const answers = await Promise.all(Array.from({ length: 20 }, (_, count) => cvl.state.set({ count })));
  expect(answers[19]).toEqual({ bytes: 12 });
  await vi.waitFor(() => expect(writes).toEqual(['{"count":19}']), 20_000);

  isStorageDown = true;
  await cvl.state.set('kept');
  opened.splice(0).forEach((handle) => handle.close());
  await vi.waitFor(() => expect(failures).toHaveLength(1), 20_000);
  expect(await openFrame().state.get()).toBe('kept');
  await state.flush();
  isStorageDown = false;
  await state.flush();
  expect([writes.at(-1), failures.length]).toEqual(['kept', 1]);
});
