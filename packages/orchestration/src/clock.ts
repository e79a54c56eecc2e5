/** Time as scheduled work sees it: the wall clock, or one that a test sets. */
export interface Clock {
  /** In milliseconds, as the wall clock has it; it may jump. */
  now(): number;
  /** Runs something once, after time that really passed. Answers how to call it off. */
  later(ms: number, run: () => void): () => void;
}

export const wallClock: Clock = {
  now: () => Date.now(),
  later(ms, run) {
    const timer = setTimeout(run, ms);
    // Nothing that waits here keeps a process from its end.
    timer.unref();
    return () => clearTimeout(timer);
  },
};

const givenFromOutside = process.env['TZ'] !== undefined;

/**
 * A process goes on in the time zone that the computer had when it started. Changing the variable makes it look again.
 */
export function noticeTimeZone(): void {
  if (givenFromOutside) return;
  process.env['TZ'] = 'UTC';
  delete process.env['TZ'];
}
