/*
 * Checks the records and ids of threads, and how a message's metadata tells the person's own words
 * from those the application added in the user role.
 */
import { expect, test } from 'vitest';

import { ThreadFileId, ThreadId } from './thread-ids.ts';
import { isPersonsWord, isRelayedMessage, ThreadMeta } from './threads.ts';

// `mood` stands for a field this schema does not know; parsing must keep it, or saving the record
// again would lose it.
test('a meta record fills in its totals and keeps the fields of a newer version', () => {
  const meta = { id: 't', agentId: 'agt_a', createdAt: 'then', updatedAt: 'now', mood: ['later'] };
  expect(ThreadMeta.parse(meta)).toEqual({
    ...meta,
    title: '',
    usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    costUsd: 0,
    costStatus: 'estimated',
    runCount: 0,
    compactionSeq: 0,
  });
});

// These ids become parts of file paths, so separators and ".." must fail. An extension of 12
// characters passes and one of 13 does not.
test.each([
  [ThreadId, 'a_B-9', true],
  [ThreadId, 'a.b', false],
  [ThreadId, '../b', false],
  [ThreadId, 'a\n', false],
  [ThreadId, '', false],
  [ThreadFileId, 'f-1', true],
  [ThreadFileId, 'f-1.abcdefghijkl', true],
  [ThreadFileId, 'f-1.abcdefghijklm', false],
  [ThreadFileId, 'f.tar.gz', false],
  [ThreadFileId, 'f.p_g', false],
  [ThreadFileId, '..', false],
])('%#: %j may be an id: %s', (schema, id, allowed) => {
  expect(schema.safeParse(id).success).toBe(allowed);
});

// A project note is the exception: it is not relayed, yet it is not the person's word either.
test.each([
  [undefined, false, true],
  [{ runId: 'r', at: 'now' }, false, true],
  [{ reportOf: 't' }, true, false],
  [{ noticeOf: 'q' }, true, false],
  [{ followUpOf: 'f' }, true, false],
  [{ canvasRenderFailureOf: 'c' }, true, false],
  [{ projectNote: 'event' as const }, false, false],
])('a message with %j is relayed: %s, and the person said it: %s', (metadata, relayed, said) => {
  expect(isRelayedMessage(metadata)).toBe(relayed);
  expect(isPersonsWord({ role: 'user', metadata })).toBe(said);
});
