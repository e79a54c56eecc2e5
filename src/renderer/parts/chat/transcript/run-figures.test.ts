import { AgentRun, InputBreakdown } from '@corvelane/protocol/model/threads/runs';
import { expect, test } from 'vitest';
import { breakdownNote, breakdownRows, costTrigger, figureRows, runWord, splitModel } from './run-figures.ts';

const run = (more: object = {}): AgentRun =>
  AgentRun.parse({
    id: 'r',
    agentId: 'a',
    trigger: 'chat',
    status: 'succeeded',
    startedAt: '2026-03-05T09:00:00Z',
    threadId: 't',
    ...more,
  });
const usage = { input: 10_000, output: 200, cacheRead: 8000, cacheWrite: 0 };
const codex = { modelRef: 'codex:gpt-5', costStatus: 'plan' };

test('the figures of a run', () => {
  const ended = run({ usage, costUsd: 0.02, endedAt: '2026-03-05T09:01:05Z' });
  expect(figureRows(ended, 'Meridian 3')).toMatchObject([
    { label: 'Model', value: 'Meridian 3', under: '' },
    { label: 'Input', value: '10.0k', under: '8.0k read from cache (80%)' },
    { label: 'Output', value: '200' },
    { label: 'Total', value: '10.2k tokens', strong: true },
    { label: 'Took', value: '1m 5s' },
    { label: 'Cost', value: '~$0.020' },
  ]);
  expect(figureRows(run(), '')).toEqual([]);
});

test.each([
  [{}, ''],
  [{ usage: { ...usage, input: 0, output: 0 }, costUsd: 1 }, ''],
  [{ usage, costUsd: 0.02 }, '10.2k tokens · ~$0.020'],
  [{ usage, costStatus: 'unknown' }, '10.2k tokens · not priced'],
  [{ usage, costUsd: 0.02, ...codex }, '10.2k tokens'],
])('%j shows "%s"', (more, label) => {
  expect(costTrigger(run(more))).toBe(label);
});

test('an agent program lends its name to the model and its plan to the cost', () => {
  const onPlan = run({ ...codex, costUsd: 0.5 });
  expect(splitModel(onPlan, 'Codex · GPT-5 (high)')).toEqual({ name: 'GPT-5', under: 'via Codex · high' });
  expect(splitModel(run(), 'Meridian (high)')).toEqual({ name: 'Meridian', under: 'high' });
  expect(figureRows(onPlan, 'Codex').at(-1)).toEqual({
    label: 'Cost',
    value: 'ChatGPT plan',
    under: 'about $0.500 at API prices · nothing billed here',
  });
});

test('a change that waits counts more than how the run ended', () => {
  const none = { change: false, question: false, silent: false };
  expect(runWord(run({ status: 'failed' }), { ...none, change: true })).toBe('proposed');
  expect(runWord(run(), { ...none, question: true })).toBe('asked');
  expect(runWord(run({ status: 'cancelled' }), none)).toBe('stopped');
  expect([runWord(run(), none), runWord(run(), { ...none, silent: true })]).toEqual(['done', 'silent']);
});

test('the input is divided over its parts', () => {
  const none = { systemPrompt: 0, workspaceTools: 0, skills: 0, memory: 0, catalog: 0, digest: 0, summaryCall: 0 };
  const breakdown = InputBreakdown.parse({
    ...none,
    input: 400,
    basis: 'wire',
    cacheRead: 1500,
    requests: 1,
    systemPrompt: 100,
    loadedTools: [
      { connector: 'Mail', tools: 1, tokens: 100 },
      { connector: 'Files', tools: 3, tokens: 0 },
    ],
    conversation: 200,
  });
  expect(breakdownRows(breakdown)).toMatchObject([
    { label: 'System prompt', share: 0.25, color: 'var(--chart-1)' },
    { key: 'connector-0', label: 'Mail · 1 tool', color: 'var(--chart-2)' },
    { label: 'Conversation', share: 0.5, color: 'var(--chart-3)' },
  ]);
  expect(breakdownNote(breakdown)).toBe('1 request · 1.5k read from cache');
  expect(breakdownNote({ ...breakdown, requests: undefined, cacheRead: 0 })).toBe('0 read from cache');
});
