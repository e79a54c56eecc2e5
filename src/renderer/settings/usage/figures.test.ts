import { emptySpendSummary } from '@corvelane/protocol/model/agents/spend';
import { expect, test } from 'vitest';
import { apart, curve, labelStep, topOfAxis } from './chart-lines.ts';
import { agentSeries, amountFormat, rangeLabel, runsLine } from './figures.ts';
import { usageColour } from './usage-colour.ts';

const empty = emptySpendSummary();
const three = { ...empty, runCount: 3, avgUsd: 0.12, usage: { ...empty.usage, input: 4000, output: 500 } };

test.each([
  [runsLine(empty, 'cost'), '0 runs'],
  [runsLine(three, 'tokens'), '3 runs · 1.5K tokens per run on average'],
  [runsLine({ ...three, runCount: 1 }, 'cost'), '1 run · $0.12 per run on average'],
  [rangeLabel([]), ''],
  [rangeLabel([{ date: '2026-12-05' }]), 'Dec 5'],
  [rangeLabel([{ date: '2026-11-30' }, { date: '2026-12-01' }, { date: 'some day' }]), 'Nov 30 to some day'],
  [usageColour('abc'), '#f472b6'],
  [usageColour(''), usageColour('')],
])('%s', (text, expected) => expect(text).toBe(expected));

test('a share follows what is measured, and is nothing of nothing', () => {
  const row = { agentId: 'a', name: 'Ada', costUsd: 1, pct: 50, runCount: 1, avgUsd: 1, cacheHitPct: null };
  const summary = { ...three, agents: [{ ...row, tokens: 900 }] };
  expect(agentSeries(summary, 'cost')[0]!.share).toBe(50);
  expect(agentSeries(summary, 'tokens')[0]!.share).toBe(20);
  expect(agentSeries({ ...empty, agents: [{ ...row, tokens: 0 }] }, 'tokens')[0]!.share).toBe(0);
});

test('small costs are not rounded to nothing', () => {
  const series = (value: number) => [{ name: '', colour: '', total: value, share: 100, values: [value] }];
  expect(amountFormat('cost', series(0.004))(0.004)).toBe('$0.004');
  expect(amountFormat('cost', series(12))(0.5)).toBe('$0.50');
});

test('the axis, its days and its names have room', () => {
  expect([0, 0.84, 1, 1.2, 37, 600].map(topOfAxis)).toEqual([1, 1, 1, 2, 50, 1000]);
  expect([7, 30, 90].map((days) => labelStep(days, 510, 48))).toEqual([1, 7, 14]);
  expect(apart([50, 52, 10], 15, 100)).toEqual([50, 65, 10]);
  expect(apart([98, 99, 100], 15, 100)).toEqual([70, 85, 100]);
  expect(
    curve([
      [0, 10],
      [10, 0],
    ]),
  ).toBe('M0.0 10.0C3.5 10.0 6.5 0.0 10.0 0.0');
});
