import { expect, test } from 'vitest';
import { isOnScreen } from './on-screen.ts';

const displays = [
  { x: 0, y: 0, width: 1000, height: 800 },
  { x: 1000, y: 0, width: 500, height: 500 },
];

test.each([
  [{ x: -100, y: 0, width: 200, height: 100 }, true],
  [{ x: -100, y: 0, width: 150, height: 100 }, false],
  [{ x: 1420, y: 0, width: 800, height: 600 }, true],
  [{ x: 1421, y: 0, width: 800, height: 600 }, false],
  [{ x: 0, y: -1, width: 800, height: 600 }, false],
  [{ x: 0, y: 760, width: 800, height: 600 }, true],
  [{ x: 0, y: 761, width: 800, height: 600 }, false],
])('%j is within reach: %j', (window, expected) => {
  expect(isOnScreen(window, displays)).toBe(expected);
});
