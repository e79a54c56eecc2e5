/*
 * Checks that a free path stays as it is and a taken one gets the next number from 2, before the
 * extension if there is one.
 */
import { expect, test } from 'vitest';
import { freePath } from './free-names.ts';

test.each([
  ['Notes/Plan.md', ['Notes/Plan.md', 'Notes/Plan 2.md'], 'Notes/Plan 3.md'],
  ['Notes/README', ['Notes/README'], 'Notes/README 2'],
  ['Plans.old/notes', ['Plans.old/notes'], 'Plans.old/notes 2'],
  ['a/.env', ['a/.env'], 'a/.env 2'],
  ['new.md', [], 'new.md'],
])('beside %s when %j are taken: %s', async (wanted, taken, free) => {
  expect(await freePath(wanted, async (path) => taken.includes(path))).toBe(free);
});
