/**
 * Translates accelerator strings into the chord that a key press is matched with and the label
 * that a menu row shows, using one table for named keys and one for modifiers.
 */
const KEYS: Readonly<Record<string, [chord: string, glyph: string]>> = {
  return: ['enter', '↵'],
  backspace: ['backspace', '⌫'],
  escape: ['escape', 'esc'],
  left: ['arrowleft', '←'],
  right: ['arrowright', '→'],
  up: ['arrowup', '↑'],
  down: ['arrowdown', '↓'],
};
const MODIFIERS: readonly [name: RegExp, chord: string, glyph: string][] = [
  [/^(cmdorctrl|commandorcontrol|cmd|command|ctrl|control)$/, 'mod', '⌘'],
  [/^(alt|option)$/, 'alt', '⌥'],
  [/^shift$/, 'shift', '⇧'],
];

/** An accelerator such as "CmdOrCtrl+Alt+Left" as the chord of its key press and as the menu writes it. */
export function acceleratorKeys(accelerator: string): { chord: string; label: string } {
  const names = accelerator.toLowerCase().split('+');
  const key = names.pop() ?? '';
  // Filtering the table, not the names, fixes the order: "Alt+Ctrl+X" and "Ctrl+Alt+X" both give
  // "mod+alt+x" and "⌘⌥X".
  const held = MODIFIERS.filter(([pattern]) => names.some((name) => pattern.test(name)));
  const [chord, glyph] = KEYS[key] ?? [key, key.toUpperCase()];
  return {
    chord: [...held.map(([, modifier]) => modifier), chord].join('+'),
    label: held.map(([, , modifier]) => modifier).join('') + glyph,
  };
}
