/*
 * Checks the task schemas and the helpers for repeating tasks and subtasks against small literal
 * values. Rejections are compared as the first issue sentence, while accepted values are parsed
 * and compared whole, which also shows the defaults filled in and the fields dropped. The tests
 * share only a constant id, so they can run in any order.
 */
import { expect, test } from 'vitest';

import { firstIssueSentence } from '../../util/problem.ts';
import { Occurrence } from './occurrences.ts';
import {
  isRecurringTask,
  ONE_WHEN,
  orderedSubtasks,
  orphanSubtasks,
  RunsWhere,
  TaskDefinition,
  TaskFrontmatter,
  TaskStatus,
} from './tasks.ts';

const id = 'tsk_a1';

// Undefined means that the value is accepted. An empty schedule still counts as set beside `at`,
// because the rule compares with undefined. The refused template fields come in the order of the
// schema, not of the input.
test.each([
  [TaskFrontmatter, { id }, undefined],
  [TaskFrontmatter, { id, schedule: '0 9 * * *', at: '2026-01-01' }, ONE_WHEN],
  [TaskFrontmatter, { id, schedule: '', at: '2026-01-01' }, ONE_WHEN],
  [TaskFrontmatter, { id: 'tsk_A1' }, 'id id must look like tsk_<random>'],
  [TaskDefinition, { schedule: '0 9 * * *', at: '2026-01-01' }, ONE_WHEN],
  [
    TaskDefinition,
    { sources: [], schedule: '', at: '', runAfter: '2026-01-01' },
    'uses a task field a template cannot carry: runAfter, sources',
  ],
  [RunsWhere, { kind: 'other_device', deviceName: 'Laptop' }, undefined],
  [RunsWhere, { kind: 'other_device' }, 'deviceName is required'],
  [RunsWhere, { kind: 'nowhere', deviceName: 'Laptop' }, expect.any(String)],
])('%#: %j has the problem %s', (schema, value, problem) => {
  // toEqual is needed here, since toBe would not match expect.any(String).
  expect(firstIssueSentence(schema, value)).toEqual(problem);
});

test('a template says what a task does, not which task it is', () => {
  expect(TaskDefinition.parse({ id, agent: 'agt_scout', title: 'Weekly' })).toEqual({
    agent: 'agt_scout',
    requireReview: false,
  });
});

test('the scheduler always says when a task ran, if only that it never did', () => {
  const task = { id, name: 'Weekly', prompt: '', path: 'team:Tasks/Weekly.md', enabled: true };
  const times = { lastFiredAt: null, nextDueAt: null, missedAt: null };
  expect(TaskStatus.safeParse({ ...task, ...times }).success).toBe(true);
  // The three times may be null but not left out.
  expect(firstIssueSentence(TaskStatus, { ...task, ...times, lastFiredAt: undefined })).toBe('lastFiredAt is required');
});

test.each([
  [{ schedule: '0 9 * * *' }, true],
  [{ on: [{ event: 'run.failed' as const }] }, true],
  [{ on: [] }, false],
  [{}, false],
])('a task with %j repeats: %s', (task, repeats) => {
  expect(isRecurringTask(task)).toBe(repeats);
});

test('an occurrence keeps the fields of a newer version, its steps do not', () => {
  const occurrence = { id: 'occ_1', taskId: id, trigger: 'cron', status: 'running', startedAt: 'now', mood: 'good' };
  expect(Occurrence.parse({ ...occurrence, steps: [{ state: 'pending', mood: 'good' }] })).toEqual({
    ...occurrence,
    steps: [{ state: 'pending', runIds: [] }],
  });
});

test('the list of a task decides which are its subtasks, and in which order', () => {
  const task = (taskId: string, more = {}) => ({ id: taskId, subtasks: [], ...more });
  const parent = task('tsk_p', { subtasks: ['tsk_b', 'tsk_gone', 'tsk_a'] });
  const all = [parent, task('tsk_a', { parent: 'tsk_p' }), task('tsk_b'), task('tsk_c', { parent: 'tsk_p' })];
  // tsk_b names no parent and still counts, because the parent's list holds it; tsk_gone has no
  // task and is passed over. tsk_c names tsk_p, but no list holds it, so it is an orphan.
  expect(orderedSubtasks(parent, all).map((one) => one.id)).toEqual(['tsk_b', 'tsk_a']);
  expect(orphanSubtasks(all).map((one) => one.id)).toEqual(['tsk_c']);
});
