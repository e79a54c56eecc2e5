import type { Box } from '@corvelane/desktop';

const REACHABLE = { width: 80, height: 40 };

/** Whether a person could still take hold of a window there, now that its display may be gone. */
export function isOnScreen(window: Box, displays: readonly Box[]): boolean {
  return displays.some(
    ({ x, y, width, height }) =>
      window.x >= x - window.width + REACHABLE.width &&
      window.x <= x + width - REACHABLE.width &&
      window.y >= y &&
      window.y <= y + height - REACHABLE.height,
  );
}
