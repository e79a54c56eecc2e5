/*
 * Checks which event kinds count as page events and how the jobs and follow-ups files parse. A
 * file that carries only its version fills up to the empty state.
 */
import { expect, test } from 'vitest';

import { EventKind, isPageEvent } from './events.ts';
import { emptyFollowUps, FollowUpsFile } from './follow-ups.ts';
import { emptyJobsState, JobsStateFile } from './jobs.ts';

test('four kinds of event are about pages', () => {
  expect(EventKind.options.filter(isPageEvent)).toEqual(['page.created', 'page.changed', 'page.moved', 'page.deleted']);
});

/**
 * Times are plain strings here, so only the missing note can get this record refused.
 */
const followUp = { id: 'fu_1', threadId: 't', dueAt: 'soon', createdAt: 'now' };

test.each([
  ['jobs', JobsStateFile, { formatVersion: 3 }, emptyJobsState()],
  ['jobs of another version', JobsStateFile, { formatVersion: 2, jobs: {} }, undefined],
  ['a job with a key too many', JobsStateFile, { formatVersion: 3, jobs: { a: { late: true } } }, undefined],
  ['follow-ups', FollowUpsFile, { formatVersion: 1 }, emptyFollowUps()],
  ['a follow-up without a note', FollowUpsFile, { formatVersion: 1, followUps: [followUp] }, undefined],
])('reads a file with %s', (_name, schema, content, read) => {
  // A refused parse has no data, so `undefined` in the table means refusal.
  expect(schema.safeParse(content).data).toEqual(read);
});
