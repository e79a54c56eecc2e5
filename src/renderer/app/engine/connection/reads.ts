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

/** Lets work run that nobody awaits. What shows its result keeps the old one when it fails. */
export function inBackground(what: string, work: Promise<unknown>): void {
  work.catch((error: unknown) => console.warn(`${what} did not finish`, error));
}
