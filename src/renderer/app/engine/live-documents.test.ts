/*
 * Follows the text of a page through typing, outages, renames and deletions, with an engine that
 * works on files in a folder. The tests compare what the window shows, what the file says and what
 * the device keeps in window.ground.texts. Typing reaches the file some time later, so most checks
 * are repeated until they hold or 20 seconds have passed. The helpers read the shared window
 * variable, which a test has to fill before it uses them; a test that goes on in a second window
 * over the same ground fills it again.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import type { LiveDocument } from './live-document.ts';
import { openWindow, type Toast } from './test/window.ts';

/**
 * Hides the browser's global of the same name in this module. afterEach closes whatever it holds
 * at the end, so a test that replaces it leaves the earlier window itself.
 */
let window: Awaited<ReturnType<typeof openWindow>>;
afterEach(() => window.close());

async function open(text: string): Promise<LiveDocument> {
  window = await openWindow();
  await window.engine.connect();
  await window.engine.createPage('Plan.md');
  await window.engine.writePage('Plan.md', text);
  const document = window.engine.openDocument('Plan.md');
  // Text and file state arrive in separate messages, and onDisk starts as an empty string. Only
  // after both waits does a test begin with a document that counts as saved.
  await shows(document, text);
  await vi.waitFor(() => expect(document.onDisk()).toBe(text), 20_000);
  return document;
}
const shown = (document: LiveDocument) => document.content()?.text.toString();
const shows = (document: LiveDocument, text: string) => vi.waitFor(() => expect(shown(document)).toBe(text), 20_000);
/**
 * Positions count UTF-16 units in the text as it is at that moment: 3 is the end of "one", 7 the
 * end of "one two".
 */
const type = (document: LiveDocument, at: number, text: string) => document.content()!.text.insert(at, text);
const onDisk = (name = 'Plan.md') => readFileSync(window.file(name), 'utf8');
/**
 * While the file does not exist, reading it throws, which counts as one more failed try and not as
 * the end of the test.
 */
const written = (text: string, name?: string) => vi.waitFor(() => expect(onDisk(name)).toBe(text), 20_000);

test('two panes share one text, which is written while they type and when the last one closes', async () => {
  const first = await open('one');
  const second = window.engine.openDocument('Plan.md');
  expect(second).toBe(first);
  type(second, 3, ' two');
  await written('one two');
  // Both panes hold the same object, so the first release must leave it open for the other. The
  // second answers once the text is in its file, which is why the last check reads the file
  // without waiting.
  await window.engine.releaseDocument(first);
  type(second, 7, ' three');
  await window.engine.releaseDocument(second);
  expect(onDisk()).toBe('one two three');
});

test('what is typed while the engine is away is neither lost nor doubled', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' two');
  // Not awaited, so that " three" is typed while the return is still under way. " two" comes
  // before it and " four" after it; each must arrive exactly once.
  const back = window.bringEngineBack();
  type(document, 7, ' three');
  await back;
  type(document, 13, ' four');
  await written('one two three four');
  await shows(document, 'one two three four');
  expect(document.conflict()).toBeNull();
});

test('what the engine wrote just before it went is no change of somebody else', async () => {
  const document = await open('one');
  // With this emit silenced the window does not learn what was written, and its onDisk stays at
  // "one". Reopening with that old base must not look like a conflict.
  const silenced = vi.spyOn(window.workspace().docOnDisk, 'emit').mockReturnValue();
  type(document, 3, ' two');
  await vi.waitFor(() => expect(silenced).toHaveBeenCalled(), 20_000);
  await window.loseEngine();
  type(document, 7, ' three');
  await window.bringEngineBack();
  await written('one two three');
  expect(document.conflict()).toBeNull();
});

test('what is typed while the page is asked for finds its place in a text that changed, and editors follow at once', async () => {
  const document = await open('one 😀');
  await window.loseEngine();
  writeFileSync(window.file('Plan.md'), 'zero one 😀');
  let edited = document.content()!;
  // Runs in the same turn in which the new text takes over. An exclamation mark typed into the
  // text before it would be lost.
  document.onReplaced((content) => {
    edited = content;
    edited.text.insert(edited.text.length, '!');
  });
  await window.bringEngineBack();
  // The window still shows "one 😀" here, so 4 and 2 cover the emoji, which takes two units. Both
  // emoji share their first unit: a difference cut between units would tear the character apart.
  // The change to "one 😁 two" is carried behind "zero ", and then the listener adds its mark.
  edited.doc.transact(() => {
    edited.text.delete(4, 2);
    edited.text.insert(4, '😁 two');
  });
  await written('zero one 😁 two!');
});

test('text of a pane that closed during the outage can be read again, and is saved when the engine is back', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' two');
  await window.engine.releaseDocument(document);
  const again = window.engine.openDocument('Plan.md');
  await shows(again, 'one two');
  type(again, 7, ' three');
  // No pane shows the page when the engine returns, and yet its text has to reach the file.
  await window.engine.releaseDocument(again);
  await window.bringEngineBack();
  await written('one two three');
});

test('a page that is shown while the engine comes back is opened once, and all that is typed there arrives', async () => {
  let reading = Promise.resolve();
  // The variable is looked up at each call: the first connection gets its answer at once, the
  // second only after resolve(). That leaves time to open the page and type while the return is
  // unfinished.
  window = await openWindow({ 'action.waiting': () => reading.then(() => ({ waiting: [] })) });
  await window.engine.connect();
  await window.engine.createPage('Plan.md');
  await window.engine.writePage('Plan.md', 'one');
  await window.loseEngine();
  const { promise, resolve } = Promise.withResolvers<void>();
  reading = promise;
  const back = window.bringEngineBack();
  await vi.waitFor(() => window.engine.readPage('Plan.md'), 20_000);
  const document = window.engine.openDocument('Plan.md');
  await shows(document, 'one');
  type(document, 3, ' two');
  resolve();
  await back;
  let typed = 'one two';
  for (const word of [' three', ' four', ' five']) {
    type(document, typed.length, word);
    typed += word;
    // Gives up the turn between two words, so that messages can arrive in the midst of the typing.
    await new Promise((rested) => setTimeout(rested));
  }
  await written(typed);
  await shows(document, typed);
  await window.engine.releaseDocument(document);
  // One release must be enough. Had the page been opened twice, the engine would still list it.
  expect(window.workspace().openDocuments()).toEqual([]);
});

test('a page that changed meanwhile is never overwritten without a word', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' mine');
  writeFileSync(window.file('Plan.md'), 'theirs');
  await window.engine.releaseDocument(document);
  await window.bringEngineBack();
  // The page is closed, so there is no editor to show the conflict in; a message has to tell of
  // it.
  await vi.waitFor(() => expect(window.toasts).toMatchObject([{ kind: 'error' }]), 20_000);

  const again = window.engine.openDocument('Plan.md');
  await vi.waitFor(() => expect(again.conflict()).toEqual({ onDisk: 'theirs' }), 20_000);
  expect([shown(again), onDisk()]).toEqual(['one mine', 'theirs']);
  type(again, 8, '!');
  // Opens the page again with "theirs" as the base, which is what the conflict found on disk. The
  // engine then meets the file it expects and takes the text.
  await again.keepMine();
  await written('one mine!');
  await vi.waitFor(() => expect(again.conflict()).toBeNull(), 20_000);
});

test('the file can win, and a deleted page can come back', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' mine');
  rmSync(window.file('Plan.md'));
  await window.bringEngineBack();
  // wentMeanwhile is true because the first place told after an outage was "gone". There is no
  // conflict here, so keepMine asks the engine to put the page back.
  await vi.waitFor(() => expect([document.place(), document.wentMeanwhile()]).toEqual(['gone', true]), 20_000);
  await document.keepMine();
  await written('one mine');

  // The next outage needs "one mine" as its base; without this wait it could begin with an older
  // one.
  await vi.waitFor(() => expect(document.onDisk()).toBe('one mine'), 20_000);
  await window.loseEngine();
  type(document, 0, 'not ');
  writeFileSync(window.file('Plan.md'), 'theirs');
  await window.bringEngineBack();
  await vi.waitFor(() => expect(document.conflict()).toEqual({ onDisk: 'theirs' }), 20_000);
  // Opens without a seed and forgets the text from which typing would be carried over, so nothing
  // of "not one mine" gets into the new text.
  await document.loadFromDisk();
  await shows(document, 'theirs');
  expect(onDisk()).toBe('theirs');
});

test('what others write waits while a word is being composed, and is not lost when the engine goes', async () => {
  const document = await open('one');
  document.hold(true);
  type(document, 3, ' ni');
  await written('one ni');
  await window.engine.writePage('Plan.md', 'zero one ni');
  // Holding stops only what comes in. "hao" goes out at once, and the engine joins it with "zero
  // ", which the window does not show yet.
  type(document, 6, 'hao');
  await written('zero one nihao');
  expect(shown(document)).toBe('one nihao');
  document.hold(false);
  expect(shown(document)).toBe('zero one nihao');

  document.hold(true);
  await window.engine.writePage('Plan.md', 'zero one nihao!');
  // What was held is taken before the handle of the page is given up. In the other order the
  // messages would be passed over, since their docId would no longer fit.
  await window.loseEngine();
  expect(shown(document)).toBe('zero one nihao!');
});

test('a rename carries the open text along', async () => {
  const document = await open('one');
  await window.engine.renamePage('Plan.md', 'Goal.md');
  // The same object answers to the new name, so editors keep their text and their undo need not
  // start from another document.
  expect(window.engine.openDocument('Goal.md')).toBe(document);
  type(document, 3, ' two');
  await written('one two', 'Goal.md');
});

const until = (check: () => void) => vi.waitFor(check, 20_000);
const told = (): Toast[] => window.toasts;

test('a page whose text stands in the trash is left, and one that was typed in stays until it is put back', async () => {
  const document = await open('one');
  const left = vi.fn(() => void window.engine.releaseDocument(document));
  window.engine.addPathLifecycleListener({ removed: left });
  rmSync(window.file('Plan.md'));
  await window.workspace().ingestExternalDelete('Plan.md');
  await until(() => expect(told()).toMatchObject([{ message: '“Plan” was deleted or moved outside the app.' }]));
  const restore = told()[0]!.action!;
  await until(() => expect(restore.settled!()).toBe(false));
  restore.run();
  await written('one');
  await until(() => expect(restore.settled!()).toBe(true));

  const again = window.engine.openDocument('Plan.md');
  await shows(again, 'one');
  rmSync(window.file('Plan.md'));
  type(again, 3, ' two');
  await until(() => expect(again.place()).toBe('gone'));
  // Both counts come from the first deletion. The second may add nothing, because " two" was typed
  // into the page.
  expect([left.mock.calls.length, told().length]).toEqual([1, 1]);
  await again.keepMine();
  await written('one two');
  await until(() => expect(again.place()).toBe('here'));
});

test('a page that goes while somebody writes in it stays under their hands, also when all of it was saved', async () => {
  const document = await open('one');
  const left = vi.fn();
  window.engine.addPathLifecycleListener({ removed: left });
  // However long this machine takes, it is a moment ago.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now());
  // The clock stands still, so this key stays younger than the 2000 ms of HANDS_MS even after
  // onDisk has caught up. Being saved alone must not take the page away.
  type(document, 3, ' two');
  await until(() => expect(document.onDisk()).toBe('one two'));
  await window.workspace().pageDelete('Plan.md', { kind: 'agent', id: 'agt_scout' });
  await until(() => expect(document.place()).toBe('gone'));
  clock.mockRestore();
  expect(left).not.toHaveBeenCalled();
  type(document, 7, ' three');
  await document.keepMine();
  await written('one two three');
});

test('a page that is closed and shown again at once keeps on this device what no file has', async () => {
  const document = await open('one');
  rmSync(window.file('Plan.md'));
  type(document, 3, ' two');
  await until(() => expect(document.place()).toBe('gone'));
  // Not awaited: the page is asked for again while its closing is still under way. The file is
  // gone, so the unsaved text has to pass from the one to the other.
  const closed = window.engine.releaseDocument(document);
  const again = window.engine.openDocument('Plan.md');
  await closed;
  await shows(again, 'one two');
  await until(() => expect(again.place()).toBe('gone'));
  await until(() => expect([...window.ground.texts.values()]).toMatchObject([{ name: 'Plan.md', text: 'one two' }]));
  await again.keepMine();
  await written('one two');
  // The device lets go of its copy once the file has the text.
  await until(() => expect(window.ground.texts.size).toBe(0));
});

test('nothing is said of a page that the person deletes in this window', async () => {
  const document = await open('one');
  window.engine.addPathLifecycleListener({ removed: () => void window.engine.releaseDocument(document) });
  await window.engine.deletePage('Plan.md');
  // There is nothing to wait for when nothing should happen, so half a second gives a late message
  // time to appear. The entry in the trash then shows that the deletion did take place.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(told()).toEqual([]);
  expect(window.engine.trash()).toHaveLength(1);
});

// The second value is typed before the page closes; the third is what the device must hold while
// the folder is away.
test.each([
  ['all saved', '', []],
  ['unsaved', ' two', ['one two']],
])('a page that closes, %s, while another pane opens it leaves no old text on the device', async (_, typed, waits) => {
  const document = await open('one');
  const folder = window.file('');
  type(document, 3, typed);
  const left = window.engine.releaseDocument(document);
  const again = window.engine.openDocument('Plan.md');
  // The folder goes before closing and opening have finished, so " two" finds no file to be
  // written to and has to wait on the device.
  renameSync(folder, `${folder}-away`);
  await left;
  await shows(again, `one${typed}`);
  const kept = () => Array.from(window.ground.texts.values(), ({ text }) => text);
  await vi.waitFor(() => expect(kept()).toEqual(waits), 20_000);
  renameSync(`${folder}-away`, folder);
  await written(`one${typed}`);
  await vi.waitFor(() => expect(kept()).toEqual([]), 20_000);
});

test('an editor goes where another program renamed its page', async () => {
  const document = await open('one');
  window.engine.openPage('Plan.md');
  renameSync(window.file('Plan.md'), window.file('Goal.md'));
  // Only the new name is reported. That Plan.md has become Goal.md must be found out from this,
  // and both the document and the open path must follow.
  await window.workspace().ingestExternalChange('Goal.md', 'create');
  await until(() => expect([document.path, window.engine.openPath()]).toEqual(['Goal.md', 'Goal.md']));
  type(document, 3, ' two');
  await written('one two', 'Goal.md');
});

test('what was typed while the engine was away outlives the window, and is saved without being opened', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' two');
  await window.leave();
  expect([...window.ground.texts.values()]).toMatchObject([{ kind: 'page', name: 'Plan.md', text: 'one two' }]);
  // A second window over the same ground, as after a restart. The test never opens the page in it:
  // connecting alone must bring the text to its file.
  window = await openWindow({}, window.ground);
  await window.engine.connect();
  await written('one two');
  await until(() => expect(window.ground.texts.size).toBe(0));
  expect(told()).toEqual([]);
});

test('what was typed while the page was asked for is there once, though the device still keeps it from before', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' two');
  await window.bringEngineBack();
  type(document, 7, ' three');
  window.page.dispatchEvent(new Event('pagehide'));
  // A copy, since the map itself changes as the text gets saved. It holds the device as it was
  // before " four".
  const texts = structuredClone(window.ground.texts);
  await written('one two three');
  type(document, 13, ' four');
  await written('one two three four');
  await window.leave();
  // Begins with the older copy while the file already says "one two three four". The kept text
  // grew from the same document, so offering it again may neither double a word nor take " four"
  // back.
  window = await openWindow({}, { ...window.ground, texts });
  await window.engine.connect();
  await until(() => expect(texts.size).toBe(0));
  expect([onDisk(), told()]).toEqual(['one two three four', []]);
});

test('a text that waits on this device is shown when its page is opened, beside a file that changed', async () => {
  const document = await open('one');
  await window.loseEngine();
  type(document, 3, ' mine');
  await window.leave();
  writeFileSync(window.file('Plan.md'), 'theirs');
  window = await openWindow({}, window.ground);
  await window.engine.connect();
  const again = window.engine.openDocument('Plan.md');
  await until(() => expect(again.conflict()).toEqual({ onDisk: 'theirs' }));
  expect(shown(again)).toBe('one mine');
  // Choosing the file also gives up the kept text; otherwise it would be offered again at the next
  // start.
  await again.loadFromDisk();
  await shows(again, 'theirs');
  await until(() => expect(window.ground.texts.size).toBe(0));
});

test('a text that its folder does not take is kept on this device within two seconds', async () => {
  const document = await open('one');
  const { shadows } = window.workspace();
  const full = vi.spyOn(shadows, 'saveState').mockRejectedValue(Object.assign(new Error('full'), { code: 'ENOSPC' }));
  const quiet = vi.spyOn(console, 'error').mockReturnValue();
  // Now neither the folder nor the device takes the text, which is what isNowhere tells.
  window.ground.isFull = true;
  type(document, 3, ' tw');
  await until(() => expect(document.place()).toBe('full'));
  await until(() => expect(window.engine.isNowhere(document)).toBe(true));
  window.ground.isFull = false;
  // One more change, made after the device has room again, gets the whole "one two" kept and not
  // just the last letter.
  type(document, 6, 'o');
  await until(() => expect(window.engine.isNowhere(document)).toBe(false));
  await until(() => expect([...window.ground.texts.values()]).toMatchObject([{ text: 'one two' }]));
  full.mockRestore();
  // Without a conflict this sends "put-back", and the text is written now that saving works. Only
  // then may the device drop its copy.
  await document.keepMine();
  await written('one two');
  await until(() => expect([document.place(), window.ground.texts.size]).toEqual(['here', 0]));
  quiet.mockRestore();
});
