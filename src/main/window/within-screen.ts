import type { Box } from '@corvelane/desktop';

/** What window managers put above the page at most; a box does not count it. */
const TITLE_BAR = 40;

/** The same window whole on one display: the one that has most of it, else the first, where it comes to the middle. */
export function withinScreen(window: Box, displays: readonly Box[]): Box {
  const display = displays.reduce((best, one) => (shared(window, one) > shared(window, best) ? one : best));
  const width = Math.min(window.width, display.width);
  const height = Math.min(window.height, display.height - TITLE_BAR);
  const [left, top] = [display.x, display.y + TITLE_BAR];
  const [right, bottom] = [left + display.width - width, display.y + display.height - height];
  if (shared(window, display) === 0) {
    return { x: Math.round((left + right) / 2), y: Math.round((top + bottom) / 2), width, height };
  }
  // A window that was a little below the edge had its title bar there, which may be a low one.
  const y = window.y > display.y ? window.y : top;
  return { x: Math.max(left, Math.min(window.x, right)), y: Math.min(y, bottom), width, height };
}

function shared(a: Box, b: Box): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}
