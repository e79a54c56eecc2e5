import { expect, test } from 'vitest';
import { BUILT_IN_COMMANDS } from './built-in-commands.ts';
import { chordOf, chordWorksInText, formatChord } from './chords.ts';

const nothingHeld = { metaKey: false, ctrlKey: false, altKey: false, shiftKey: false };

test.each([
  [{ key: 'M', ctrlKey: true, shiftKey: true }, 'mod+shift+m', '⌘⇧M', true],
  [{ key: 'F2' }, 'f2', 'F2', false],
  [{ key: 'Backspace', metaKey: true }, 'mod+backspace', '⌘⌫', false],
  [{ key: 'ArrowLeft', metaKey: true, altKey: true }, 'mod+alt+arrowleft', '⌘⌥←', true],
  [{ key: '\\', ctrlKey: true }, 'mod+\\', '⌘\\', true],
])('%j: %s, shown as %s', (press, chord, shown, inText) => {
  expect([chordOf({ ...nothingHeld, ...press }), formatChord(chord), chordWorksInText(chord)]).toEqual([
    chord,
    shown,
    inText,
  ]);
});

test('modifiers are shown in one order', () => expect(formatChord('alt+mod+arrowleft')).toBe('⌘⌥←'));

test('each command has its own id and keys', () => {
  const chords = BUILT_IN_COMMANDS.flatMap((command) => ('chord' in command ? [command.chord] : []));
  const ids = BUILT_IN_COMMANDS.map(({ id }) => id);
  expect([new Set(ids).size, new Set(chords).size]).toEqual([ids.length, chords.length]);
});
