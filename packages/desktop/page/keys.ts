import { chordOf, keyOf } from '@corvelane/protocol/util/chord';

/** Keys with a modifier that edit text, move in it or zoom; the browser may have them. */
const PLAIN = new Set(
  'a c v x y z insert backspace delete enter tab home end pageup pagedown arrowup arrowdown arrowleft arrowright + - = 0'.split(
    ' ',
  ),
);
/** Help, caret browsing and the like, and what opens the browser's own windows for its tabs, tools, data and tasks. */
const ALWAYS = /^(?:(?:.+\+)?(?:f[13567]|f12|browser[a-z]+)|mod\+shift\+(?:a|c|delete)|shift\+escape)$/;
export const isMac = navigator.platform.startsWith('Mac');

/** Whether the browser would do something of its own with the key, such as close the window, print or go back. */
export function isBrowserKey(event: KeyboardEvent): boolean {
  if (ALWAYS.test(chordOf(event))) return true;
  if (event.getModifierState('AltGraph')) return false; // types a character
  const key = keyOf(event);
  if (event.ctrlKey || event.metaKey) return !PLAIN.has(key) || (key === 'tab' && event.ctrlKey);
  return event.altKey && !isMac && /^(arrow(left|right)|home|[a-z0-9])$/.test(key);
}

const LETTER_KEY = /^Key([A-Z])$/;
const SIGN = /^[^\p{L}\p{N}]$/u;
/** Whether the last letter that somebody wrote was Greek, Hebrew or the like. */
let isOtherScript = false;

/** As `chordOf`. Keyboards of other scripts have signs in the places of some letters: on a Greek one Q is a semicolon. */
function chordHere(event: KeyboardEvent): string {
  const { key, code, keyCode, metaKey, ctrlKey, altKey, shiftKey } = event;
  if (/^\p{L}$/u.test(key)) isOtherScript = !/\p{Script=Latin}/u.test(key);
  const letter = isOtherScript && SIGN.test(key) && !altKey && LETTER_KEY.exec(code)?.[1];
  return chordOf({ key: letter || key, keyCode, metaKey, ctrlKey, altKey, shiftKey });
}

/**
 * Offers every key press to the page first and then, unless the page took it, to the application menu. What the browser
 * would do with its own keys never happens, also when the page stops an event on its way without taking it.
 */
export function handleKeys(menuAction: (chord: string) => (() => void) | undefined): void {
  let due: (() => void) | undefined;
  const runDue = (): void => {
    const run = due;
    due = undefined;
    run?.();
  };
  addEventListener(
    'keydown',
    (event) => {
      runDue(); // on a busy page the next key overtakes the timer
      const run = menuAction(chordHere(event));
      if (!run && !isBrowserKey(event)) return;
      const taken = preventUnseen(event);
      if (!run) return;
      due = () => !taken() && run();
      setTimeout(runDue);
    },
    true,
  );
}

/** Prevents the browser's own action, while the page finds the event as if nobody had touched it. */
function preventUnseen(event: Event): () => boolean {
  let taken = false;
  event.preventDefault();
  Object.defineProperty(event, 'defaultPrevented', { get: () => taken });
  event.preventDefault = () => (taken = true);
  return () => taken;
}
