/*
 * Checks that run records parse with defaults, and that a stopped run gets a readable reason.
 */
import { expect, test } from 'vitest';

import { AgentRun, RunBudgetStop, stoppedReason } from './runs.ts';

const run = {
  id: 'r',
  agentId: 'agt_a',
  trigger: 'chat',
  status: 'running',
  startedAt: '2026-01-01T00:00:00Z',
  threadId: 't',
};

// An error kind outside RunErrorKind must parse, because the field is a plain string, and an
// unknown field must survive instead of being dropped.
test('a run fills in what its writer left out and keeps what a newer one added', () => {
  const newer = { ...run, errorKind: 'of a later version', confidence: { of: 'a later version' } };
  expect(AgentRun.parse(newer)).toEqual({
    ...newer,
    costUsd: 0,
    costStatus: 'estimated',
    touchedPages: [],
    title: '',
  });
});

// The limit's lower bound includes 0; with a stricter one, such a run's record would fail to
// parse.
test('a run that a budget of 0 stopped can be read back', () => {
  const budgetStop = { scope: 'month', limitUsd: 0 };
  expect(AgentRun.parse({ ...run, status: 'failed', budgetStop }).budgetStop).toEqual(budgetStop);
  expect(RunBudgetStop.safeParse({ scope: 'run', limitUsd: -1 }).success).toBe(false);
});

// 'constructor' is a name every plain object inherits, so the lookup must see own entries only.
// 'timeout' is a known kind without a phrase and gets the general one.
test.each([
  ['budget_exceeded', 'stopped at its budget cap'],
  ['step_limit', 'stopped at its step limit'],
  ['tool_loop', 'stopped after repeating one tool call'],
  ['timeout', 'stopped at a limit'],
  ['constructor', 'stopped at a limit'],
  [undefined, 'stopped at a limit'],
])('a run ended by %s %s', (errorKind, phrase) => {
  expect(stoppedReason(errorKind)).toBe(phrase);
});
