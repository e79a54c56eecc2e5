import { expect, it } from 'vitest';
import {
  SettleThreadCheckpointRequest,
  ThreadListEntry,
  ThreadRecord,
  WriteThreadMessagesRequest,
} from './cloud-threads.ts';

it('settles a proposal in one of two ways', () => {
  const change = { before: '', after: 'a', endedAt: '2026-01-01T10:00:00Z' };
  const settles = (more: object) => SettleThreadCheckpointRequest.safeParse({ version: 1, ...more }).success;
  expect(settles({ status: 'applied', change })).toBe(true);
  expect(settles({ status: 'applied' })).toBe(false);
  expect(settles({ status: 'rejected' })).toBe(true);
  expect(settles({ status: 'rejected', change })).toBe(false);
});

it('reads threads with what newer versions wrote into them', () => {
  const updatedAt = '2026-01-01T10:00:00Z';
  expect(ThreadListEntry.safeParse({ id: 'a', updatedAt, meta: null, waiting: false }).success).toBe(true);
  expect(WriteThreadMessagesRequest.safeParse({ version: 1, messages: [] }).success).toBe(false);
  const record = { meta: null, messages: [], revision: 0, runs: [], checkpoints: [], later: 1 };
  const keys = ThreadRecord.safeParse(record).error?.issues.flatMap((issue) => ('keys' in issue ? issue.keys : []));
  expect(keys).toEqual(['later']);
});
