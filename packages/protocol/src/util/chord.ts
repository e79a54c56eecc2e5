// A chord is the modifiers that are held and the key, all in small letters and joined by "+": "mod+shift+f", "f2".
// "mod" stands for the Command or the Control key, whichever is pressed.

/** The part of a keyboard event that says which keys are down. */
interface KeyPress {
  key: string;
  keyCode: number;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

const OF_OTHER_SCRIPT = /^[^\p{Script=Latin}\x20-\x7e]$/u;
const LETTERS_AND_DIGITS = /^[0-9A-Z]$/;
/** What the keys beside the letters are on a keyboard with Latin letters. */
const MARKS: Readonly<Record<number, string>> = {
  186: ';',
  187: '=',
  188: ',',
  189: '-',
  190: '.',
  191: '/',
  192: '`',
  219: '[',
  220: '\\',
  221: ']',
  222: "'",
};

/**
 * The name of a key, in small letters. Shortcuts are Latin letters, which a Greek or Russian keyboard does not write; it
 * has them in the same places as others all the same.
 */
export function keyOf({ key, keyCode }: Pick<KeyPress, 'key' | 'keyCode'>): string {
  if (OF_OTHER_SCRIPT.test(key)) {
    const usual = String.fromCharCode(keyCode);
    if (LETTERS_AND_DIGITS.test(usual)) return usual.toLowerCase();
    if (MARKS[keyCode]) return MARKS[keyCode];
  }
  return key.toLowerCase();
}

export function chordOf(press: KeyPress): string {
  const { metaKey, ctrlKey, altKey, shiftKey } = press;
  const held = [(metaKey || ctrlKey) && 'mod', altKey && 'alt', shiftKey && 'shift'];
  return [...held.filter(Boolean), keyOf(press)].join('+');
}
