/*
 * Checks the calendar days that a window covers and the totals that summariseSpend draws from a
 * handful of runs. Dates are built from local parts, so the expected days hold in whatever time
 * zone the tests run.
 */
import { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { expect, test } from 'vitest';
import { summariseSpend } from './summary.ts';
import { windowRange } from './window.ts';

/**
 * The given facts are spread last and so replace the defaults. A run that names no cost counts for
 * 1 dollar.
 */
const run = (started: Date, facts: Partial<AgentRun> = {}): AgentRun =>
  AgentRun.parse({
    id: crypto.randomUUID(),
    agentId: 'agt_a',
    threadId: 't',
    trigger: 'chat',
    status: 'succeeded',
    startedAt: started.toISOString(),
    costUsd: 1,
    ...facts,
  });
const tokens = (input: number, output: number, cacheRead = 0) => ({ input, output, cacheRead, cacheWrite: 0 });

// Today is one of the days counted, so 7d reaches back six days, and on the 3rd the month has
// three.
test.each([
  ['today', 1, '2026-03-03'],
  ['7d', 7, '2026-02-25'],
  ['90d', 90, '2025-12-04'],
  ['month', 3, '2026-03-01'],
] as const)('the window %s has %i days from %s', (window, count, first) => {
  const { days } = windowRange(window, new Date(2026, 2, 3, 23, 30));
  expect([days.length, days[0], days.at(-1)]).toEqual([count, first, '2026-03-03']);
});

test('runs are summed by day, agent, model and plan', () => {
  const now = new Date(2026, 2, 3, 12);
  // The runs of 4 March and 20 February fall outside the seven days. Of the four left, two were
  // paid by a plan and cost nothing, which leaves 1 + 3 = 4.
  const summary = summariseSpend(
    [
      run(new Date(2026, 2, 3, 0, 5), { modelRef: 'openai:gpt', usage: tokens(1000, 100, 1200) }),
      run(new Date(2026, 2, 2, 23, 30), { agentId: 'gone', costUsd: 3 }),
      run(now, { costStatus: 'plan', modelRef: 'codex:big', costUsd: 5, usage: tokens(40, 2) }),
      run(now, { costStatus: 'plan', modelRef: 'openai:gpt', costUsd: 9 }),
      run(new Date(2026, 2, 4)),
      run(new Date(2026, 1, 20)),
    ],
    '7d',
    [{ id: 'agt_a', name: 'Ada', color: '#123456' }],
    now,
  );
  expect(summary).toMatchObject({ totalUsd: 4, runCount: 4, avgUsd: 1, usage: { input: 1040, output: 102 } });
  // Ada read 1200 cached tokens against 1040 of input, about 115 percent, which is capped at 100.
  expect(summary.agents).toEqual([
    { agentId: 'gone', name: 'gone', costUsd: 3, tokens: 0, pct: 75, runCount: 1, avgUsd: 3, cacheHitPct: null },
    {
      agentId: 'agt_a',
      name: 'Ada',
      color: '#123456',
      costUsd: 1,
      tokens: 1142,
      pct: 25,
      runCount: 3,
      avgUsd: 1 / 3,
      cacheHitPct: 100,
    },
  ]);
  // The plan run on openai:gpt belongs to no external agent, so it stays here at no cost.
  expect(summary.models).toEqual([
    { modelRef: 'unknown', label: 'unknown', costUsd: 3, tokens: 0, pct: 75 },
    { modelRef: 'openai:gpt', label: 'gpt', costUsd: 1, tokens: 1100, pct: 25 },
  ]);
  expect(summary.plans).toEqual([{ modelRef: 'codex:big', agentId: 'codex', tokens: 42, pct: 100, apiPriceUsd: 5 }]);
  expect(summary.days.slice(-2)).toEqual([
    {
      date: '2026-03-02',
      totalUsd: 3,
      totalTokens: 0,
      byAgent: { agt_a: 0, gone: 3 },
      byAgentTokens: { agt_a: 0, gone: 0 },
    },
    {
      date: '2026-03-03',
      totalUsd: 1,
      totalTokens: 1142,
      byAgent: { agt_a: 1, gone: 0 },
      byAgentTokens: { agt_a: 1142, gone: 0 },
    },
  ]);
  expect(summariseSpend([], 'today', [], now)).toMatchObject({ avgUsd: 0, agents: [], days: [{ byAgent: {} }] });
});
