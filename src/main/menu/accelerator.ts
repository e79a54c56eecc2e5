const MODIFIERS = { mod: 'CmdOrCtrl', ctrl: 'Ctrl', alt: 'Alt', shift: 'Shift' };
const KEYS: Readonly<Record<string, string>> = {
  enter: 'Return',
  backspace: 'Backspace',
  escape: 'Escape',
  arrowleft: 'Left',
  arrowright: 'Right',
  arrowup: 'Up',
  arrowdown: 'Down',
};

/** A chord such as "alt+mod+arrowleft" as menus write it. */
export function toAccelerator(chord: string): string {
  const words = chord.split('+');
  const key = words.pop() ?? '';
  const held = Object.entries(MODIFIERS).filter(([name]) => words.includes(name));
  return [...held.map(([, modifier]) => modifier), KEYS[key] ?? key.toUpperCase()].join('+');
}
