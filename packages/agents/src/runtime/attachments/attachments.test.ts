/*
 * Runs uploads and mentions through storage, resolving and download against a real workplace, and
 * checks the exact words that the model gets. Most tests store files or write pages first, then
 * resolve a user message made of their parts; the last one sends a whole message through a run and
 * looks at the request. The place and the list of warnings are shared variables that the tests set
 * themselves, and the place is closed after each test.
 */
import { cvlAssetUrl, type ThreadMessage } from '@corvelane/protocol';
import { serializeCanvas, emptyCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { cvlAttachmentUrl } from '@corvelane/protocol/model/threads/attachments';
import { afterEach, expect, test } from 'vitest';
import { openWorkplace, type Workplace } from '../test/workplace.ts';
import { downloadFor } from './download.ts';
import { resolveFileParts } from './resolve.ts';
import type { FileSource } from './turn-file.ts';
import { mentionPart, storeUploads } from './uploads.ts';

let place: Workplace;
afterEach(() => place.close());

/**
 * Page writes need an actor, and any user will do.
 */
const ada = { kind: 'user', id: 'ada' } as const;
const bytes = (text: string): Uint8Array => new TextEncoder().encode(text);
const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
/**
 * The cast lets the element leave out the fields that do not matter here. Only "Plan" should reach
 * the model.
 */
const canvas = serializeCanvas({
  ...emptyCanvas(),
  elements: [{ id: 'a', type: 'text', text: 'Plan', version: 1, versionNonce: 1 }],
} as never);

let warnings: string[];
/**
 * Each call makes a new `resolved` map and a new set of folders, so it stands for a new turn. A
 * test about one turn has to keep the source and pass it again.
 */
const source = (more: Partial<FileSource> = {}): FileSource => ({
  engine: place.client,
  store: place.store,
  threadId: 'thread',
  resolved: new Map(),
  warn: (sentence) => void warnings.push(sentence),
  seenFolderNotes: new Set(),
  ...more,
});
const message = (...parts: object[]): ThreadMessage => ({ id: 'm', role: 'user', parts });
/**
 * Gives the text of each text part, and the whole part where a file was left as it is.
 */
async function given(from: FileSource, ...parts: object[]): Promise<unknown[]> {
  const [resolved] = await resolveFileParts(from, [message(...parts)]);
  return resolved!.parts.map((part) => (part as { text?: string }).text ?? part);
}

test('uploads are kept with the conversation, and the model reads what it can of them', async () => {
  place = await openWorkplace();
  warnings = [];
  const uploads = [
    { name: 'notes.txt', bytes: bytes('one\ntwo\n') },
    { name: 'x.png', bytes: PNG },
    { name: 'song.mp3', bytes: bytes('la') },
    { name: 'plan.excalidraw', bytes: bytes(canvas) },
  ];
  const stored = await storeUploads(source(), uploads);
  // Uploads are stored without their text, so the extracts exist only after this call.
  await stored.extractText();
  const { parts } = stored;
  const [notes, picture, song, plan] = parts;
  // Only notes.txt counts: the picture and the song have no extract, and the canvas is not sent to
  // the engine for one.
  expect(await place.store.listExtracts('thread')).toHaveLength(1);
  expect(picture!.mediaType).toBe('image/png');
  // With inputs known to be text alone, the picture turns into a line. The notes are 8 bytes, two
  // lines of three letters and a break each. For the canvas the length of the string equals its
  // bytes, as it is all ASCII.
  expect(await given(source({ inputs: ['text'] }), ...parts)).toEqual([
    `Attached file "notes.txt" (text/plain, 8 bytes). Complete content follows; read it again with ` +
      `read_file("${notes!.url}").\n--- attached file: notes.txt ---\none\ntwo\n`,
    '[Attached image "x.png" — this model cannot view images.]',
    '[Attached file "song.mp3" (audio/mpeg, 2 bytes) — there is no text to read.]',
    `Attached canvas "plan.excalidraw" (application/json, ${canvas.length.toLocaleString('en-US')} bytes). Its text ` +
      `elements follow; read it again with read_file("${plan!.url}").\n--- attached canvas: plan.excalidraw ---\nPlan`,
  ]);
  // Without known inputs the picture is passed on.
  expect(await given(source(), picture!)).toEqual([picture]);
  // `toEqual` ignores the undefined `mediaType` in the answer.
  expect(await downloadFor(source())([{ url: new URL(picture!.url) }])).toEqual([{ data: Buffer.from(PNG) }]);
  expect(song!.url).toMatch(/^cvl-attachment:\/\/thread\/[0-9a-f-]{36}\.mp3$/);
  expect(warnings).toEqual([]);

  const gone = {
    type: 'file',
    mediaType: 'text/plain',
    filename: 'a.txt',
    url: cvlAttachmentUrl('thread', 'gone.txt'),
  };
  // The same file id under another thread, which is refused before the store is asked.
  const elsewhere = { ...gone, url: cvlAttachmentUrl('other', 'gone.txt') };
  expect(await given(source(), gone, elsewhere)).toEqual([
    '[Attached file "a.txt" (text/plain) — it could not be read (not found).]',
    '[Attached file "a.txt" belongs to another conversation.]',
  ]);
  // The file of the other conversation gets a line for the model but no warning.
  expect(warnings).toEqual(['attachment "a.txt": not found (gone.txt)']);
});

test('a long text comes with its first page, and says where to go on', async () => {
  place = await openWorkplace();
  const { parts } = await storeUploads(source(), [
    { name: 'long.txt', bytes: bytes('12345678\n'.repeat(10_000)) },
    { name: 'wide.txt', bytes: bytes('x'.repeat(70_000)) },
  ]);
  const [long, wide] = (await given(source(), ...parts)) as string[];
  const rest = `read the rest with read_file("${parts[0]!.url}", start_line 6667)`;
  expect(long).toContain(`First 6,666 of 10,000 lines follow; ${rest}.\n`);
  expect(long!.endsWith(`\n\n…[the first 6,666 of 10,000 lines — ${rest}]`)).toBe(true);
  // The only line is itself cut, so there is no later line to start from and no `read_file` call
  // is offered.
  expect(wide).toContain('First 1 of 1 lines follow, line 1 cut at one page; the rest is not on this message.');
});

test('mentioned pages bring the notes of their folders, and each is read once a turn', async () => {
  place = await openWorkplace();
  warnings = [];
  await place.client['page.write']({
    path: 'Plans/Plans.md',
    markdown: '---\nagentNotes: Be brief.\n---\n',
    actor: ada,
  });
  await place.client['page.write']({ path: 'Plans/Q3.md', markdown: 'Grow.\n', actor: ada });
  // Kept for both reads below, because the second has to find what the first one resolved.
  const from = source();
  const mention = mentionPart('Plans/Q3.md');
  const text =
    'Workspace page "Plans/Q3.md" (text/markdown). Complete content follows; read it again with ' +
    'read_file("Plans/Q3.md").\n--- Plans/Q3.md ---\nGrow.\n\n\n' +
    'Notes for agents apply to Plans/ (from Plans/Plans.md):\nBe brief.';
  // The page ends in one line break and two more come before the notes, hence the three after
  // "Grow.".
  expect(await given(from, mention)).toEqual([text]);
  expect(from.seenFolderNotes).toEqual(new Set(['Plans']));
  await place.client['page.write']({ path: 'Plans/Q3.md', markdown: 'Shrink.\n', actor: ada });
  // The page has changed, yet the turn still gets the text of its first read.
  expect(await given(from, mention)).toEqual([text]);

  const memory = { ...mention, url: cvlAssetUrl('team:Agents/memory/agt_a/Secret.md') };
  expect(await given(source(), memory, mentionPart('Gone.md'))).toEqual([
    '[A mentioned memory page was left out — memory is reached through the memory tools.]',
    '[Mentioned file "Gone.md" (text/markdown) — it could not be read (unreadable).]',
  ]);
  // Only Gone.md warns. Leaving out a memory page is no failure.
  expect(warnings).toHaveLength(1);
});

test('a picture reaches the model as it is, and the conversation keeps only its address', async () => {
  place = await openWorkplace({ provider: 'anthropic' });
  const { run } = await place.say('What is this?', {
    attachments: [{ name: 'x.png', bytes: PNG }],
    contextPaths: ['Gone.md'],
  });
  // Uploads come first, then mentions, then what the person typed. The array must match in length
  // too, so an extra part would fail.
  expect(place.models.asked[0]!.body.messages[0].content).toMatchObject([
    { type: 'image', source: { media_type: 'image/png', data: Buffer.from(PNG).toString('base64') } },
    { type: 'text', text: expect.stringContaining('could not be read') },
    { type: 'text', text: 'What is this?' },
  ]);
  expect(run.warnings).toHaveLength(1);
  const [question] = await place.store.readMessages(run.threadId);
  // Resolving makes new messages, so the stored one still holds file parts and not their text.
  expect(question!.parts.map((part) => (part as { type: string }).type)).toEqual(['file', 'file', 'text']);
});
