/*
 * Checks first how a page of text is cut and labelled, then how the file tools behave against one
 * real workplace on disk. The workplace is opened once and shared by the tests, so each of them
 * works on file names of its own. Tests often change a file behind the tools, through the disk or
 * as a user, and then look at both the tool's answer and the stored bytes. Steps within a test
 * build on each other and can't be reordered.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../../runtime/test/workplace.ts';
import { KnownTexts } from '../reach/known-texts.ts';
import { toolsAt } from '../test/tools-at.ts';
import { filePage, resultPage } from './file-page.ts';

const three = 'a\nb\nc\n';
/**
 * Longer than the 60,000 characters of a page and without a line end, so the page has to cut
 * inside the line.
 */
const long = 'x'.repeat(70_000);
const GO_ON = 'Do not write this back with write_file; change the file with edit_file.';

// Each row gives the text, the range, the expected answer and `partial`. A range that starts late
// but reaches the end is not partial, and undefined stands for an answer that shows no lines at
// all.
test.each([
  [three, {}, three, false],
  [three, { from: 2 }, 'b\nc\n\nLines 2-3 of 3.', false],
  [three, { from: 4 }, 'f has 3 lines.', undefined],
  [three, { to: 2 }, `a\nb\n\nPartial read: lines 1-2 of 3. Continue with start_line=3. ${GO_ON}`, true],
  [three, { numbered: true, from: 3 }, '3\tc\n\nLines 3-3 of 3.', false],
  ['', {}, '', false],
  ['', { from: 1 }, 'f has 0 lines.', undefined],
  [
    long,
    {},
    `${long.slice(0, 60_000)}\n\nPartial read: lines 1-1 of 1. Line 1 is longer than one page and comes cut at 60000 characters. ${GO_ON}`,
    true,
  ],
])('a page of a text (%#)', (text, range, shown, partial) => {
  expect(filePage(text, 'f', range)).toEqual({ text: shown, ...(partial !== undefined && { partial }) });
});

test('numbers count against the length of a page, and a stored result names its lines', () => {
  // Two lines of 30,000 characters with their line ends fill a page of 60,000 exactly. The numbers
  // "1\t" and "2\t" add four more, so the numbered form has to leave the second line for the next
  // page.
  const text = `${'y'.repeat(29_999)}\n`.repeat(2);
  expect(resultPage(text, 'r')).toEqual({ text, partial: false });
  expect(resultPage(text, 'r', { numbered: true }).text).toMatch(/\n\nLines 1-1 of 2\. Continue with start_line=2\.$/);
});

let place: Workplace;
beforeAll(async () => {
  place = await openWorkplace();
  // The folder `Sub` is there for the test that tries to read and delete a folder as if it were a
  // file.
  await mkdir(join(place.root, 'Data/Sub'), { recursive: true });
});
afterAll(() => place.close());

/**
 * Tools name files relative to `Data`, so "Log.txt" in a tool call is Data/Log.txt on disk.
 */
const at = (path: string): string => join(place.root, 'Data', path);
const trusted = { persona: { trusted: true } };

test('what was read in part is not replaced whole', async () => {
  // 250,000 characters, far more than one page, so the first read can only be partial.
  await writeFile(at('Log.txt'), 'line\n'.repeat(50_000));
  const { use, context } = toolsAt(place, trusted);
  const write = () => use('write_file', { path: 'Log.txt', content: 'short' });
  await use('read_file', { path: 'Log.txt' });
  expect(await write()).toMatch(/was read in part this conversation/);
  // Its last page lacks what reading leaves out of so long a file.
  expect(await use('read_file', { path: 'Log.txt', start_line: 39_999 })).toContain('…[truncated]');
  // Reading the last page does not lift the mark, because the end of the file was left out of what
  // was shown.
  expect(context.partialReads).toEqual(new Set(['Log.txt']));
  // Appending takes nothing away, so it is allowed in spite of the partial read.
  await use('write_file', { path: 'Log.txt', content: 'the end\n', append: true });
  // "line" stands 50,000 times, but followed by "the end" only once. The match lies beyond what
  // reading shows, so the edit must work on the full text; it uses up one "line" and leaves
  // 49,999.
  expect(await use('edit_file', { path: 'Log.txt', old_text: 'line\nthe end', new_text: 'END' })).toMatch(/^Edited/);
  expect(await readFile(at('Log.txt'), 'utf8')).toBe(`${'line\n'.repeat(49_999)}END\n`);
});

test('an agent that replaces a file takes nothing away that it has not seen', async () => {
  // Writes as a user, so the change comes from outside the agent's conversation.
  const type = (markdown: string) =>
    place.client['page.write']({ path: 'Standup.md', markdown, actor: { kind: 'user', id: 'ada' } });
  await type('# Standup\nGateway');
  const { use, context } = toolsAt(place, trusted);
  const write = (content: string, tools = { use }) => tools.use('write_file', { path: 'Standup.md', content });
  const STALE = 'The file changed since you read it. Read Standup.md again, then retry.';

  await use('read_file', { path: 'Standup.md' });
  await type('# Standup\nGateway\nThe printer');
  // The line about the printer came after the read, and the new text would drop it unseen.
  expect(await write('# Monday\n')).toBe(STALE);
  await use('read_file', { path: 'Standup.md' });
  // Whoever types does not stop for it.
  await type('# Standup\nGateway\nThe printer is broken');
  // The agent's text still has "The printer", the line the user went on typing in, so the write
  // goes through and " is broken" is carried over into it.
  expect(await write('# Monday\nThe printer')).toMatch(/^Wrote/);
  expect(await readFile(at('Standup.md'), 'utf8')).toBe('# Monday\nThe printer is broken');
  // The words carried over were never shown to the agent, so it has to read again before the next
  // replacement.
  expect(await write('# Tuesday\n')).toBe(STALE);

  await use('read_file', { path: 'Standup.md' });
  await use('edit_file', { path: 'Standup.md', old_text: 'Monday', new_text: 'Tuesday' });
  // A new turn knows earlier texts only by the digests of the first context. Each call builds a
  // separate `KnownTexts`, so what one such turn writes stays unknown to the next.
  const nextTurn = () => toolsAt(place, { ...trusted, knownTexts: new KnownTexts(context.knownTexts.digests()) });
  expect(await write('# Tuesday\n', nextTurn())).toMatch(/^Wrote/);
  // The write just before was made by another turn. The digests still describe the text before it,
  // so this one is refused.
  expect(await write('# Wednesday\n', nextTurn())).toBe(STALE);
});

test('an agent replaces its own file also when that is too long to be read whole', async () => {
  const { use } = toolsAt(place, trusted);
  // The second round replaces the first one's file without any read, which works because the agent
  // wrote that text itself.
  for (const day of ['Monday', 'Tuesday']) {
    const content = `${day},1\n`.repeat(150_000);
    // oxlint-disable-next-line no-await-in-loop
    expect(await use('write_file', { path: 'Long.csv', content })).toMatch(/^Wrote/);
  }
  // Now the content comes from outside, so having written the file earlier no longer counts.
  await writeFile(at('Long.csv'), 'b,2\n'.repeat(300_000));
  expect(await use('write_file', { path: 'Long.csv', content: 'c' })).toMatch(/^The file changed/);
});

test('an edit keeps what other programs need', async () => {
  // The byte order mark at the start must survive an edit that never mentions it.
  await writeFile(at('Table.csv'), '\uFEFFa,b\n');
  // In Latin-1 "é" is a single byte that is not valid UTF-8 here. The edit must find it, and write
  // "ü" back in the same encoding.
  await writeFile(at('Latin.csv'), Buffer.from('caf\u00e9,1\n', 'latin1'));
  const { use } = toolsAt(place, trusted);
  await use('edit_file', { path: 'Table.csv', old_text: 'b', new_text: 'c' });
  expect(await readFile(at('Table.csv'), 'utf8')).toBe('\uFEFFa,c\n');
  await use('edit_file', { path: 'Latin.csv', old_text: '\u00e9,1', new_text: '\u00e9,\u00fc' });
  expect(await readFile(at('Latin.csv'), 'latin1')).toBe('caf\u00e9,\u00fc\n');
  // Reading a folder throws, while deleting one answers with a plain text.
  await expect(use('read_file', { path: 'Sub' })).rejects.toThrow('Sub is a folder. list_files shows what is in it.');
  expect(await use('delete_file', { path: 'Sub' })).toBe('Sub is a folder. delete_file deletes one file at a time.');
  await expect(use('read_file', { path: 'None.md' })).rejects.toThrow('file not found: None.md');
});

test('an exact text is replaced only where it stands once', async () => {
  await writeFile(at('Three.md'), 'aaa');
  const { use } = toolsAt(place, trusted);
  const edit = (old_text: string) => use('edit_file', { path: 'Three.md', old_text, new_text: 'b' });
  // The two matches in "aaa" overlap, at the first and the second character, and still count as a
  // repetition.
  expect(await edit('aa')).toMatch(/^That text appears more than once in Three\.md\./);
  expect(await edit('c')).toBe('No match in Three.md. Read the file and copy the text exactly.');
});

test('lines are copied between files', async () => {
  await writeFile(at('From.md'), '1\n2\n3\n');
  await writeFile(at('To.md'), 'a\nb\n');
  await writeFile(at('Empty.md'), '');
  const { use } = toolsAt(place, trusted);
  const copy = (input: object) => use('copy_lines', { from: 'From.md', to: 'To.md', ...input });
  // The refused copies come first and must leave To.md untouched, since the later check expects
  // its two original lines below the inserted ones.
  expect(await copy({ insert_after_line: 3 })).toBe('To.md has 2 lines.');
  expect(await copy({ start_line: 4 })).toBe('From.md has 3 lines.');
  expect(await copy({ start_line: 3, end_line: 2 })).toBe('end_line must not be below start_line.');
  expect(await copy({ from: 'Empty.md' })).toBe('Empty.md is empty; nothing to copy.');
  expect(await copy({ start_line: 2, insert_after_line: 0 })).toMatch(/^Copied lines 2-3 of From\.md to To\.md \(/);
  expect(await readFile(at('To.md'), 'utf8')).toBe('2\n3\na\nb\n');
  await copy({ to: 'New.md', end_line: 1 });
  // A part of a file is copied without its last line end, so the new file holds just "1".
  expect(await readFile(at('New.md'), 'utf8')).toBe('1');
});

test('results and attachments are read by their addresses, and only those of this conversation', async () => {
  const { use } = toolsAt(place, {
    readResult: async (id) => (id === 'call_1' ? 'stored' : null),
    readAttachmentText: async (id) => (id === 'f.txt' ? { text: 'attached' } : { failure: 'unsupported' }),
  });
  const read = (path: string) => use('read_file', { path });
  expect(await read('result://call_1')).toBe('stored');
  // The rest of the address is looked up as an id, not followed as a path.
  expect(await read('result://../meta')).toBe('No stored result ../meta in this conversation.');
  expect(await read('cvl-attachment://thread/f.txt')).toBe('attached');
  expect(await read('cvl-attachment://thread/f.mp4')).toContain('has no text to read.');
  // The reader above would return text for f.txt, so the refusal has to come from the thread named
  // in the address.
  expect(await read('cvl-attachment://other/f.txt')).toContain('No attachment ');
});

test("a folder's notes are told once in a conversation", async () => {
  const markdown = '---\nagentNotes: Write in verse.\n---\n';
  const actor = { kind: 'user' as const, id: 'ada' };
  await place.client['page.write']({ path: 'Poems/Poems.md', markdown, actor });
  const { use } = toolsAt(place);
  const first = await use('write_file', { path: 'Poems/Rose.md', content: 'Red' });
  expect(first).toContain('\n\nNotes for agents apply to Poems/ (from Poems/Poems.md):\nWrite in verse.');
  // The exact match proves that the notes are not told a second time.
  expect(await use('list_files', { prefix: 'Poems/' })).toBe('Poems/\nPoems/Poems.md');
});
