/*
 * Pins the wording and rounding of cost and token texts. Token counts run as a table through the
 * normal and the compact format; money and usage follow case by case.
 */
import {
  cacheReadLine,
  costCell,
  costValue,
  formatTokens,
  formatTokensCompact,
  formatUsdAmount,
  planCostText,
  runsCostUsd,
  summedTokensExplanation,
  totalTokensText,
  usageLine,
} from './costs.ts';

/**
 * Cache reads are part of the input: 1500 of 2000 makes the 75% below, and the total is 2000 +
 * 500.
 */
const usage = { input: 2000, output: 500, cacheRead: 1500, cacheWrite: 0 };

// 1150 has to round up, where a plain `(1.15).toFixed(1)` gives 1.1. 999,999 stays in thousands
// because the unit is chosen before rounding.
test.each([
  [999, '999', '999'],
  [1150, '1.2k', '1.2k'],
  [1250, '1.3k', '1.3k'],
  [9999, '10.0k', '10.0k'],
  [12_345, '12.3k', '12k'],
  [999_999, '1000.0k', '1000k'],
  [1_000_000, '1.0M', '1M'],
  [1_234_567, '1.2M', '1.23M'],
])('%s tokens', (count, text, compact) =>
  expect([formatTokens(count), formatTokensCompact(count)]).toEqual([text, compact]),
);

// An actual cost of zero gives no text, while a plan is named even at zero.
test('costs say how far they can be trusted', () => {
  expect(costValue(0, 'actual')).toBe('');
  expect(costValue(0.0004, 'estimated')).toBe('~<$0.001');
  expect(costValue(3, 'unknown')).toBe('not priced');
  expect(costValue(1.5, 'plan')).toBe('on your plan · about $1.50 at API prices');
  expect(planCostText(0, 'Studio')).toBe('on your Studio plan');
  expect([5, 2.5].map(formatUsdAmount)).toEqual(['$5', '$2.50']);
});

test('work on a plan costs nothing here', () => {
  const run = { costUsd: 2, costStatus: 'plan' } as const;
  // The plan's 2 is left out of the sum.
  expect(runsCostUsd([run, { costUsd: 0.5, costStatus: 'actual' }])).toBe(0.5);
  expect(costCell(run, 'Studio')).toEqual({
    value: 'Studio plan',
    under: 'about $2.00 at API prices · nothing billed here',
  });
});

test('usage in words', () => {
  expect(usageLine(usage)).toBe('2.0k in · 500 out · 1.5k cached');
  expect(totalTokensText(usage)).toBe('2.5k tokens');
  expect(cacheReadLine(usage)).toBe('1.5k read from cache (75%)');
  expect(summedTokensExplanation(usage)).toContain(' 75% of the input was a cache read');
  expect([usageLine(), totalTokensText(), summedTokensExplanation()]).toEqual(['', '', '']);
});
