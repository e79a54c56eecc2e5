const MODIFIERS = { mod: '⌘', ctrl: '⌃', alt: '⌥', shift: '⇧' };

const CHORD_GLYPHS: Readonly<Record<string, string>> = {
  ...MODIFIERS,
  enter: '↵',
  backspace: '⌫',
  escape: 'esc',
  arrowup: '↑',
  arrowdown: '↓',
  arrowleft: '←',
  arrowright: '→',
};

/** As shown beside a command: "⌘⇧F". */
export function formatChord(chord: string): string {
  const parts = chord.split('+');
  const key = parts.pop()!;
  const held = Object.entries(MODIFIERS).filter(([name]) => parts.includes(name));
  return held.map(([, glyph]) => glyph).join('') + (CHORD_GLYPHS[key] ?? key.toUpperCase());
}

/** While somebody types, a key alone is text, and Command and Backspace delete some. */
export const chordWorksInText = (chord: string): boolean => chord.startsWith('mod+') && chord !== 'mod+backspace';

export const isTextEntryTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable], .cm-editor') !== null;
