/*
 * Checks that names are cleaned, cut, numbered and shortened as expected, and which skill keys are
 * accepted. Every cleaned name must also pass `isSafeFileName`, so cleaning it again changes
 * nothing.
 */
import { expect, test } from 'vitest';
import { documentBasename, isSafeFileName, safeFileName, uniqueFileName } from './names.ts';
import { skillKeyFrom, skillKeyProblem } from './skill-keys.ts';

// White space goes only beside a removed character, so "a  b" keeps both spaces. The long rows
// count bytes: ".md" leaves 252 of 255 for the stem, which is 126 times the two-byte "é". After
// 251 letters a four-byte sign no longer fits and is dropped whole.
test.each([
  ['a/b', 'a b'],
  ['a / b', 'a b'],
  ['a / < b', 'a b'],
  ['x\ty', 'x y'],
  ['a  b', 'a  b'],
  ['Report: Q1?.md', 'Report Q1.md'],
  ['[[Link]]', 'Link'],
  ['Plan [[draft]].md', 'Plan draft.md'],
  ['What? Why!', 'What Why!'],
  ['...hidden', 'hidden'],
  [' .. x', 'x'],
  ['.md', 'md'],
  ['a..md', 'a.md'],
  ['a.', 'a'],
  ['x.md ', 'x.md'],
  ['con.txt', 'con_.txt'],
  ['CON', 'CON_'],
  ['COM1.', 'COM1_'],
  ['lpt1.md', 'lpt1_.md'],
  ['com0', 'com0'],
  ['nul.tar.gz', 'nul.tar.gz'],
  [`${'a'.repeat(300)}.md`, `${'a'.repeat(252)}.md`],
  [`${'é'.repeat(200)}.md`, `${'é'.repeat(126)}.md`],
  [`${'a'.repeat(251)}😀.md`, `${'a'.repeat(251)}.md`],
  [`${'a'.repeat(250)}. b${'c'.repeat(10)}.md`, `${'a'.repeat(250)}.md`],
])('%j becomes %j', (name, safe) => {
  expect(safeFileName(name)).toBe(safe);
  expect(isSafeFileName(safe)).toBe(true);
});

// `safeFileName` throws on these, which `isSafeFileName` answers with false.
test.each(['', '.', '   ', '??', '[[]]', '. . .'])('nothing is left of %j', (name) => {
  expect(() => safeFileName(name)).toThrow(`name is empty once made safe: ${JSON.stringify(name)}`);
  expect(isSafeFileName(name)).toBe(false);
});

test('cleaning takes time linear in the length', () => {
  // The thread's own time, which does not grow while others have the processor.
  const started = process.threadCpuUsage();
  // The letters at both ends keep the long run inside the name, where trimming the ends cannot
  // reach it.
  for (const run of [' ', '.', '. ', '[']) safeFileName(`a${run.repeat(500_000)}b`);
  // The usage is in microseconds, so the limit is two seconds for all four runs together.
  expect(process.threadCpuUsage(started).user / 1000).toBeLessThan(2000);
});

test('a taken name gets the first free number, whatever its letter case', () => {
  expect(uniqueFileName('Plan', ['plan', 'PLAN 2'])).toBe('Plan 3');
  expect(uniqueFileName('Plan', [])).toBe('Plan');
});

test('only documents lose their extension', () => {
  expect(['team:Agents/Scout.md', 'Boards/Map.excalidraw', 'a/b.pdf', 'a/X.MD'].map(documentBasename)).toEqual([
    'Scout',
    'Map',
    'b.pdf',
    'X.MD',
  ]);
});

// Unlike in a link's slug, an accented letter is dropped and not reduced to its base: "caf", not
// "cafe". "aux" has the right form and is refused only as a reserved name.
test('skill keys', () => {
  expect(skillKeyFrom('  My Skill!! ')).toBe('my-skill');
  expect(skillKeyFrom('Café Notes')).toBe('caf-notes');
  for (const key of ['my--skill', 'My-skill', '-a']) {
    expect(skillKeyProblem(key)).toBe('A key is lowercase letters and digits, joined by single dashes.');
  }
  expect(skillKeyProblem('aux')).toBe('“aux” is a reserved name on Windows, and the workspace syncs there.');
  expect(skillKeyProblem('weekly-report-2')).toBeUndefined();
});
