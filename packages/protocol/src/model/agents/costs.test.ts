/*
 * Checks how token usage becomes dollars, how cost statuses combine, and where a budget month
 * begins and ends.
 */
import { expect, test } from 'vitest';

import { costOf, isOverMonthBudget, monthKey, Usage, worstCostStatus } from './costs.ts';

const pricing = { inMTok: 2, outMTok: 8, cacheReadMTok: 0.5 };

// First row: 1M uncached input costs 2, output 8, cache reads 0.5, and cache writes 2 at the input
// price, together 12.5. In the second, uncached input would be -1M and is held at 0. A cache price
// of 0 counts as a price.
test.each([
  [{ input: 3e6, output: 1e6, cacheRead: 1e6, cacheWrite: 1e6 }, pricing, 12.5, 'estimated'],
  [{ input: 1e6, cacheRead: 1e6, cacheWrite: 1e6 }, pricing, 2.5, 'estimated'],
  [{ input: 1e6, cacheRead: 1e6 }, { ...pricing, cacheReadMTok: 0 }, 0, 'estimated'],
  [{}, pricing, 0, 'estimated'],
  [{ input: 5, output: 5, reasoning: 5 }, undefined, 0, 'unknown'],
])('%j at %j costs %d (%s)', (usage, prices, costUsd, costStatus) => {
  expect(costOf(Usage.parse(usage), prices)).toEqual({ costUsd, costStatus });
});

test.each([
  [[], 'actual'],
  [['plan'], 'actual'],
  [['estimated', 'plan'], 'estimated'],
  [['actual', 'unknown', 'estimated'], 'unknown'],
] as const)('%j combine to %s', (statuses, worst) => {
  expect(worstCostStatus(statuses)).toBe(worst);
});

test('a month turns at midnight UTC and its budget is spent once it is reached', () => {
  // This is 04:30 UTC on 1 February.
  expect(monthKey(new Date('2024-01-31T23:30:00-05:00'))).toBe('2024-02');
  expect(isOverMonthBudget(10, 10)).toBe(true);
  expect(isOverMonthBudget(9.999, 10)).toBe(false);
});
