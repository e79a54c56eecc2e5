// Keeps the person's place on the board over a redraw, and copies from a button.
import { hasStopped } from './stop.js';

const textOf = (element, name) => element.getAttribute(`data-${name}`);

const describe = (element) => ({
  action: textOf(element, 'action'),
  path: textOf(element, 'path'),
  line: textOf(element, 'line'),
  key: textOf(element, 'key'),
  start: element.selectionStart ?? null,
  end: element.selectionEnd ?? null,
});

/** Gives back what had the focus when the new drawing does not hold it yet, for a later redraw. */
export function redraw(draw, control) {
  if (hasStopped()) return null;
  const focused = document.activeElement;
  const wanted = control ?? (focused?.hasAttribute('data-action') ? describe(focused) : null);
  draw();
  if (!wanted) return null;
  const target = findControl(wanted);
  if (!target || target.disabled) return wanted;
  if (document.activeElement !== target) target.focus({ preventScroll: true });
  if (typeof wanted.start === 'number' && typeof target.selectionStart === 'number') {
    target.setSelectionRange(wanted.start, wanted.end);
  }
  return null;
}

function findControl(wanted) {
  const isWanted = (element, name) => (wanted[name] ?? null) === null || textOf(element, name) === wanted[name];
  const hasLine = (wanted.line ?? null) !== null;
  // After a reload the same line can belong to another item, so it only chooses among controls of one key.
  if (hasLine && (wanted.key ?? null) === null) return undefined;
  const controls = [...document.querySelectorAll('[data-action]')].filter(
    (element) => textOf(element, 'action') === wanted.action && isWanted(element, 'path') && isWanted(element, 'key'),
  );
  return (hasLine && controls.find((element) => isWanted(element, 'line'))) || controls[0];
}

const COPY_RESET_MS = 2000;
const COPIED = 'Copied';
const NO_COPY = 'Copy is not available here';

export async function copy(button, text, html, plainFallback) {
  try {
    await writeClipboard(text, html, plainFallback);
  } catch {
    showLabel(button, NO_COPY);
    return false;
  }
  showLabel(button, COPIED);
  return true;
}

function writeClipboard(text, html, plainFallback) {
  const { clipboard } = navigator;
  if (!html || !clipboard.write || !window.ClipboardItem) return clipboard.writeText(plainFallback ?? text);
  const blob = (content, type) => new Blob([content], { type });
  const item = { 'text/html': blob(html, 'text/html'), 'text/plain': blob(text, 'text/plain') };
  return clipboard.write([new ClipboardItem(item)]);
}

/** What each button showed before its label, and the timer that will show it again. */
const labels = new Map();

function showLabel(button, label) {
  const { content, timer } = labels.get(button) ?? { content: [...button.childNodes] };
  clearTimeout(timer);
  button.replaceChildren(label);
  const restore = () => {
    labels.delete(button);
    button.replaceChildren(...content);
  };
  labels.set(button, { content, timer: setTimeout(restore, COPY_RESET_MS) });
}
