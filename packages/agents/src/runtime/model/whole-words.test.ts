/*
 * Checks which prefix of a growing text `wholeWords` releases, or null.
 */
import { expect, test } from 'vitest';
import { wholeWords } from './whole-words.ts';

/**
 * One more than the 200 characters searched back.
 */
const long = 'x'.repeat(201);
test.each([
  ['', null],
  ['Hel', null],
  ['Hello ', 'Hello '],
  ['Hello wor', 'Hello '],
  ['One\ntwo  three', 'One\ntwo  '],
  ['你好世界', '你好世界'],
  [long, long],
  [`One ${long}`, `One ${long}`],
])('of %j goes %j', (text, whole) => expect(wholeWords(text)).toBe(whole));
