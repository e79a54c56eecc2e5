import { INNER } from '../window/inner.ts';
import type { AppWindow } from '../window/window.ts';

/** What a box is told while it is open. */
export interface BoxLife {
  /** Ends the question without an answer. */
  readonly signal: AbortSignal;
  /** Takes how the box is brought to the front. */
  raisedBy(raise: () => void): void;
}

interface Question {
  readonly ended: Promise<unknown>;
  raise(): void;
}

const open = new WeakMap<AppWindow, Question>();

/** Brings the question forward that a window waits for. False where it waits for none. */
export function raiseQuestion(window: AppWindow | undefined): boolean {
  const question = window && open.get(window);
  question?.raise();
  return question !== undefined;
}

/**
 * Asks in front of a window. That one asks one question at a time, does nothing meanwhile but bring it forward, and
 * takes it along when it closes.
 */
export async function askInFront<Answer>(
  window: AppWindow | undefined,
  signal: AbortSignal | undefined,
  ask: (life: BoxLife) => Promise<Answer>,
): Promise<Answer> {
  const closing = new AbortController();
  const life = { signal: AbortSignal.any([closing.signal, ...(signal ? [signal] : [])]), raisedBy: () => {} };
  while (raiseQuestion(window) && !life.signal.aborted) {
    await Promise.race([open.get(window!)?.ended, aborted(life.signal)]);
  }
  if (!window?.open || life.signal.aborted) return ask(life);

  let raise = (): void => {};
  const stops = [window.onFocus(() => raise()), window.onClosed(() => closing.abort())];
  const answer = ask({ ...life, raisedBy: (how) => (raise = how) });
  open.set(window, { ended: answer.catch(() => {}), raise: () => raise() });
  window.wire.tell(INNER.asking, true);
  try {
    return await answer;
  } finally {
    for (const stop of stops) stop();
    open.delete(window);
    window.wire.tell(INNER.asking, false);
  }
}

const aborted = (signal: AbortSignal): Promise<unknown> =>
  new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }));
