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

/** Takes a long piece of work step by step, with turns for others in between. */
export async function finishInTurns<Result>(steps: Generator<void, Result, void>): Promise<Result> {
  const othersWait = turns();
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value;
    const pause = othersWait();
    if (pause) await pause;
  }
}
