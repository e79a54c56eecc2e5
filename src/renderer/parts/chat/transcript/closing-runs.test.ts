import type { AgentRun } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { closingRuns } from './closing-runs.ts';

const run = (id: string, status: string): AgentRun => ({ id, status, startedAt: `2026-01-0${id}` }) as AgentRun;
const entries = [
  { id: 'question', runId: '1' },
  { id: 'reply', runId: '1' },
  { id: 'next question', runId: '5' },
];

test.each<[string, AgentRun[], Record<string, string>]>([
  ['under the last entry of a run', [run('1', 'succeeded')], { reply: '1' }],
  ['not while it goes on', [run('1', 'running')], {}],
  ['of the run that went on after a failure', [run('2', 'succeeded'), run('1', 'failed')], { reply: '2' }],
  [
    'of the last try',
    [run('1', 'failed'), run('2', 'failed'), run('3', 'stopped'), run('4', 'running')],
    { reply: '3' },
  ],
  ['of the run itself, when it came to its end', [run('1', 'succeeded'), run('2', 'failed')], { reply: '1' }],
  ['of each question', [run('1', 'failed'), run('5', 'succeeded')], { reply: '1', 'next question': '5' }],
])('a reply tells the end %s', (_, runs, expected) => {
  const closing = Array.from(closingRuns(entries, runs), ([entry, { id }]) => [entry, id]);
  expect(Object.fromEntries(closing)).toEqual(expected);
});
