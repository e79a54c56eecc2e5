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

/** The medians of two kinds of work that take turns, and turns in going first, so that a busy machine slows both. */
export async function inTurns(
  rounds: number,
  ours: (round: number) => unknown,
  bare: (round: number) => unknown,
  /** Waits for what our work left for later, which must not fall into the other's time. */
  settle?: (round: number) => unknown,
): Promise<{ ms: number; bareMs: number }> {
  const [times, bareTimes]: [number[], number[]] = [[], []];
  const sides = [
    async (round: number) => {
      times.push(await timed(() => ours(round)));
      await settle?.(round);
    },
    async (round: number) => void bareTimes.push(await timed(() => bare(round))),
  ];
  for (let round = 0; round < rounds; round++) {
    for (const side of round % 2 ? sides.toReversed() : sides) await side(round);
  }
  return { ms: median(times), bareMs: median(bareTimes) };
}

const MISSED = 'MISSED';
export const isMissed = (line: string): boolean => line.startsWith(MISSED);
export const verdict = (isMet: boolean): string => (isMet ? 'ok    ' : MISSED);

/** Three digits that tell something, however small the time. */
const digits = (ms: number): string => (ms < 100 ? ms.toPrecision(3) : ms.toFixed(0));

export function show({ name, ms, bareMs, target }: Figure): string {
  const isRatio = 'times' in target;
  const [is, most] = isRatio ? [ms / bareMs, target.times] : [ms - bareMs, target.moreMs];
  const unit = isRatio ? 'times' : 'ms more';
  const beside = `${digits(ms)} ms beside ${digits(bareMs)} ms`;
  return `${verdict(is <= most)} ${name}: ${beside}, ${is.toFixed(2)} ${unit} (at most ${most})`;
}
