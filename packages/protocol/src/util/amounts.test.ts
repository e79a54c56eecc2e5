/*
 * Pins the exact text of the amount formatters at the values where they change unit, precision or
 * fallback, and the cap and null of percentOf.
 */
import { describe, expect, test } from 'vitest';

import {
  formatBytes,
  formatDollars,
  formatPercent,
  formatTokenCount,
  formatUsd,
  formatUsdOrZero,
  percentOf,
} from './amounts.ts';

// 0.9996 rounds to 1.000 at three decimals, so it is shown with two. One byte below a megabyte
// still counts in KB and rounds up to 1024 KB. NaN and Infinity fall back to zero where they are
// tried.
describe.each<[string, (value: number) => string, [number, string][]]>([
  [
    'formatUsd',
    formatUsd,
    [
      [0, '<$0.001'],
      [-2, '<$0.001'],
      [0.0004, '<$0.001'],
      [0.0123, '$0.012'],
      [0.9996, '$1.00'],
      [12.5, '$12.50'],
    ],
  ],
  [
    'formatUsdOrZero',
    formatUsdOrZero,
    [
      [0, '$0.00'],
      [0.0004, '<$0.001'],
    ],
  ],
  [
    'formatDollars',
    formatDollars,
    [
      [5, '$5.00'],
      [99.5, '$99.50'],
      [1234.5, '$1,235'],
      [-5, '-$5.00'],
      [NaN, '$0.00'],
    ],
  ],
  [
    'formatTokenCount',
    formatTokenCount,
    [
      [999, '999'],
      [1500, '1.5K'],
      [2_000_000, '2.0M'],
      [3_250_000_000, '3.3B'],
      [Infinity, '0'],
    ],
  ],
  ['formatPercent', formatPercent, [[33.4, '33%']]],
  [
    'formatBytes',
    formatBytes,
    [
      [0, '0 B'],
      [1023, '1023 B'],
      [1024, '1 KB'],
      [1536, '2 KB'],
      [1_048_575, '1024 KB'],
      [1_048_576, '1 MB'],
      [1_572_864, '1.5 MB'],
      [104_857_600, '100 MB'],
      [1_073_741_824, '1 GB'],
      [1_610_612_736, '1.5 GB'],
      [-5, '0 B'],
      [NaN, '0 B'],
      [Infinity, '0 B'],
    ],
  ],
])('%s', (_name, format, cases) => {
  test.each(cases)('%d gives %s', (value, text) => {
    expect(format(value)).toBe(text);
  });
});

// 30 of 10 would be 300 percent and is capped at 100.
test.each([
  [0, 5, null],
  [200, 50, 25],
  [10, 30, 100],
])('of %d, %d is %s percent', (total, part, percent) => {
  expect(percentOf(total, part)).toBe(percent);
});
