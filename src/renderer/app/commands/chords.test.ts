import { expect, test } from 'vitest';
import { BUILT_IN_COMMANDS } from './built-in-commands.ts';
import { chordWorksInText, formatChord } from './chords.ts';

test.each([
  ['mod+shift+m', '⌘⇧M', true],
  ['f2', 'F2', false],
  ['mod+backspace', '⌘⌫', false],
  ['mod+alt+arrowleft', '⌘⌥←', true],
])('%s is shown as %s', (chord, shown, inText) =>
  expect([formatChord(chord), chordWorksInText(chord)]).toEqual([shown, inText]),
);

test('modifiers are shown in one order', () => expect(formatChord('alt+mod+arrowleft')).toBe('⌘⌥←'));

test('each command has its own id and keys', () => {
  const chords = BUILT_IN_COMMANDS.flatMap((command) => ('chord' in command ? [command.chord] : []));
  const ids = BUILT_IN_COMMANDS.map(({ id }) => id);
  expect([new Set(ids).size, new Set(chords).size]).toEqual([ids.length, chords.length]);
});
