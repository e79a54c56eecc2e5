/** A dialog that has not come by then will not, and the keys belong to the window again. */
const LONGEST_WAIT_MS = 5000;

/**
 * Keeps what somebody types after the shortcut of a dialog, and types it into the dialog's field once that has the
 * focus. Until then the letters would go into the open page.
 */
export function holdKeysForDialog(window: Window, isWanted: () => boolean): void {
  const held: KeyboardEvent[] = [];
  const holding = new AbortController();
  const options = { capture: true, signal: holding.signal };
  setTimeout(() => holding.abort(), LONGEST_WAIT_MS);

  const hold = (event: KeyboardEvent): void => {
    if (!isWanted()) return holding.abort();
    if (isField(event.target)) return handOver(event);
    if (event.metaKey || (event.ctrlKey && !event.getModifierState('AltGraph'))) return;
    event.preventDefault();
    event.stopPropagation();
    held.push(event);
  };
  const handOver = ({ target }: Event): void => {
    if (!isField(target)) return;
    holding.abort();
    // The focus comes while the dialog is being drawn.
    queueMicrotask(() => held.forEach((event) => isWanted() && typeAgain(target, event)));
  };
  window.addEventListener('keydown', hold, options);
  window.addEventListener('focusin', handOver, options);
}

const isField = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && target.matches('.cvl-dialog .cvl-command-input');

function typeAgain(field: HTMLElement, event: KeyboardEvent): void {
  if (/^.$/u.test(event.key)) field.ownerDocument.execCommand('insertText', false, event.key);
  else if (event.key === 'Backspace') field.ownerDocument.execCommand('delete');
  else field.dispatchEvent(new KeyboardEvent('keydown', event));
}
