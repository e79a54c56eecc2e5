import { ENGINE_EXITED, ENGINE_FAILED, ENGINE_NOT_STARTED, errorCode, PROTOCOL_MISMATCH } from '@corvelane/protocol';

/**
 * For reads that a newer one can overtake: each takes its turn when it begins, and its answer counts only while no other
 * has begun since.
 */
export function turns(): () => () => boolean {
  let newest = 0;
  return () => {
    const mine = ++newest;
    return () => mine === newest;
  };
}

/**
 * For a read whose answer is shown. Several may be under way at once, and an older state never takes the place of a newer
 * one. Whoever asked finds what they asked for, or what came after it.
 */
export function shownInOrder<Answer>(read: () => Promise<Answer>, show: (answer: Answer) => void): () => Promise<void> {
  let begun = 0;
  let shown = 0;
  return async () => {
    const mine = ++begun;
    const answer = await read().catch((error: unknown) => {
      if (mine > shown) throw error;
    });
    if (answer === undefined || mine < shown) return;
    shown = mine;
    show(answer);
  };
}

/** The same for things of which each is read and shown by itself. */
export function eachShownInOrder<Answer>(
  read: (id: string) => Promise<Answer>,
  show: (id: string, answer: Answer) => void,
): (id: string) => Promise<void> {
  const refreshes = new Map<string, () => Promise<void>>();
  return (id) => {
    let refresh = refreshes.get(id);
    if (!refresh) {
      refresh = shownInOrder(
        () => read(id),
        (answer) => show(id, answer),
      );
      refreshes.set(id, refresh);
    }
    return refresh();
  };
}

const ENGINE_GONE = [ENGINE_EXITED, ENGINE_FAILED, ENGINE_NOT_STARTED, PROTOCOL_MISMATCH] as const;

export const isEngineGone = (code: string | null | undefined): code is (typeof ENGINE_GONE)[number] =>
  ENGINE_GONE.some((gone) => gone === code);

/**
 * For work whose failure changes nothing on screen. That the engine is gone is told once, and not by every read; that it
 * lacks a service is no failure.
 */
export const logged =
  (failure: string) =>
  (error: unknown): void => {
    const code = errorCode(error);
    if (!isEngineGone(code) && code !== 'not_available') console.warn(failure, error);
  };

/** Lets work run that nobody awaits. */
export function inBackground(what: string, work: Promise<unknown>): void {
  work.catch(logged(`${what} did not finish`));
}

/** For a read that thousands of events may ask for: one is under way at a time, and one more serves all that came meanwhile. */
export function oneAtATime(what: string, read: () => Promise<unknown>): () => void {
  let isUnderWay = false;
  let isAskedAgain = false;
  async function keepUp(): Promise<void> {
    isUnderWay = true;
    do {
      isAskedAgain = false;
      await read().catch(logged(`${what} did not finish`));
    } while (isAskedAgain);
    isUnderWay = false;
  }
  return () => {
    if (isUnderWay) isAskedAgain = true;
    else void keepUp();
  };
}

const QUIET_MS = 120;

/** For a read that a burst of changes asks for: it begins once the burst is over. */
export function afterQuiet(what: string, read: () => Promise<unknown>): () => void {
  let scheduled: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(scheduled);
    scheduled = setTimeout(() => inBackground(what, read()), QUIET_MS);
  };
}
