/*
 * Checks what a parent's transcript tells of a child's work: the status reported, and why the turn
 * that followed failed. Both functions start from the first report for 'child', whose time then
 * decides which runs count as following it.
 */
import { describe, expect, test } from 'vitest';

import { followUpTurnFailure, reportedStatusOf } from './hand-off-reports.ts';
import type { AgentRunStatus } from './runs.ts';

/**
 * The first four entries must be passed over without throwing. The last is a second report for the
 * same child, which must not win.
 */
const reporting = (metadata: Record<string, unknown>) => [
  null,
  'noise',
  { metadata: null },
  { metadata: { reportOf: 'other', reportStatus: 'succeeded' } },
  { metadata: { reportOf: 'child', ...metadata } },
  { metadata: { reportOf: 'child', reportStatus: 'cancelled' } },
];

// The report is chosen before its status is parsed, so an unknown or absent status gives undefined
// and does not fall through to the later 'cancelled'.
test.each([
  [reporting({ reportStatus: 'failed' }), 'failed'],
  [reporting({ reportStatus: 'exploded' }), undefined],
  [reporting({}), undefined],
  [[], undefined],
])('%#: the first report decides the status', (messages, status) => {
  expect(reportedStatusOf(messages, 'child')).toBe(status);
});

describe('the turn after a report', () => {
  // Start times are compared as strings, which works because they share one format with the
  // report's time.
  const run = (time: string, status: AgentRunStatus, errorKind?: string, errorMessage?: string) => ({
    startedAt: `2026-01-01T${time}:00Z`,
    status,
    errorKind,
    errorMessage,
  });
  const reported = reporting({ at: '2026-01-01T10:00:00Z' });
  const early = run('09:00', 'failed', 'transport');
  const late = run('10:01', 'failed', 'timeout');

  // A message goes before an error kind, and that before the fixed sentence. The latest failure is
  // found by start time: 10:03 wins although it is listed first. A report without a time lets
  // every run count, even the one at 09:00.
  test.each([
    ['failed for its kind of error', [late, early], reported, 'timeout'],
    ['failed with a message', [run('10:01', 'failed', 'timeout', 'No answer came.')], reported, 'No answer came.'],
    ['failed without a reason', [run('10:01', 'failed')], reported, 'The follow-up turn failed.'],
    ['failed last', [run('10:03', 'failed', 'transport'), late], reported, 'transport'],
    ['was repeated with success', [late, run('10:05', 'succeeded')], reported, undefined],
    ['is going', [late, run('10:05', 'running')], reported, undefined],
    ['was cancelled after a failure', [late, run('10:05', 'cancelled')], reported, 'timeout'],
    ['has not begun', [early], reported, undefined],
    ['follows a report without a time', [early], reporting({}), 'transport'],
    ['follows no report', [late], [], undefined],
  ])('%s', (_name, runs, messages, failure) => {
    expect(followUpTurnFailure(runs, messages, 'child')).toBe(failure);
  });
});
