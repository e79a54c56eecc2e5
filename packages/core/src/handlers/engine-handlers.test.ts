/*
 * Drives the engine's request handlers and the port of a window against a real engine, which is
 * opened on a fresh temporary folder before each test and shut down after it. Requests go through
 * `ask` as plain calls, with no port between. The tests about events attach a fake port that
 * collects what it is sent. Imports read from temporary folders of their own, and one test opens a
 * second engine on the same root.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PROTOCOL_VERSION, toDiskPath } from '@corvelane/protocol';
import { FileStore } from '@corvelane/storage';
import { Engine } from '../engine/engine.ts';
import { updateSettings } from '../workspace/settings.ts';
import { engineHandlers } from './engine-handlers.ts';
import { attachEngineRpc } from './window-port.ts';

const ada = { kind: 'user', id: 'ada' } as const;
/**
 * The notion row ends its file and folder names with this; the expected target shows that the
 * import drops it again.
 */
const ID = '0123456789abcdef0123456789abcdef';
let root: string;
let engine: Engine;
let ask: ReturnType<typeof engineHandlers>;

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'handlers-'));
  engine = await Engine.open(root, { userActor: ada, localAddresses: true });
  ask = engineHandlers(engine);
});
afterEach(() => engine.shutdown());

function put(folder: string, contents: Record<string, string>): string {
  for (const [path, text] of Object.entries(contents)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

test('a window of another version is told so', () => {
  expect(() => ask['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION - 1 })).toThrow(
    `This workspace engine speaks protocol ${PROTOCOL_VERSION}, and this window speaks ${PROTOCOL_VERSION - 1}.`,
  );
});

// Each row gives the source's files and where the linked page must land below `In`: for logseq,
// `pages/Sub___To.md` becomes `In/Sub/To.md`, and its one backlink must come from `In/From.md`.
test.each([
  ['obsidian', { '.obsidian/app.json': '', 'From.md': 'to [[Sub/To|there]]', 'Sub/To.md': '' }, 'Sub/To.md'],
  ['logseq', { 'logseq/config.edn': '', 'pages/From.md': '- [[Sub/To]]', 'pages/Sub___To.md': '' }, 'Sub/To.md'],
  ['notion', { [`From ${ID}.md`]: `[To](Sub%20${ID}/To%20${ID}.md)`, [`Sub ${ID}/To ${ID}.md`]: '' }, 'Sub/To.md'],
  ['markdown', { 'From.markdown': '[[To]]', 'Sub/To.md': '' }, 'Sub/To.md'],
] as const)('notes from %s keep their links', async (kind, contents, target) => {
  const path = put(mkdtempSync(join(tmpdir(), 'notes-')), contents);
  expect(await ask['import.detect']({ path })).toEqual({ kind });
  expect(await ask['import.run']({ path, kind, destination: 'In', dryRun: false })).toMatchObject({ errors: [] });
  const { backlinks } = await ask['backlinks.of']({ path: `In/${target}` });
  expect(backlinks.map(({ fromPath }) => fromPath)).toEqual(['In/From.md']);
});

test('a preview that comes meanwhile does not take back that an import was cancelled', async () => {
  const path = put(mkdtempSync(join(tmpdir(), 'notes-')), { 'One.md': '', 'Two.md': '' });
  const importing = ask['import.run']({ path, kind: 'markdown', destination: 'Cancelled', dryRun: false });
  // By now the handler has made its run the latest and waits for its first dynamic import, so the
  // flag is set before `importWorkspace` is called. The preview below has a flag of its own and
  // still counts both pages.
  ask['import.cancel']();
  const preview = ask['import.run']({ path, kind: 'markdown', destination: 'Cancelled', dryRun: true });
  expect([await importing, await preview]).toMatchObject([{ cancelled: true }, { cancelled: false, pages: 2 }]);
});

test('an artifact reaches a local address that it declares and the person approved for it, and no other', async () => {
  const server = createServer((_, response) => response.end('hello')).listen(0, '127.0.0.1');
  try {
    await vi.waitFor(() => expect(server.listening).toBe(true), 20_000);
    const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
    await updateSettings(root, { artifacts: { localAddresses: { 'a.html': [host] } } });
    const fetching = (path: string, declaredLocalAddresses: string[]) =>
      engine.artifactFetch({ path, url: `http://${host}/`, declaredDomains: [], declaredLocalAddresses });
    expect(await fetching('a.html', [host])).toMatchObject({ ok: true, bodyText: 'hello' });
    await expect(fetching('a.html', [])).rejects.toMatchObject({ code: 'network-denied' });
    await expect(fetching('b.html', [host])).rejects.toMatchObject({ code: 'network-denied' });
    // Every plain object inherits a `constructor`, so a lookup of approvals by path must not
    // mistake it for an entry.
    await expect(fetching('constructor', [host])).rejects.toMatchObject({ code: 'network-denied' });
  } finally {
    server.close();
  }
});

test('a window hears of the progress of a fast pass once a second, and of its end', () => {
  const heard: unknown[] = [];
  const detach = attachEngineRpc(engine, { postMessage: (message) => void heard.push(message), on: () => {} });
  // Emptied in place, because the port's closure pushes to this very array; what attaching itself
  // sent does not count.
  heard.length = 0;
  // These 51 events come well within a second: the first passes, the next 50 are held back, and
  // the finished one below is exempt from the limit.
  for (let done = 0; done <= 50; done++)
    engine.events.emit({ type: 'search.indexing', done, total: 50, failed: 0, finished: false });
  engine.events.emit({ type: 'search.indexing', done: 50, total: 50, failed: 0, finished: true });
  expect(heard).toMatchObject([{ event: { done: 0 } }, { event: { done: 50, finished: true } }]);
  detach();
});

test('a window is not sent the whole of a long page with each change of the history', async () => {
  const heard: string[] = [];
  const detach = attachEngineRpc(engine, {
    postMessage: (message) => void heard.push(JSON.stringify(message)),
    on() {},
  });
  await engine.pageWrite('Long.md', 'word '.repeat(100_000), ada);
  detach();
  expect(heard.filter((message) => message.includes('"checkpoint.created"'))).toHaveLength(1);
  // The page has 500,000 characters, but each text of a checkpoint is cut to 10,000, and here the
  // earlier one is empty, which leaves room for the rest of the message.
  expect(Math.max(...heard.map(({ length }) => length))).toBeLessThan(20_000);
});

test('a folder opens although one of its pages cannot be read', async () => {
  put(join(root, 'Data'), { 'bad.md': 'bad', 'good.md': 'findable' });
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  // Sends the bad page to the root folder, which cannot be read as a file; other paths resolve to
  // their place on disk.
  const broken = vi
    .spyOn(FileStore.prototype, 'abs')
    .mockImplementation((path) => (path === 'bad.md' ? root : join(root, toDiskPath(path, engine.files.layout))));
  try {
    const again = await Engine.open(root, { userActor: ada });
    expect(await again.index.search('findable')).toHaveLength(1);
    expect(logged).toHaveBeenCalledWith('not every page could be read for the search', expect.any(Error));
  } finally {
    broken.mockRestore();
    logged.mockRestore();
  }
});
