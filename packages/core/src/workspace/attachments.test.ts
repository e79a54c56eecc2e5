/*
 * Checks with tables of inputs and results where an attachment goes, what it is called and how a
 * page links to it.
 */
import { expect, test } from 'vitest';
import { attachmentFolder, relativeLink, safeAttachmentName, uniqueAttachmentName } from './attachments.ts';

// "//" is empty once its slashes are stripped, so the default name steps in. "same" and "root" pay
// no heed to the path.
test.each([
  ['notes/p.md', 'subfolder', 'attachments', 'notes/attachments'],
  ['notes/p.md', 'subfolder', '//', 'notes/attachments'],
  ['notes/p.md', 'subfolder', '/img/', 'notes/img'],
  ['notes/p.md', 'same', '', 'notes'],
  ['notes/p.md', 'folder', '/Assets/', 'Assets'],
  ['notes/p.md', 'root', 'x', ''],
  ['p.md', 'subfolder', 'attachments', 'attachments'],
] as const)('what is attached to %s goes into %s %s: %s', (page, location, path, folder) => {
  expect(attachmentFolder(page, { location, path })).toBe(folder);
});

// The limit of 12 for an extension counts its dot. In the last row the cut at 80 splits the
// plant's surrogate pair, and the half left over is dropped, which leaves 79 letters.
test.each([
  ['Screenshot 2024 at  9.PNG', 'Screenshot-2024-at-9.png'],
  ['???.png', 'attachment.png'],
  ['con.txt', 'con_.txt'],
  ['.env', 'env'],
  ['a.png. ', 'a.png'],
  ['a.b/c', 'a.b-c'],
  ['../../x.md', 'x.md'],
  ['a\u0000b.p\u0000', 'a-b.p-'],
  [`${'a'.repeat(100)}.abcdefghijklmnopqrst`, `${'a'.repeat(80)}.abcdefghijk`],
  [`${'a'.repeat(79)}🌱.png`, `${'a'.repeat(79)}.png`],
])('%j becomes %j', (name, safe) => expect(safeAttachmentName(name)).toBe(safe));

test('a taken name gets a number, and at last the time', () => {
  const taken = new Set(['a.png', 'a 2.png']);
  expect(uniqueAttachmentName('a.png', (name) => taken.has(name))).toBe('a 3.png');
  // When every candidate is taken the last one is returned unchecked: the name with a time in
  // milliseconds.
  expect(uniqueAttachmentName('a.png', () => true)).toMatch(/^a \d{13}\.png$/);
});

test.each([
  ['notes/p.md', 'notes/attachments/x.png', 'attachments/x.png'],
  ['a/b/p.md', 'c/x.png', '../../c/x.png'],
  ['p.md', 'x.png', 'x.png'],
  ['a/p.md', 'a/p.md', 'p.md'],
  ['team:p.md', 'team:a/x.png', 'a/x.png'],
])('from %s to %s: %s', (page, target, link) => expect(relativeLink(page, target)).toBe(link));
