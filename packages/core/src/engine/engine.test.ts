/*
 * Runs a real engine on a temporary folder and checks what ends up on the disk, in open editors,
 * in the history and in the trash. Editors are Yjs documents that talk to the engine over message
 * ports, as a window would, while writes to the file system stand for other programs. Most cases
 * bring two changes together and expect both to survive or one to be refused. Since edits reach
 * the disk after a delay, tests poll for the result or close the document to have it written.
 */
import {
  existsSync,
  globSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import type { Actor, EngineEvent, RpcPort } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { type EngineClient, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { isDocMessage, type DocMessage } from '@corvelane/protocol/ipc/doc-channel';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { attachEngineRpc } from '../handlers/window-port.ts';
import { LARGEST_PAGE_BYTES } from '../workspace/huge-pages.ts';
import { Engine } from './engine.ts';

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
const scout: Actor = { kind: 'agent', id: 'agt_scout', displayName: 'Scout' };

let root: string;
let engine: Engine;
let ports: MessagePort[];
/**
 * Paths in the tests are relative to the 'Data' folder of the workspace, while the trash lies
 * beside it in '.corvelane'.
 */
const onDisk = (path: string): string => readFileSync(join(root, 'Data', path), 'utf8');

// A new folder for each test keeps them apart. The short render delay of 20 ms lets typed text
// reach the file quickly; tests that need typing to stay in memory open the engine again with 700.
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'engine-'));
  ports = [];
  engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 20 });
});
afterEach(async () => {
  await engine.shutdown();
  for (const port of ports) port.close();
});

/** A window: what it can ask, and what it is told. */
function window(): { ask: EngineClient; port: MessagePort; events: EngineEvent[] } {
  const { port1, port2 } = new MessageChannel();
  ports.push(port1, port2);
  attachEngineRpc(engine, port1 as unknown as RpcPort);
  const events: EngineEvent[] = [];
  port2.on('message', (message) => {
    if (message.channel === 'event') events.push(message.event);
  });
  return { ask: rpcClientOf(engineContract, port2 as unknown as RpcPort), port: port2, events };
}

/** An editor with its own copy of the page, as a window has it. */
async function editor(path: string): Promise<{ text: () => string; type: (at: number, text: string) => void }> {
  const { ask, port } = window();
  const { docId } = await ask['doc.open']({ path });
  const doc = new Y.Doc();
  const text = doc.getText('content');
  const send = (kind: DocMessage['kind'], payload: Uint8Array): void =>
    port.postMessage({ channel: 'doc', docId, kind, payload });
  port.on('message', (message) => {
    // Only updates and the answer to the first sync step carry content to apply. The other
    // messages on the port, such as rpc answers and events, are passed over.
    if (!isDocMessage(message) || !/update|step-2/.test(message.kind)) return;
    Y.applyUpdate(doc, message.payload, 'engine');
  });
  doc.on('update', (update, origin) => {
    // Changes that came from the engine carry the origin 'engine' and are not sent back, which
    // would make them go round in circles.
    if (origin !== 'engine') send('update', update);
  });
  // The state vector of an empty document asks for everything. The editor is handed out only once
  // its text equals the file, so that positions in `type` mean what the test expects.
  send('sync-step-1', Y.encodeStateVector(doc));
  await vi.waitFor(() => expect(text.toString()).toBe(onDisk(path)), 20_000);
  return { text: () => text.toString(), type: (at, typed) => text.insert(at, typed) };
}

test('two people type in one page while an agent writes and another program saves the file', async () => {
  await engine.pageWrite('Plan.md', 'One 😀\n\nTwo 🚀\n\nThree\n', ada);
  const [left, right] = [await editor('Plan.md'), await editor('Plan.md')];
  left.type(0, 'Left. ');
  // The position is looked up in the right editor's own copy, which may not have 'Left. ' yet. The
  // merge has to place the insertion by its neighbours, not by its number.
  right.type(right.text().indexOf('Two'), 'Right. ');
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('Left. One 😀\n\nRight. Two 🚀\n\nThree\n'), 20_000);

  const { markdown } = await engine.pageRead('Plan.md');
  left.type(left.text().length, 'typed\n');
  // The agent writes the whole page from the text read before 'typed' was added, so its write is
  // based on an older state.
  await engine.pageWrite('Plan.md', `${markdown.replace('😀', '😁')}`, scout);
  writeFileSync(join(root, 'Data/Plan.md'), onDisk('Plan.md').replace('Three', 'Three from outside'));
  await engine.ingestExternalChange('Plan.md');
  right.type(0, 'Last. ');
  await vi.waitFor(() => {
    // Looks for pieces rather than one exact text, and then asks that both editors agree to the
    // letter.
    for (const text of [left.text(), right.text(), onDisk('Plan.md')]) {
      expect(text).toContain('Last. Left. One 😁');
      expect(text).toContain('Right. Two 🚀');
      expect(text).toContain('Three from outside');
    }
    expect(left.text()).toBe(right.text());
  }, 20_000);
  const writers = engine.checkpoints.list({ pagePath: 'Plan.md' }).map((entry) => entry.actor.id);
  // The save from outside is credited to 'filesystem', not to whoever had the page open.
  expect(writers).toEqual(expect.arrayContaining(['agt_scout', 'filesystem']));
});

test('what another program saved just before a page is written is merged, not written over', async () => {
  await engine.pageWrite('a.md', 'one\ntwo\nthree\n', ada);
  const page = await editor('a.md');
  page.type(0, 'typed ');
  // Nothing is awaited between the typing and this save, so the engine cannot have handled the
  // typed update yet. Its next write meets a file it has not seen.
  writeFileSync(join(root, 'Data/a.md'), 'one\ntwo\nthree\nsaved\n');
  await vi.waitFor(() => expect(onDisk('a.md')).toBe('typed one\ntwo\nthree\nsaved\n'), 20_000);
  await vi.waitFor(() => expect(page.text()).toBe('typed one\ntwo\nthree\nsaved\n'), 20_000);
});

test('somebody who types without a pause finds the page in its file all the same', async () => {
  await engine.shutdown();
  // Letters come every 50 ms, far less than the 700 ms delay, so waiting for a pause in the typing
  // would never write the file.
  engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 700 });
  await engine.pageWrite('a.md', '', ada);
  const page = await editor('a.md');
  const typesOn = (): string => {
    page.type(0, 'x');
    return onDisk('a.md');
  };
  // Three seconds at most, counted in letters: a busy machine types less in its time.
  await expect.poll(typesOn, { timeout: 20_000, interval: 50 }).toMatch(/^x{1,60}$/);
});

test('an editor that comes back after an outage does not undo what happened meanwhile', async () => {
  await engine.pageWrite('a.md', 'now', ada);
  // The base 'then' is not what the file says, so the text typed during the outage is refused and
  // the current text is handed back. With the base 'now' the same kind of return is accepted.
  await expect(engine.docOpen('a.md', { text: 'mine', base: 'then' })).rejects.toMatchObject({
    code: 'reopen-conflict',
    data: { onDisk: 'now' },
  });
  await engine.docOpen('a.md', { text: 'now, mine', base: 'now' });
  await engine.docClose('a.md');
  expect(onDisk('a.md')).toBe('now, mine');
});

test('an editor that comes back after an outage keeps what another one has typed by then', async () => {
  await engine.shutdown();
  // The long delay keeps 'theirs' in the open document and out of the file while the second editor
  // returns.
  engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 700 });
  await engine.pageWrite('a.md', 'now\n', ada);
  const { document } = await engine.docOpen('a.md');
  document.shadow.setText('theirs\nnow\n', 'local-editor');
  // The base matches the file, but the document has moved on. Only the difference from the base,
  // the line 'mine', is added, and 'theirs' stays.
  await engine.docOpen('a.md', { text: 'now\nmine\n', base: 'now\n' });
  expect(document.shadow.text()).toBe('theirs\nnow\nmine\n');
});

test('texts that are appended at the same time all arrive, beside what is typed', async () => {
  await engine.pageWrite('a.md', '', ada);
  const { shadow } = (await engine.docOpen('a.md')).document;
  const words = Array.from({ length: 10 }, (_, at) => `word${at}\n`);
  const appending = Promise.all(words.map((word) => engine.fileWrite('a.md', word, scout, { append: true })));
  let typed = '';
  do {
    shadow.setText(`x${shadow.text()}`, 'local-editor');
    typed += 'x';
  } while (!(await Promise.race([appending, nextTurn()])));
  await engine.docClose('a.md');
  // Typing only ever adds at the start, so the first `typed.length` characters must all be 'x' and
  // the rest must be the appended words.
  const [start, appended] = [onDisk('a.md').slice(0, typed.length), onDisk('a.md').slice(typed.length)];
  // The words are sorted because their order of arrival is left open; each has to be there exactly
  // once.
  expect([start, appended.split(/^/m).toSorted()]).toEqual([typed, words]);
});

test('what another program saves while a page is on its way to the disk is not written over', async () => {
  await engine.pageWrite('a.md', 'one\ntwo\n', ada);
  // Replaces one saving of the document's state by an append to the file, so that a save from
  // another program falls into the middle of the engine's own write.
  const saveMeanwhile = (text: string): void =>
    void vi.spyOn(engine.shadows, 'saveState').mockImplementationOnce(() => appendFile(join(root, 'Data/a.md'), text));
  saveMeanwhile('closed\n');
  // A whole new text was written without knowledge of 'closed', so the write is refused. The
  // change below is a function of the text and can be applied to the newer one.
  await expect(engine.pageWrite('a.md', 'gone', scout)).rejects.toMatchObject({ code: 'stale_overwrite' });
  saveMeanwhile('again\n');
  await engine.pageChange('a.md', (text) => text.replace('two', '2'), ada);
  const { shadow } = (await engine.docOpen('a.md')).document;
  saveMeanwhile('open\n');
  shadow.setText(`typed ${shadow.text()}`, 'local-editor');
  await engine.docClose('a.md');
  // Each of the three saves has kept its line, next to the replaced 'two' and the typed word.
  expect(onDisk('a.md')).toBe('typed one\n2\nclosed\nagain\nopen\n');
  // No temporary file may be left beside the page, not even by the refused write.
  expect(readdirSync(join(root, 'Data'))).toEqual(['a.md']);
});

test('a slow look of the watcher at a page does not undo the write that came after it', async () => {
  await engine.pageWrite('a.md', 'one', ada);
  const { shadow } = (await engine.docOpen('a.md')).document;
  const { disk } = engine.files;
  const stat = disk.stat.bind(disk);
  // Holds back one look at the file by 200 ms. The pause of 20 ms lets that look begin, so the
  // write falls in between, and the late answer must not bring back 'one'.
  vi.spyOn(disk, 'stat').mockImplementationOnce((path) => pause(200).then(() => stat(path)));
  const looking = engine.ingestExternalChange('a.md');
  await pause(20);
  await Promise.all([looking, engine.pageWrite('a.md', 'one two', scout)]);
  expect(shadow.text()).toBe('one two');
});

test('a log of many megabytes that is named a page is found by its start, and otherwise kept like any file', async () => {
  // The start is 13 bytes long, so the file is just over the limit, with a link and a searchable
  // word at its head.
  const log = `[[a]] failed\n${'.'.repeat(LARGEST_PAGE_BYTES)}`;
  await engine.pageWrite('a.md', '', ada);
  writeFileSync(join(root, 'Log.md'), log);
  await engine.importFiles([join(root, 'Log.md')], '', ada);
  await engine.rescan();
  expect(await engine.search('failed')).toMatchObject([{ path: 'Log.md' }]);
  for (const use of [() => engine.docOpen('Log.md'), () => engine.fileWrite('Log.md', '', scout, { append: true })]) {
    await expect(use()).rejects.toThrow('“Log” is larger than 20 MB, too large to open as a page.');
  }
  // The log links to the page being renamed but is too large to be rewritten, so the rename goes
  // through and names it as failed.
  expect(await engine.pageRename('a.md', 'b.md', ada)).toMatchObject({ failedPages: [{ path: 'Log.md' }] });
  await engine.pageDelete('Log.md', ada);
  const entries = engine.checkpoints.list({ pagePath: 'Log.md' });
  // The history holds no text of it; the restore below has to get the content from the trash.
  expect(entries).toMatchObject([{ intent: 'delete', before: '' }]);
  await engine.restoreCheckpoint(entries[0]!.id, ada);
  // Compared to a boolean, so that a mismatch does not print both texts of many megabytes.
  expect(onDisk('Log.md') === log).toBe(true);
});

test('a proposal lands on what the page has become, once', async () => {
  await engine.pageWrite('a.md', 'Roses are red.\nViolets are blue.\n', ada);
  const { checkpointId } = await engine.pageWrite('a.md', 'Roses are dark red.\nViolets are blue.\n', scout, {
    propose: true,
  });
  // The page moves on while the proposal waits. The preview must show the proposed word on the new
  // text, with the added third line kept on both sides.
  await engine.pageWrite('a.md', 'Roses are red.\nViolets are blue.\nSo are you.\n', ada);
  expect(await engine.previewCheckpoint(checkpointId)).toEqual({
    before: 'Roses are red.\nViolets are blue.\nSo are you.\n',
    after: 'Roses are dark red.\nViolets are blue.\nSo are you.\n',
  });
  // Asked for at the same time, the first apply wins and the second is refused, so the change
  // cannot land twice.
  const twice = await Promise.allSettled([engine.applyCheckpoint(checkpointId), engine.applyCheckpoint(checkpointId)]);
  expect(twice.map((answer) => answer.status)).toEqual(['fulfilled', 'rejected']);
  expect(onDisk('a.md')).toBe('Roses are dark red.\nViolets are blue.\nSo are you.\n');
});

test('a change is taken back alone, and only once', async () => {
  // Written past the page functions, so the agent's write is the first one in the history and its
  // undo has to know the text from before.
  await engine.files.writeAtomic('a.md', 'Roses are red.\nViolets are blue.\n');
  const { checkpointId } = await engine.pageWrite('a.md', 'Roses are black.\n', scout);
  await engine.pageWrite('a.md', 'Roses are black.\nSo are you.\n', ada);
  await engine.undoCheckpoint(checkpointId, ada);
  // The agent's write changed the first line and removed the second. Both are taken back, while
  // the line that was added later stays.
  expect(onDisk('a.md')).toBe('Roses are red.\nViolets are blue.\nSo are you.\n');
  await expect(engine.undoCheckpoint(checkpointId, ada)).rejects.toMatchObject({ code: 'undo_drifted' });
});

test('a moved folder takes its page, its history and the links to it along', async () => {
  await engine.pageWrite('Trips/Trips.md', 'All trips', ada);
  await engine.pageWrite('Trips/Rome.md', 'See [[Trips]] and ![map](map.png)', ada);
  await engine.fileWriteBinary('Trips/map.png', new Uint8Array([1, 2, 3]), ada);
  await engine.pageWrite('Home.md', 'Next: [[Trips]], [[Rome]], [map](Trips/map.png)', ada);
  const answer = await engine.folderRename('Trips', 'Archive/Voyages', ada);
  // Two pages move; the image goes along without being counted.
  expect(answer).toMatchObject({ failedPages: [], movedPages: 2 });
  expect(onDisk('Archive/Voyages/Voyages.md')).toBe('All trips');
  // The page named like its folder is renamed with it, so [[Trips]] becomes [[Voyages]]. [[Rome]]
  // keeps its name and needs no change, while the image link follows the path.
  expect(onDisk('Home.md')).toBe('Next: [[Voyages]], [[Rome]], [map](Archive/Voyages/map.png)');
  expect(engine.checkpoints.list({ pagePath: 'Archive/Voyages/Rome.md' }).map((entry) => entry.intent)).toContain(
    'move',
  );
  // A page's own name counts as taken too.
  await expect(engine.pageRename('Home.md', 'Home.md', ada)).rejects.toMatchObject({ code: 'name_taken' });
});

test('a rename follows the links in many pages, and leaves those that mean another page of the name', async () => {
  const names = Array.from({ length: 40 }, (_, at) => `도움말/${at}.md`);
  // Each page links to the renamed one twice, once as a wiki link and once percent-encoded, which
  // makes 40 × 2 = 80 rewritten links. The link to another name must stay.
  for (const name of names) await engine.pageWrite(name, '[[시작]], [[끝]] und [시작](%EC%8B%9C%EC%9E%91.md)', ada);
  await engine.pageWrite('도움말/시작.md', '[[끝]]', ada);
  await engine.pageWrite('다른/시작.md', '[[시작]]', ada);
  const answer = await engine.pageRename('도움말/시작.md', '도움말/첫 걸음.md', ada);
  expect(answer).toMatchObject({ rewrittenLinks: 80, failedPages: [] });
  // All forty pages must read the same, so the set has a single member. The space in the new name
  // is encoded in the Markdown link but not in the wiki link.
  expect(new Set(names.map(onDisk))).toEqual(new Set(['[[첫 걸음]], [[끝]] und [시작](첫%20걸음.md)']));
  // This page shares the old name but lies in another folder, and its link means itself.
  expect(onDisk('다른/시작.md')).toBe('[[시작]]');
  // Counted by page, not by link: forty, although each has two.
  expect(await engine.backlinks('도움말/첫 걸음.md')).toHaveLength(40);
});

test('what was deleted comes back whole, with rights, links and hidden files', async () => {
  const folder = join(root, 'Data/Notes');
  await engine.pageWrite('Notes/a.md', 'text', ada);
  mkdirSync(join(folder, '.git/refs'), { recursive: true });
  mkdirSync(join(folder, 'empty'));
  writeFileSync(join(folder, '.git/HEAD'), 'mine');
  writeFileSync(join(folder, 'run.sh'), 'echo', { mode: 0o755 });
  await engine.pageWrite('Notes/link.md', 'a page before', ada);
  // A page is replaced by a symbolic link of the same name, so the engine has known the path as a
  // page before it becomes a link.
  rmSync(join(folder, 'link.md'));
  symlinkSync('a.md', join(folder, 'link.md'));
  await engine.ingestExternalChange('Notes/link.md', 'create');
  // Lists hidden entries too, with the mode of the entry itself rather than of a link's target. A
  // lost execute bit or a link turned into a file would show up.
  const everything = (): string[] =>
    globSync('Notes/{**,.*/**}', { cwd: join(root, 'Data') })
      .map((path) => `${path} ${lstatSync(join(root, 'Data', path)).mode}`)
      .toSorted();
  const before = everything();
  await engine.folderDelete('Notes', ada);
  expect(existsSync(folder)).toBe(false);
  for (const { id } of await engine.trashList()) await engine.trashRestore(id, ada);
  expect(everything()).toEqual(before);
  const [entry] = engine.checkpoints.list({ pagePath: 'Notes/a.md' }).filter((change) => change.intent === 'delete');
  // The page already stands again from the trash; restoring it from the history as well must leave
  // its text as it was.
  await engine.restoreCheckpoint(entry!.id, ada);
  expect(onDisk('Notes/a.md')).toBe('text');

  await engine.folderDelete('Notes', ada);
  mkdirSync(join(folder, '.git'), { recursive: true });
  // Another '.git' now stands at the old place. It must win whole: its HEAD stays, and the old
  // 'refs' is not mixed into it.
  writeFileSync(join(folder, '.git/HEAD'), 'of another');
  for (const { id } of await engine.trashList()) await engine.trashRestore(id, ada);
  expect(readFileSync(join(folder, '.git/HEAD'), 'utf8')).toBe('of another');
  expect(existsSync(join(folder, '.git/refs'))).toBe(false);
  await engine.folderDelete('Notes', ada);
  await engine.trashEmpty((await engine.trashList()).map(({ id }) => id));
  // Emptying has to remove the hidden remains too, not just the listed entries.
  expect(readdirSync(join(root, '.corvelane/trash'))).toEqual(['index.json']);
});

test('a folder with nothing but hidden files can be brought back', async () => {
  const hide = (text: string): void => {
    mkdirSync(join(root, 'Data/Site/.git'), { recursive: true });
    writeFileSync(join(root, 'Data/Site/.git/HEAD'), text);
  };
  for (const text of ['first', 'second', 'third']) {
    hide(text);
    await engine.folderDelete('Site', ada);
  }
  const listed = await engine.trashList();
  // Three deletes of the same path make three entries, newest first, and none replaces another.
  expect(listed).toMatchObject([1, 2, 3].map(() => ({ originalPath: 'Site', kind: 'folder', deletedBy: 'Ada' })));
  const [third, second, first] = listed.map(({ id }) => id);
  expect(await engine.trashRestore(third!, ada)).toEqual({ path: 'Site' });
  // 'Site' is taken by the third one, so the second gets the next free name.
  expect(await engine.trashRestore(second!, ada)).toEqual({ path: 'Site 2' });
  expect([onDisk('Site/.git/HEAD'), onDisk('Site 2/.git/HEAD')]).toEqual(['third', 'second']);

  // A page that stood there once is another thing in the trash.
  await engine.pageWrite('Site/a.md', 'text', ada);
  const { trashId } = await engine.pageDelete('Site/a.md', ada);
  // The page's entry and the hidden folder share a place but not an id. Emptying the one must
  // leave the other listed.
  expect(await engine.trashEmpty([trashId!])).toEqual({ removed: 1 });
  expect(await engine.trashList()).toMatchObject([{ id: first }]);
  expect(await engine.trashEmpty([first!])).toEqual({ removed: 1 });
  expect(readdirSync(join(root, '.corvelane/trash'))).toEqual(['index.json']);
});

test('a page that comes back by its history brings the hidden files of its folder', async () => {
  await engine.pageWrite('Notes/a.md', 'text', ada);
  writeFileSync(join(root, 'Data/Notes/.env'), 'hidden');
  await engine.folderDelete('Notes', ada);
  const [entry] = engine.checkpoints.list({ pagePath: 'Notes/a.md' }).filter(({ intent }) => intent === 'delete');
  await engine.restoreCheckpoint(entry!.id, ada);
  expect([onDisk('Notes/a.md'), onDisk('Notes/.env')]).toEqual(['text', 'hidden']);
  // The restore by history has used up both the page's copy and the hidden remains.
  expect(readdirSync(join(root, '.corvelane/trash'))).toEqual(['index.json']);
});

test('a canvas that comes back from the trash was made by whoever brought it back, and changed by nobody', async () => {
  const path = 'Board.excalidraw';
  writeFileSync(join(root, 'Data', path), JSON.stringify({ type: 'excalidraw', version: 2, elements: [] }));
  await engine.ingestExternalChange(path, 'create');
  await engine.fileDelete(path, ada);
  const events: EngineEvent[] = [];
  engine.events.on((event) => void events.push(event));
  await engine.trashRestore((await engine.trashList())[0]!.id, ada);
  // Stands for the watcher noticing the restored file. The engine must know it as its own, so the
  // single event is the creation by Ada, with no change credited to anyone else.
  await engine.ingestExternalChange(path, 'create');
  expect(events.flatMap((event) => (event.type === 'workspace.event' ? event.event : []))).toMatchObject([
    { event: 'page.created', path, actor: ada },
  ]);
});
