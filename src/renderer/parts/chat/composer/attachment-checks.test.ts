import { expect, test } from 'vitest';
import { fileRefusal, type ReadingModel, unreadableFilesNote } from './attachment-checks.ts';

const MB = 1024 * 1024;
const file = (name: string, size = 1, type = ''): File => ({ name, size, type, lastModified: 1 }) as File;
const anything: ReadingModel = { label: 'Meridian', inputs: null };
const textOnly: ReadingModel = { label: 'Meridian', inputs: ['text'] };

test.each([
  [file('a.png', 40 * MB), anything, '"a.png" is over 32 MB. Attach a smaller file.'],
  [file('a.zip', 40 * MB), anything, null],
  [file('lamp', 40 * MB, 'image/png'), anything, null],
  [file('a.csv', 101 * MB), anything, '"a.csv" is over 100 MB. Attach a smaller file.'],
  [file('held.txt'), anything, '"held.txt" is already attached.'],
  [file('held.txt', 2), anything, null],
  [file('a.png'), anything, null],
  [file('a.png'), textOnly, 'Meridian cannot view images. Pick another model or remove the file.'],
  [file('a.pdf'), textOnly, 'Meridian cannot read PDFs. Pick another model or remove the file.'],
])('%o', (added, model, refusal) => {
  expect(fileRefusal(added, [file('held.txt')], model)).toBe(refusal);
});

test('files that the next model cannot read hold the message back', () => {
  expect(unreadableFilesNote([], textOnly)).toBeNull();
  expect(unreadableFilesNote(['a.png'], textOnly)).toMatch(/cannot read "a.png"\. .* remove it\.$/);
  expect(unreadableFilesNote(['a.png', 'b.pdf'], textOnly)).toMatch(/"a.png", "b.pdf"\. .* remove them\.$/);
});
