/*
 * Feeds canonicalResource paths that have one accepted form and paths that must give null.
 */
import { expect, it } from 'vitest';
import { canonicalResource } from './canonical-resource.ts';

it.each([
  ['notes/', 'notes'],
  ['Notes/A.md', 'Notes/A.md'],
  ['cafe\u0301.md', 'caf\u00e9.md'],
  ['.corvelane-notes/a', '.corvelane-notes/a'],
])('takes %j as %j', (path, expected) => expect(canonicalResource(path)).toBe(expected));

// "a//" loses only one slash, so an empty segment remains and refuses it.
it.each([
  '',
  '/',
  '/a',
  'C:/a',
  'notes//a',
  'a//',
  './a',
  'a/./b',
  'a/../b',
  'a\\b',
  'a\tb',
  'Team:Agents/x.md',
  'USER:x',
  '.Corvelane/x',
  '.corvelane',
])('refuses %j', (path) => expect(canonicalResource(path)).toBeNull());
