/** By then the first page can be written in, mostly. */
const START_MS = 1000;
const LONGEST_WAIT_MS = 2000;

/** For what nobody has asked for yet, and what would take the start its time. */
export const quietMoment = (): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(() => requestIdleCallback(() => resolve(), { timeout: LONGEST_WAIT_MS }), START_MS);
  });
