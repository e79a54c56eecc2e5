import type { DispatchedAction } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { handOffWord, sentLine } from './hand-off-word.ts';

const action = { type: 'CREATE_TASK', agent: 'agt_a', title: 'Water', prompt: 'Water it.' } as const;
const sent: Pick<DispatchedAction, 'status' | 'threadId' | 'action'> = { status: 'dispatched', threadId: 't', action };
const quiet = { running: false, waitsForPerson: false, reported: false, reportedStatus: undefined };

test.each([
  [{ status: 'rejected' }, { running: true }, 'For Quill · rejected'],
  [{}, { running: true, waitsForPerson: true }, 'Sent to Quill · working'],
  [{}, { waitsForPerson: true, reported: true }, 'Sent to Quill · waiting'],
  [{}, {}, 'Sent to Quill · working'],
  [{ threadId: undefined }, {}, 'Sent to Quill · working'],
  [{ threadId: undefined, action: { ...action, schedule: '0 9 * * *' } }, {}, 'Sent to Quill · scheduled'],
  [{}, { reported: true, reportedStatus: 'failed' }, 'Sent to Quill · failed'],
  [{}, { reported: true, reportedStatus: 'succeeded' }, 'Sent to Quill'],
  [{}, { reported: true }, 'Sent to Quill'],
] as const)('%j, %j', (entry, progress, line) => {
  expect(sentLine('Quill', handOffWord({ ...sent, ...entry }, { ...quiet, ...progress }))).toBe(line);
});
