/** Two panes side by side, with their widths in pixels and their shares of the row. */
export interface PairOfPanes {
  readonly leftWidth: number;
  readonly rightWidth: number;
  readonly leftWeight: number;
  readonly rightWeight: number;
}

const LEAST_WIDTH = 120;

/** The weight that the left pane gains when its edge moves by so many pixels. */
export function weightForShift(pair: PairOfPanes, shift: number): number {
  const width = pair.leftWidth + pair.rightWidth;
  if (width < 2 * LEAST_WIDTH) return 0;
  const leftWidth = Math.min(Math.max(pair.leftWidth + shift, LEAST_WIDTH), width - LEAST_WIDTH);
  return (leftWidth / width) * (pair.leftWeight + pair.rightWeight) - pair.leftWeight;
}

interface SeparatorValues {
  /** In percent of both widths. */
  readonly now: number;
  readonly min: number;
  readonly max: number;
  readonly text: string;
}

/** What the edge between two panes says to assistive technology. */
export function separatorValues(pair: PairOfPanes, left: string, right: string): SeparatorValues {
  const { leftWidth, rightWidth, leftWeight, rightWeight } = pair;
  const width = leftWidth + rightWidth;
  const say = (first: number, second: number, unit: string): string =>
    `${left} ${Math.round(first)} ${unit}; ${right} ${Math.round(second)} ${unit}`;
  if (width <= 0) {
    const now = (leftWeight / (leftWeight + rightWeight)) * 100;
    return { now, min: 0, max: 100, text: say(now, 100 - now, 'percent') };
  }
  const least = (Math.min(LEAST_WIDTH, width / 2) / width) * 100;
  return {
    now: (leftWidth / width) * 100,
    min: least,
    max: 100 - least,
    text: say(leftWidth, rightWidth, 'pixels'),
  };
}
