import { setImmediate as nextTurn } from 'node:timers/promises';

const TURN_MS = 10;

/**
 * For a long pass that has no promise of its own for each step: gives one to await whenever others have waited long enough,
 * however many steps there are and however slow the disk is.
 */
export function turns(): () => Promise<void> | null {
  let turnEnds = performance.now() + TURN_MS;
  return () => {
    if (performance.now() < turnEnds) return null;
    return nextTurn().then(() => void (turnEnds = performance.now() + TURN_MS));
  };
}
