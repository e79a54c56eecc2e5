/*
 * Pins down the arithmetic of a run's accounting: adding usages, reading the SDK's counts, sharing
 * a total out in whole numbers, refusing a run over the month's budget and dividing input tokens
 * among the parts of a request. The functions are called directly with small numbers, and a stub
 * stands in for the store.
 */
import { AgentRun } from '@corvelane/protocol/model/threads/runs';
import type { LanguageModelUsage } from 'ai';
import { expect, test } from 'vitest';
import { addRequestChars, estimateInputBreakdown, requestChars, scaleToTotal } from './input-breakdown.ts';
import { addStepUsage, addUsage, emptyUsage, refusedByMonthBudget, usageFromSdk } from './usage.ts';

test('usages add up, and reasoning shows only where there was some', () => {
  const usage = { input: 1, output: 2, cacheRead: 3, cacheWrite: 4 };
  expect(addUsage(usage, { ...usage, reasoning: 5 })).toEqual({
    input: 2,
    output: 4,
    cacheRead: 6,
    cacheWrite: 8,
    reasoning: 5,
  });
  // Adding nothing must not bring in a `reasoning` key, since neither side has one.
  expect(addUsage(usage, emptyUsage())).toEqual(usage);
});

test('older counts are read for a whole call, not for a step', () => {
  const usage = { inputTokens: 10, outputTokens: 1, cachedInputTokens: 7 } as LanguageModelUsage & {
    cachedInputTokens: number;
  };
  // The same object gives 7 cached tokens as a whole call and 0 as a step, because `addStepUsage`
  // does not pass the older fields on.
  expect(usageFromSdk(usage)).toEqual({ input: 10, output: 1, cacheRead: 7, cacheWrite: 0 });
  expect(addStepUsage(emptyUsage(), { usage })).toEqual({ input: 10, output: 1, cacheRead: 0, cacheWrite: 0 });
});

// Shares are whole numbers that add up to the total unless all weights or the total are zero. In
// the last row 7 splits into 3.5, 2.1 and 1.4; rounding down gives 6, and the one left over goes
// to the largest fraction, hence 4, 2, 1.
test.each([
  [[1, 1, 1], 10, [4, 3, 3]],
  [[0, 0], 10, [0, 0]],
  [[2, 1], 0, [0, 0]],
  [[5, 3, 2], 7, [4, 2, 1]],
])('%j shared out to %i is %j', (numbers, total, shares) => {
  expect(scaleToTotal(numbers, total)).toEqual(shares);
});

// The unrounded amount decides: 4.99 passes a limit of 5, while 5.004 is refused although the
// message shows it as 5.00.
test.each([
  [undefined, 9, undefined],
  [5, 4.99, undefined],
  [5, 5.004, 'Monthly budget of $5 is spent ($5.00 used).'],
  [2.5, 3, 'Monthly budget of $2.5 is spent ($3.00 used).'],
])('a month budget of %s with %s spent', async (monthBudgetUsd, spent, errorMessage) => {
  const run = AgentRun.parse({
    id: 'r',
    agentId: 'a',
    trigger: 'chat',
    status: 'running',
    startedAt: '',
    threadId: 't',
  });
  const store = { monthSpendUsd: async () => spent };
  expect(await refusedByMonthBudget({ monthBudgetUsd, persona: { id: 'a' }, store }, run)).toBe(
    errorMessage !== undefined,
  );
  expect(run.errorMessage).toBe(errorMessage);
});

test("a run's input divides by what its requests carried", () => {
  const connectors = [
    { connector: 'Mail', prefix: 'mail__' },
    { connector: 'Mail!', prefix: 'mail___' },
    { connector: 'Files', prefix: 'files__' },
  ];
  // `mail___send` fits the prefixes of both Mail connectors but counts for the first alone.
  // `skill` and `bash` together make the 50 of the skills, and the first message is the digest.
  const request = requestChars({
    sent: { toolChars: { read_file: 100, skill: 30, bash: 20, mail___send: 40 }, messageChars: [50, 200, 100] },
    core: 'c'.repeat(300),
    memory: 'm'.repeat(60),
    catalog: '',
    startsWithDigest: true,
    connectors,
  });
  expect(request).toEqual({ parts: [300, 100, 50, 60, 0, 40, 0, 0, 50, 300], connectorTools: [1, 0, 0] });
  const chars = addRequestChars(request, request);
  // Two requests of 900 characters and 200 of the summary call make 2000 for 1000 tokens, so each
  // part gets half its characters: 600 of the core become 300. The connector still has 1 tool, not
  // 2, and those without any are left out.
  expect(
    estimateInputBreakdown({ input: 1000, cacheRead: 4, requests: 2, chars, summaryCallChars: 200, connectors }),
  ).toEqual({
    input: 1e3,
    requests: 2,
    basis: 'wire',
    cacheRead: 4,
    systemPrompt: 300,
    workspaceTools: 100,
    skills: 50,
    memory: 60,
    catalog: 0,
    loadedTools: [
      {
        connector: 'Mail',
        tools: 1,
        tokens: 40,
      },
    ],
    digest: 50,
    conversation: 300,
    summaryCall: 100,
  });
});
