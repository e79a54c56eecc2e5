/*
 * Checks the project schemas and the two small functions that put a thread's state and a lack of
 * progress into words. Stored records may leave out settings and get defaults, while the same
 * fields are required in a project that is reported to a window.
 */
import { expect, test } from 'vitest';

import { firstIssueSentence } from '../../util/problem.ts';
import { DoneItemOp } from './done-items.ts';
import { ProjectListItem } from './project-views.ts';
import { ProjectRecord, threadStateOf, threadsWithoutProgress } from './projects.ts';

const stored = { id: 'prj_a1', threadId: 't', createdAt: 'now' };

test('a stored project has defaults; a reported one must say', () => {
  expect(ProjectRecord.parse(stored)).toEqual({ ...stored, monthlyCapUsd: 25, stuckThreads: 3, status: 'active' });
  const listed = { ...stored, kind: 'project', name: 'Trip', folder: 'Projects/Trip' };
  // The cap is missing too, but `status` is declared before it and so is the first issue.
  expect(firstIssueSentence(ProjectListItem, listed)).toMatch(/^status must be one of/);
});

// A broken project may lack an id but not its error. Adding an empty item is refused, yet removing
// one is allowed.
test.each([
  [ProjectRecord, { ...stored, stuckThreads: 1 }, true],
  [ProjectRecord, { ...stored, stuckThreads: 1.5 }, false],
  [ProjectRecord, { ...stored, monthlyCapUsd: 0 }, false],
  [ProjectListItem, { kind: 'broken', folder: 'Projects/Trip', name: 'Trip', error: 'id is required' }, true],
  [ProjectListItem, { kind: 'broken', folder: 'Projects/Trip', name: 'Trip' }, false],
  [DoneItemOp, { kind: 'add', text: '' }, false],
  [DoneItemOp, { kind: 'remove', text: '' }, true],
])('%#: %j is valid: %s', (schema, value, valid) => {
  expect(schema.safeParse(value).success).toBe(valid);
});

// Order matters: a running thread is working even when it waits for the person, and waiting
// outranks a run that succeeded.
test.each([
  ['running', true, 'working'],
  ['succeeded', true, 'waiting'],
  ['succeeded', false, 'done'],
  ['failed', false, 'failed'],
  ['cancelled', false, 'stopped'],
  ['stopped', false, 'stopped'],
] as const)('a thread whose run is %s, waiting: %s, is %s', (status, waits, state) => {
  expect(threadStateOf(status, waits)).toBe(state);
});

test.each([
  [0, '0 threads in a row finished without ticking anything'],
  [1, '1 thread in a row finished without ticking anything'],
])('%d', (count, sentence) => {
  expect(threadsWithoutProgress(count)).toBe(sentence);
});
