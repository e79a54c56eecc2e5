import type { Occurrence, TaskStatus } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { countLanes, taskRows, unlistedSubtasks } from './task-rows.ts';

const NOW = Date.parse('2026-03-05T12:00:00Z');
const ago = (hours: number): string => new Date(NOW - hours * 3_600_000).toISOString();
const task = (id: string, more: Partial<TaskStatus> = {}): TaskStatus =>
  ({ id, name: id, path: `Tasks/${id}.md`, subtasks: [], enabled: true, nextDueAt: null, ...more }) as TaskStatus;
const run = (taskId: string, status: Occurrence['status'], startedAt: string, endedAt?: string): Occurrence =>
  ({ id: `occ_${taskId}`, taskId, status, startedAt, endedAt, steps: [] }) as unknown as Occurrence;

test('the list has the latest activity first, and what never began last', () => {
  const tasks = [
    task('never begun'),
    task('fired lately', { schedule: '0 9 * * *', nextDueAt: ago(-20), lastFiredAt: ago(3) }),
    task('at work', { agent: 'agt_scout' }),
    task('to be judged'),
    task('ticked off', { status: 'done', statusAt: ago(2) }),
    task('long over', { status: 'cancelled', statusAt: ago(50) }),
  ];
  const rows = taskRows(tasks, [run('at work', 'running', ago(1)), run('to be judged', 'waiting', ago(4))], NOW);
  expect(rows.map((row) => [row.task.id, row.lane, row.status])).toEqual([
    ['at work', 'running', 'running'],
    ['ticked off', 'done', 'done'],
    ['fired lately', 'scheduled', undefined],
    ['to be judged', 'your-turn', 'waiting'],
    ['long over', 'archive', 'cancelled'],
    ['never begun', 'todo', undefined],
  ]);
  expect(countLanes(rows.slice(0, 4)).map(({ label, count }) => `${count} ${label}`)).toEqual([
    '1 scheduled',
    '1 running',
    '1 your turn',
    '1 done',
  ]);
});

test('a subtask is lost when its task does not name it', () => {
  const pages = [task('a', { parent: 'gone' }), task('b', { parent: 'a' }), task('c', { parent: 'a' }), task('d')];
  pages[0]!.subtasks = ['b'];
  expect(unlistedSubtasks(pages).map(({ id }) => id)).toEqual(['a', 'c']);
});
