/*
 * Checks that a stripped script is kept on disk and read from there, and that an unusable folder
 * still gives a result.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { withoutTypes } from './without-types.ts';

/**
 * Stripping leaves spaces where the types stood.
 */
const tight = (script: string): string => script.replaceAll(' ', '');

test('a source is read once, and anew when it has changed', () => {
  const folder = mkdtempSync(join(tmpdir(), 'types-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  expect(tight(withoutTypes('a as 1', folder))).toBe('a');
  // The folder holds one file so far, the result for `a as 1`; changed text coming back proves
  // that it is read.
  writeFileSync(join(folder, readdirSync(folder)[0]!), 'kept');
  expect(withoutTypes('a as 1', folder)).toBe('kept');
  expect(tight(withoutTypes('b as 1', folder))).toBe('b');
});

test('a folder that takes nothing only costs time', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  expect(tight(withoutTypes('a as 1', join(tmpdir(), 'no', 'such', 'folder')))).toBe('a');
});
