/*
 * Runs a real engine and its watcher over a temporary folder and plays both sides of a page:
 * editors that type into their own Yjs documents, and other programs that change the files
 * directly. What is typed travels as an update through a message port into the engine's document,
 * and from there, after the debounce, into the file; outside changes take the way back through the
 * watcher. The tests share root, engine, watch and ends, which are set anew before each test, so
 * they cannot run side by side. Most outcomes arrive by timers and file events, so they are waited
 * for and not read at once.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import type { Actor, EngineEvent, RpcPort } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { type EngineClient, engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { decodeDocPlace, isDocMessage, type DocMessage, type DocPlace } from '@corvelane/protocol/ipc/doc-channel';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { attachEngineRpc } from '../../handlers/window-port.ts';
import { watchWorkspace, type WorkspaceWatch } from '../../watcher/watch-workspace.ts';
import { Engine } from '../engine.ts';

// Pages under somebody's hands, while their files go, come back, move and are replaced.

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
const scout: Actor = { kind: 'agent', id: 'agt_scout', displayName: 'Scout' };
/**
 * By default vi.waitFor gives up after one second. A write may wait 1.5 seconds while somebody
 * types, and a failed one is tried again only after five.
 */
const patient = { timeout: 20_000 };

let root: string;
let engine: Engine;
let watch: WorkspaceWatch;
let ends: (() => void)[];
const file = (path: string): string => join(root, 'Data', path);
const onDisk = (path: string): string => readFileSync(file(path), 'utf8');

/**
 * Also called in the middle of a test, after stop, to play a restart on the same folder. The short
 * delays let a text reach its file soon after typing ends.
 */
async function start(): Promise<void> {
  engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 100, checkpointIdleMs: 100 });
  watch = await watchWorkspace(engine);
}
/**
 * Editors are detached first, then the watcher ends, then the engine they both use. Taking the
 * closers out of the list keeps a second stop in the same test from running them again.
 */
async function stop(): Promise<void> {
  for (const end of ends.splice(0)) end();
  await watch.stop();
  await engine.shutdown();
}
beforeEach(async () => {
  // The workspace is a folder inside the temporary one, so that a test can rename it to a name
  // beside it. Error messages quote its name, Notes.
  root = join(mkdtempSync(join(tmpdir(), 'open-page-')), 'Notes');
  mkdirSync(root);
  ends = [];
  await start();
  await engine.pageWrite('Plan.md', 'one\n', ada);
  await engine.pageWrite('Other.md', 'other\n', ada);
});
// This works on whatever engine and watch are current, so a test that calls stop itself has to
// call start again before it ends.
afterEach(stop);

/**
 * An editor's side of one open page. Events and places are kept in the order of arrival, so a test
 * can check the last one or that one never came.
 */
interface Editor {
  ask: EngineClient;
  docId: string;
  events: EngineEvent[];
  places: DocPlace[];
  text: () => string;
  type: (text: string) => void;
  state: () => Uint8Array;
  send: (kind: DocMessage['kind'], payload?: Uint8Array) => void;
}

async function editor(path = 'Plan.md'): Promise<Editor> {
  const { port1, port2 } = new MessageChannel();
  const detach = attachEngineRpc(engine, port1 as unknown as RpcPort);
  ends.push(() => {
    detach();
    port1.close();
  });
  return openOn(port2, path);
}

/**
 * Opens the page by a call, then syncs its text by messages that carry the handle from the answer.
 * It returns only after the first place message, because tests read the text right away.
 */
async function openOn(port: MessagePort, path: string): Promise<Editor> {
  const ask = rpcClientOf(engineContract, port as unknown as RpcPort);
  const events: EngineEvent[] = [];
  const places: DocPlace[] = [];
  const doc = new Y.Doc();
  const text = doc.getText('content');
  const { docId } = await ask['doc.open']({ path });
  const send: Editor['send'] = (kind, payload = new Uint8Array()) =>
    port.postMessage({ channel: 'doc', docId, kind, payload });
  const arrived = new Promise<void>((resolve) => {
    port.on('message', (message) => {
      if (message.channel === 'event') events.push(message.event);
      if (!isDocMessage(message)) return;
      if (message.kind === 'place') {
        places.push(decodeDocPlace(message.payload));
        resolve();
      } else if (/update|step-2/.test(message.kind)) Y.applyUpdate(doc, message.payload, 'engine');
    });
  });
  // What came from the engine is applied with the origin 'engine' and not sent back; otherwise
  // each update would be echoed.
  doc.on('update', (update, origin) => {
    if (origin !== 'engine') send('update', update);
  });
  // The document is still empty here, so its state vector asks for the whole text.
  send('sync-step-1', Y.encodeStateVector(doc));
  await arrived;
  // Words go to the end of what the editor holds at that moment, and the update is posted within
  // the same call.
  const type = (words: string): void => text.insert(text.length, words);
  return {
    ask,
    docId,
    events,
    places,
    text: () => text.toString(),
    type,
    send,
    state: () => Y.encodeStateAsUpdate(doc),
  };
}

// The delays lie on both sides of the 100 ms debounce, so a write may fall due before, while or
// after the file is away. A page that had a file when opened does not make a new one, so nothing
// stands in the way when the file returns.
test.each([0, 100, 250, 500])('a file that goes and is back after %i ms costs no word', async (away) => {
  const page = await editor();
  page.type('two\n');
  renameSync(file('Plan.md'), file('aside'));
  await pause(away);
  page.type('three\n');
  renameSync(file('aside'), file('Plan.md'));
  page.type('four\n');
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('one\ntwo\nthree\nfour\n'), patient);
  expect(page.text()).toBe(onDisk('Plan.md'));
  // Only the last place counts: with a longer absence the editor may have been told in between
  // that the page is gone.
  await vi.waitFor(() => expect(page.places.at(-1)).toMatchObject({ place: 'here', path: 'Plan.md' }), patient);
});

test('a page that another program deletes and writes anew keeps what was typed', async () => {
  const page = await editor();
  page.type('two\n');
  // The engine gets the typed words only on a later turn, so the file goes before "two" can be
  // written to it.
  rmSync(file('Plan.md'));
  await pause(200);
  writeFileSync(file('Plan.md'), 'new\none\n');
  // The new text is compared with the last known "one", which makes "new" an insertion before it;
  // "two" stays behind it.
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('new\none\ntwo\n'), patient);
});

test('a page goes along with its folder before all else that was in it has been looked at', async () => {
  await engine.pageWrite('Trips/Lisbon/Plan.md', 'one\n', ada);
  const page = await editor('Trips/Lisbon/Plan.md');
  // Without the watcher, the deletion reported below is all the engine hears, and it has to find
  // the new place of the page from that alone.
  await watch.stop();
  renameSync(file('Trips'), file('Travels'));
  await engine.ingestExternalDelete('Trips/Lisbon/Plan.md');
  const moved = { type: 'path.moved', from: 'Trips/Lisbon/Plan.md', to: 'Travels/Lisbon/Plan.md' };
  await vi.waitFor(() => expect(page.events).toContainEqual(moved), patient);
  page.type('two\n');
  await vi.waitFor(() => expect(onDisk('Travels/Lisbon/Plan.md')).toBe('one\ntwo\n'), patient);
  expect(page.places.filter(({ place }) => place !== 'here')).toEqual([]);
});

test.each(['Trips/Lisbon/Plan.md', 'Trips/Plan.md'])(
  '%s follows its folder also when another program has just written it anew',
  async (path) => {
    await engine.pageWrite(path, 'one\n', ada);
    const page = await editor(path);
    writeFileSync(file('fresh'), 'two\n');
    // Another file now stands at the path than the one the engine knew, and the folder moves
    // before any event can be handled. The move has to be recognised without the old file.
    renameSync(file('fresh'), file(path));
    renameSync(file('Trips'), file('Travels'));
    const to = path.replace('Trips', 'Travels');
    await vi.waitFor(() => expect(page.events).toContainEqual({ type: 'path.moved', from: path, to }), patient);
    // Typing waits for the outside text, so that "three" is put after "two" and not after the text
    // it replaces.
    await vi.waitFor(() => expect(page.text()).toBe('two\n'), patient);
    expect(page.places.filter(({ place }) => place !== 'here')).toEqual([]);
    page.type('three\n');
    await vi.waitFor(() => expect(onDisk(to)).toBe('two\nthree\n'), patient);
  },
);

test('a page that another program renames takes its editors along', async () => {
  const page = await editor();
  page.type('two\n');
  mkdirSync(file('Folder'));
  renameSync(file('Plan.md'), file('Folder/Goal.md'));
  page.type('three\n');
  await vi.waitFor(() => expect(onDisk('Folder/Goal.md')).toBe('one\ntwo\nthree\n'), patient);
  const moved = { type: 'path.moved', from: 'Plan.md', to: 'Folder/Goal.md' };
  await vi.waitFor(() => expect(page.events).toContainEqual(moved), patient);
  expect(page.places.filter(({ place }) => place !== 'here')).toEqual([]);
  // The words typed after the move must not bring a file back at the old name.
  expect(existsSync(file('Plan.md'))).toBe(false);
  const history = engine.checkpoints.list({ pagePath: 'Folder/Goal.md' });
  expect(history.some(({ before }) => before === '')).toBe(true);
});

test('two pages whose names are swapped each show what stands at their name', async () => {
  const [plan, other] = [await editor(), await editor('Other.md')];
  // All three renames happen before the engine gets a turn. Both names are taken again by then, so
  // each editor stays with its name and takes the text found there.
  renameSync(file('Plan.md'), file('aside'));
  renameSync(file('Other.md'), file('Plan.md'));
  renameSync(file('aside'), file('Other.md'));
  await vi.waitFor(() => expect([plan.text(), other.text()]).toEqual(['other\n', 'one\n']), patient);
});

test('a page that is gone is kept for its editor, and can be put back', async () => {
  const page = await editor();
  rmSync(file('Plan.md'));
  page.type('two\n');
  await vi.waitFor(() => expect(page.places.at(-1)).toEqual({ place: 'gone', path: 'Plan.md' }), patient);
  page.type('three\n');
  // Three times the debounce: a write that wrongly made the file again would have happened by now.
  await pause(300);
  expect(existsSync(file('Plan.md'))).toBe(false);
  page.send('put-back');
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('one\ntwo\nthree\n'), patient);
  await vi.waitFor(() => expect(page.places.at(-1)).toEqual({ place: 'here', path: 'Plan.md' }), patient);
});

test('the text of a page that is gone is in the trash when its last editor closes', async () => {
  const page = await editor();
  rmSync(file('Plan.md'));
  page.type('two\n');
  await vi.waitFor(() => expect(page.places.at(-1)?.place).toBe('gone'), patient);
  // The last editor's close answers with the trash entry. It holds the document's text, including
  // "two", which never reached the file.
  const { trashed } = await page.ask['doc.close']({ docId: page.docId });
  expect(await engine.trash.read(trashed!)).toMatchObject({ text: 'one\ntwo\n', entry: { originalPath: 'Plan.md' } });
  expect(engine.openDocuments()).toEqual([]);
});

test('what is deleted in one window is told in the other, with what was typed there since', async () => {
  const page = await editor();
  const { trashId } = await engine.pageDelete('Plan.md', scout);
  await vi.waitFor(
    () => expect(page.places.at(-1)).toEqual({ place: 'gone', path: 'Plan.md', deleted: true }),
    patient,
  );
  // Nothing was typed since the deletion, so closing answers with the entry that the deletion
  // made, not a second one.
  expect(await page.ask['doc.close']({ docId: page.docId })).toEqual({ trashed: trashId });

  const other = await editor('Other.md');
  await engine.pageDelete('Other.md', scout);
  // Typed while the page lies in the trash. The restored file says only "other", so "more" has to
  // come from the document that the editor kept open.
  other.type('more\n');
  await engine.trashRestore((await engine.trashList()).find((entry) => entry.originalPath === 'Other.md')!.id, ada);
  await vi.waitFor(() => expect(onDisk('Other.md')).toBe('other\nmore\n'), patient);
  expect(other.text()).toBe('other\nmore\n');
});

test('a rename does not write over a page that came to stand at the new name meanwhile', async () => {
  // Puts a foreign file at the new name once the rename has begun, at the moment its plan is
  // written. The spy is taken off first, so that the inner call reaches the real method.
  const write = vi.spyOn(engine.movePlans, 'write').mockImplementationOnce(async (plan) => {
    writeFileSync(file('Goal.md'), 'theirs');
    write.mockRestore();
    return engine.movePlans.write(plan);
  });
  await expect(engine.pageRename('Plan.md', 'Goal.md', ada)).rejects.toMatchObject({ code: 'name_taken' });
  expect([onDisk('Plan.md'), onDisk('Goal.md')]).toEqual(['one\n', 'theirs']);
  expect(await engine.movePlans.list()).toEqual([]);
});

test('a page is found under the name that it has just lost, and a new one there is another page', async () => {
  const page = await editor();
  page.type('two\n');
  await engine.pageRename('Plan.md', 'Goal.md', ada);
  page.type('three\n');
  // No file stands at Plan.md, so the engine follows the recorded move to Goal.md. Once a new
  // Plan.md is written below, the same request stops at that file.
  const late = await editor('Plan.md');
  expect(late.places).toEqual([{ place: 'here', path: 'Goal.md' }]);
  await engine.pageWrite('Plan.md', 'new', ada);
  expect((await editor('Plan.md')).text()).toBe('new');
  await vi.waitFor(() => expect(onDisk('Goal.md')).toBe('one\ntwo\nthree\n'), patient);
  expect(onDisk('Plan.md')).toBe('new');
});

test('a text that an editor offers after an outage is there once, however often it is offered', async () => {
  const page = await editor();
  page.type('two\n');
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('one\ntwo\n'), patient);
  // The base is older than the file, and the text has a "three" that the given document lacks. The
  // document is related to the saved one, so the offer is accepted; merging it adds nothing, and
  // since "one" is not what the file says, the bare text is left out. The page stays at "one",
  // "two" in both rounds.
  const seed = { text: 'one\ntwo\nthree\n', base: 'one\n', document: page.state() };
  await stop();
  await start();
  for (const turn of [1, 2]) {
    const { document } = await engine.docOpen('Plan.md', seed, { inWindow: true });
    expect([turn, document.shadow.text()]).toEqual([turn, 'one\ntwo\n']);
    await engine.docClose('Plan.md');
  }
  appendFileSync(file('Plan.md'), 'theirs\n');
  // This offer brings no document to prove kinship, and the file matches neither its base nor its
  // text, so it is refused with what the file says.
  await expect(engine.docOpen('Plan.md', { text: 'mine\n', base: 'one\n' }, { inWindow: true })).rejects.toMatchObject({
    code: 'reopen-conflict',
    data: { onDisk: 'one\ntwo\ntheirs\n' },
  });
});

test('a write that a kill cut off between the document and the file is finished', async () => {
  // Opening the page once makes sure that it has a saved document before the engine is stopped.
  await engine.docOpen('Plan.md');
  await engine.docClose('Plan.md');
  await stop();
  // A second process writes the page and kills itself when the finished file is to be renamed onto
  // Plan.md, after the document was saved. The sync call makes the replaced rename reach modules
  // that imported it by name.
  const script = `
    import { Engine } from ${JSON.stringify(import.meta.resolve('../engine.ts'))};
    import fs from 'node:fs/promises';
    import { syncBuiltinESMExports } from 'node:module';
    const { rename } = fs;
    fs.rename = (from, to) => (to.endsWith('Plan.md') ? process.kill(process.pid, 'SIGKILL') : rename(from, to));
    syncBuiltinESMExports();
    const engine = await Engine.open(${JSON.stringify(root)}, { userActor: { kind: 'user', id: 'ada' } });
    await engine.pageWrite('Plan.md', 'one\\ntwo\\n', { kind: 'user', id: 'ada' });`;
  expect(() => execFileSync(process.execPath, ['--input-type=module', '-e', script], { stdio: 'pipe' })).toThrow();
  expect(onDisk('Plan.md')).toBe('one\n');
  await start();
  expect((await editor()).text()).toBe('one\ntwo\n');
  // Read without waiting: the file has to be finished by the time an editor has the text.
  expect(onDisk('Plan.md')).toBe('one\ntwo\n');
});

test('whatever keeps a text from its file, its editor is told, and it is written once that is over', async () => {
  const quiet = vi.spyOn(console, 'error').mockReturnValue();
  const page = await editor();
  const folder = join(root, '.corvelane/shadow');
  // A plain file in place of the folder makes saving the document fail. The error is none of those
  // with a reason of their own, so the editor is told "unwritable".
  renameSync(folder, `${folder} moved`);
  writeFileSync(folder, 'no folder');
  page.type('two\n');
  await vi.waitFor(() => expect(page.places.at(-1)?.place).toBe('unwritable'), patient);
  rmSync(folder);
  renameSync(`${folder} moved`, folder);
  // Asks for the write now that the obstacle is gone, without relying on the retry five seconds
  // after a failure.
  page.send('put-back');
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('one\ntwo\n'), patient);
  await vi.waitFor(() => expect(page.places.at(-1)?.place).toBe('here'), patient);
  quiet.mockRestore();
});

test('while the workspace’s folder is away nothing is concluded, and nothing is made in its place', async () => {
  const quiet = vi.spyOn(console, 'error').mockReturnValue();
  const page = await editor();
  renameSync(root, `${root} moved`);
  page.type('two\n');
  await vi.waitFor(() => expect(page.events).toContainEqual({ type: 'workspace.folder', there: false }), patient);
  await expect(engine.pageWrite('New.md', 'text', ada)).rejects.toThrow('The folder “Notes” is not where it was.');
  // Closing is refused too, since the typed text has nowhere to go yet; the page stays open and is
  // written when the folder is back.
  await expect(page.ask['doc.close']({ docId: page.docId })).rejects.toThrow('The folder “Notes” is not where it was.');
  expect(existsSync(root)).toBe(false);
  renameSync(`${root} moved`, root);
  await vi.waitFor(() => expect(onDisk('Plan.md')).toBe('one\ntwo\n'), patient);
  expect(engine.index.allPagePaths()).toEqual(['Other.md', 'Plan.md']);
  expect(page.places.filter(({ place }) => place === 'gone')).toEqual([]);
  quiet.mockRestore();
});

test('files that all go at one stroke are not taken for deleted until somebody says so', async () => {
  const page = await editor();
  renameSync(file(''), `${root}/away`);
  mkdirSync(file(''));
  await vi.waitFor(
    () => expect(page.events).toContainEqual({ type: 'workspace.folder', there: false, emptied: true }),
    patient,
  );
  // The workspace folder is still there but its pages are not, which may be a mistake. The index
  // keeps both until believeEmptied confirms it, and only then is the editor told that its page is
  // gone.
  expect(engine.index.allPagePaths()).toEqual(['Other.md', 'Plan.md']);
  await engine.believeEmptied();
  await vi.waitFor(() => expect(page.places.at(-1)?.place).toBe('gone'), patient);
  expect(engine.index.allPagePaths()).toEqual([]);
});
