/*
 * Pins down the arithmetic that decides how much of a conversation a model is sent. The cases
 * follow the order of use: a budget from the model, pruning and digesting decided against it, the
 * count of messages in the tail, and long results put aside. No model or store is needed, as a map
 * stands in for the spill.
 */
import type { ModelMessage } from 'ai';
import { expect, test } from 'vitest';
import {
  contextBudgetFor,
  decideDigest,
  decidePrune,
  digestGuards,
  projectedInputTokens,
  tailTokens,
} from './budget.ts';
import { resultCap, spillOver } from './result-caps.ts';
import { tailMessageCount } from './tail.ts';

// The reserve for the answer stops at 16,384: 200,000 - 16,384 = 183,616, of which 75% is 137,712.
// Without a model it is 128,000 - 8,192. In the third case 4,096 would remain, so the minimum of
// 8,000 applies.
test.each([
  [
    { contextWindow: 200_000, maxOutput: 64_000 },
    { usable: 183_616, soft: 137_712, digest: 156_073 },
  ],
  [null, { usable: 119_808, soft: 89_856, digest: 101_836 }],
  [
    { contextWindow: 8192, maxOutput: 4096 },
    { usable: 8000, soft: 6000, digest: 6800 },
  ],
])('the budget of %j', (model, budget) => {
  expect(contextBudgetFor(model)).toEqual(budget);
});

test('pruning begins above the soft budget, and never in short conversations', () => {
  const budget = contextBudgetFor({ contextWindow: 200_000, maxOutput: 64_000 });
  expect([137_712, 137_713].map((tokens) => decidePrune(tokens, budget))).toEqual([false, true]);
  const small = contextBudgetFor({ contextWindow: 8192 });
  // Here the soft limit is only 6,000, so the floor of 20,000 decides, and it counts as over.
  expect([19_999, 20_000].map((tokens) => decidePrune(tokens, small))).toEqual([false, true]);
  const chars = { transcriptChars: 400, newMessageChars: 41 };
  // A count of 0 gives way to the estimate: 400 characters make 100 tokens, and 41 round up to 11.
  expect(projectedInputTokens({ ...chars, lastRunInputTokens: 0 })).toBe(111);
  expect(projectedInputTokens({ ...chars, lastRunInputTokens: 500 })).toBe(511);
});

test.each([
  [{ runCount: 13, digestedAtRun: 10 }, false],
  [{ runCount: 14, digestedAtRun: 10 }, true],
  [{ runCount: 15, digestFailedAtRun: 12 }, false],
  [{ runCount: 16, digestFailedAtRun: 12 }, true],
  [{ runCount: 3 }, false],
])('after the runs of %j a digest is due: %s', (meta, due) => {
  // 200,000 tokens exceed the digest limit of 101,836, so the guards alone decide. Each needs a
  // distance of four runs: 13 - 10 is too few, 14 - 10 is enough.
  const budget = contextBudgetFor(null);
  expect(decideDigest({ prunedTokens: 200_000, budget, ...digestGuards(meta) })).toBe(due);
});

const says = (text: string): ModelMessage => ({ role: 'assistant', content: text });
const calls = (toolCallId: string): ModelMessage => ({
  role: 'assistant',
  content: [{ type: 'tool-call', toolCallId, toolName: 'read', input: {} }],
});
const results = (toolCallId: string): ModelMessage => ({
  role: 'tool',
  content: [{ type: 'tool-result', toolCallId, toolName: 'read', output: { type: 'text', value: 'x'.repeat(400) } }],
});

// In the last case the call for result 1 is nowhere, so the search reaches the start in vain and
// the tail falls back to two messages.
test.each([
  ['fits as a whole', [says('a'), says('b'), says('c')], 10_000, 3],
  ['keeps two messages however long', [says('a'), says('b'.repeat(900)), says('c')], 1, 2],
  ['reaches back to the call of its first result', [says('a'), calls('1'), results('1'), says('c')], 1, 3],
  ['stays short when no start keeps every pair', [results('0'), says('b'), results('1'), says('c')], 1, 2],
])('a tail %s', (_, messages, tokens, count) => {
  expect(tailMessageCount(messages, tokens)).toBe(count);
});

test('a result over the cap is kept aside, with a preview that tells where', async () => {
  // For 2,000 tokens the share is 1,200 characters, raised to the preview's 1,500.
  expect([undefined, 128_000, 32_768, 8192, 2000].map(resultCap)).toEqual([50_000, 50_000, 19_660, 4915, 1500]);
  expect([undefined, 200_000, 400_000, 8000].map(tailTokens)).toEqual([19_200, 30_000, 40_000, 10_000]);
  const kept = new Map<string, string>();
  const spill = async (key: string, text: string): Promise<void> => void kept.set(key, text);
  const at = { cap: 50_000, keep: 1500, key: 'call_1', spill };
  expect(await spillOver('a'.repeat(50_000), at)).toHaveLength(50_000);
  const preview = await spillOver('a'.repeat(73_402), at);
  expect(preview.slice(1500)).toBe(
    '\n\nShowing 1,500 of 73,402 characters. Read it whole with read_file at result://call_1.',
  );
  expect(kept.get('call_1')).toHaveLength(73_402);
});
