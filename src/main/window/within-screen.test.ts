/*
 * Lays boxes over two fixed displays and compares what withinScreen gives, with each row holding
 * window and expected box as x, y, width, height.
 */
import { expect, test } from 'vitest';
import { withinScreen } from './within-screen.ts';

const displays = [
  { x: 0, y: 0, width: 1000, height: 840 },
  { x: 1000, y: 0, width: 500, height: 540 },
];

test.each([
  ['stays where it fits', [100, 50, 800, 600], [100, 50, 800, 600]],
  ['gets smaller than its display', [100, 50, 1200, 900], [0, 40, 1000, 800]],
  ['is moved in whole', [-50, 700, 400, 300], [0, 540, 400, 300]],
  ['keeps a low title bar', [100, 20, 800, 600], [100, 20, 800, 600]],
  ['gets its title bar back', [100, -20, 800, 600], [100, 40, 800, 600]],
  ['stays on the display that has most of it', [900, 100, 400, 300], [1000, 100, 400, 300]],
  ['comes to the middle of the first display from one that is gone', [3000, 0, 400, 300], [300, 290, 400, 300]],
])('a window %s', (_, [x = 0, y = 0, width = 0, height = 0], expected) => {
  // Object.values takes the keys in the order they were written, so both return statements of
  // withinScreen must list x, y, width, height in this order.
  expect(Object.values(withinScreen({ x, y, width, height }, displays))).toEqual(expected);
});
