type Keys = readonly [back: string, on: string];

const ACROSS: Keys = ['ArrowLeft', 'ArrowRight'];
export const DOWN: Keys = ['ArrowUp', 'ArrowDown'];

/** The place that a key leads to in a row of `count` things, round its ends; nothing for a key that does not move. */
export function placeAfter(key: string, place: number, count: number, [back, on]: Keys = ACROSS): number | undefined {
  if (!count) return undefined;
  if (key === 'Home') return 0;
  if (key === 'End') return count - 1;
  if (key === on) return (place + 1) % count;
  if (key === back) return place <= 0 ? count - 1 : place - 1;
  return undefined;
}
