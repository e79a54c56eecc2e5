// Where things stand in a chart of days, in its own units: x to the right, y downwards.

/** The axis ends at 1, 2 or 5 of some power of ten. */
export function topOfAxis(highest: number): number {
  if (highest <= 0) return 1;
  const power = 10 ** Math.floor(Math.log10(highest));
  return [1, 2, 5, 10].map((step) => step * power).find((top) => top >= highest)!;
}

/** Rounded, and never higher or lower than the values themselves. */
export function curve(points: readonly (readonly [x: number, y: number])[]): string {
  const near = (value: number): string => value.toFixed(1);
  return points
    .map(([x, y], at) => {
      const before = points[at - 1];
      if (!before) return `M${near(x)} ${near(y)}`;
      const bend = 0.35 * (x - before[0]);
      return `C${near(before[0] + bend)} ${near(before[1])} ${near(x - bend)} ${near(y)} ${near(x)} ${near(y)}`;
    })
    .join('');
}

/** Moves labels apart that want to stand at the given heights, without leaving the chart where that can be helped. */
export function apart(heights: readonly number[], gap: number, bottom: number): number[] {
  const order = heights.map((_, at) => at).toSorted((a, b) => heights[a]! - heights[b]!);
  const placed = [...heights];
  let free = -Infinity;
  for (const at of order) free = (placed[at] = Math.max(placed[at]!, free)) + gap;
  let limit = bottom;
  for (const at of order.toReversed()) limit = (placed[at] = Math.min(placed[at]!, limit)) - gap;
  return placed;
}

const STEPS = [1, 2, 7, 14, 21, 28];

/** Every how many days a label has room. */
export const labelStep = (days: number, width: number, room: number): number =>
  STEPS.find((step) => (step * width) / Math.max(1, days - 1) >= room) ?? days;
