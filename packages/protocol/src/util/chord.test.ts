/*
 * Checks `chordOf` with key presses as keyboards of several scripts report them.
 */
import { expect, test } from 'vitest';
import { chordOf } from './chord.ts';

/**
 * Spread under each row's press, so a modifier that the row leaves out counts as not held.
 */
const nothingHeld = { metaKey: false, ctrlKey: false, altKey: false, shiftKey: false };

// "б" is no Latin sign, so its key code 188 decides and gives ",". "ö" is Latin and keeps its own
// name, although code 192 would stand for "`".
test.each([
  ['a key alone', { key: 'F2', keyCode: 113 }, 'f2'],
  ['capitals', { key: 'M', keyCode: 77, ctrlKey: true, shiftKey: true }, 'mod+shift+m'],
  ['an arrow', { key: 'ArrowLeft', keyCode: 37, metaKey: true, altKey: true }, 'mod+alt+arrowleft'],
  ['a mark', { key: '\\', keyCode: 220, ctrlKey: true }, 'mod+\\'],
  ['Russian', { key: 'С', keyCode: 67, ctrlKey: true, shiftKey: true }, 'mod+shift+c'],
  ['Greek', { key: 'ψ', keyCode: 67, ctrlKey: true }, 'mod+c'],
  ['a mark where Russian has a letter', { key: 'б', keyCode: 188, ctrlKey: true }, 'mod+,'],
  ['a Persian digit', { key: '۱', keyCode: 49, ctrlKey: true }, 'mod+1'],
  ['a Latin letter in the place of a mark', { key: 'ö', keyCode: 192, ctrlKey: true }, 'mod+ö'],
  ['a French keyboard, whose letters lie elsewhere', { key: 'a', keyCode: 65, ctrlKey: true }, 'mod+a'],
])('%s: %j is %s', (_, press, chord) => expect(chordOf({ ...nothingHeld, ...press })).toBe(chord));
