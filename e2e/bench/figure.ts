/** What a person waits for, beside the bare work that it cannot do without, measured in the same run. */
export interface Figure {
  readonly name: string;
  readonly ms: number;
  readonly bareMs: number;
  readonly target: { readonly times: number } | { readonly moreMs: number };
}

export const median = (times: readonly number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

export async function timed(work: () => unknown): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}

/** The medians of two kinds of work that take turns, so that a busy machine slows both. */
export async function inTurns(
  rounds: number,
  ours: (round: number) => unknown,
  bare: (round: number) => unknown,
  /** Waits for what our work left for later, which must not fall into the other's time. */
  settle?: (round: number) => unknown,
): Promise<{ ms: number; bareMs: number }> {
  const times: [number, number][] = [];
  for (let round = 0; round < rounds; round++) {
    const ms = await timed(() => ours(round));
    await settle?.(round);
    times.push([ms, await timed(() => bare(round))]);
  }
  return { ms: median(times.map(([ms]) => ms)), bareMs: median(times.map(([, ms]) => ms)) };
}

const MISSED = 'MISSED';
export const isMissed = (line: string): boolean => line.startsWith(MISSED);

/** Three digits that tell something, however small the time. */
const digits = (ms: number): string => (ms < 100 ? ms.toPrecision(3) : ms.toFixed(0));

export function show({ name, ms, bareMs, target }: Figure): string {
  const isRatio = 'times' in target;
  const [is, most] = isRatio ? [ms / bareMs, target.times] : [ms - bareMs, target.moreMs];
  const unit = isRatio ? 'times' : 'ms more';
  const verdict = is <= most ? 'ok    ' : MISSED;
  return `${verdict} ${name}: ${digits(ms)} ms beside ${digits(bareMs)} ms, ${is.toFixed(2)} ${unit} (at most ${most})`;
}
