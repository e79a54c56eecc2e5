import type { AgentRun, Occurrence, RoutineStatus, TaskStatus } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { ONE_DAY_MS, routineRunLanes, taskLanes } from './lanes.ts';
import { ranOnLabel, withRanOn } from './ran-on.ts';
import { deleteConsequences, filterTaskRows, peekList, recurringTasks } from './task-lists.ts';

const now = Date.parse('2026-03-05T12:00:00Z');
const ago = (ms: number): string => new Date(now - ms).toISOString();
const task = (id: string, fields: Partial<TaskStatus> = {}): TaskStatus =>
  ({ id, name: id, path: `Tasks/${id}.md`, enabled: true, nextDueAt: null, subtasks: [], ...fields }) as TaskStatus;
const occurrence = (id: string, taskId: string, fields: Partial<Occurrence> = {}): Occurrence =>
  ({ id, taskId, status: 'running', startedAt: ago(60_000), steps: [{ state: 'done' }], ...fields }) as Occurrence;

const shown = (lanes: ReturnType<typeof taskLanes>) =>
  Object.fromEntries(
    Object.entries(lanes).flatMap(([lane, items]) =>
      items.length
        ? [
            [
              lane,
              items.map((item) =>
                'occurrence' in item ? item.occurrence.id : 'task' in item ? item.task.id : item.id,
              ),
            ],
          ]
        : [],
    ),
  );

test.each<[string, Partial<TaskStatus>, Partial<Occurrence>[], Record<string, string[]>]>([
  ['one to do', {}, [], { todo: ['t'] }],
  ['a subtask', { parent: 'x' } as Partial<TaskStatus>, [], {}],
  ['a template', { path: 'team:Templates/t.md' }, [], {}],
  ['a subtask at work', { parent: 'x' } as Partial<TaskStatus>, [{}], { running: ['o0'] }],
  ['one that repeats', { schedule: '0 9 * * *', nextDueAt: ago(-1) }, [{}], { scheduled: ['t'], running: ['o0'] }],
  ['one that waits for events', { on: [{ event: 'run.failed' }] }, [], { scheduled: ['t'] }],
  ['one that ignores events', { on: [{ event: 'run.failed' }], enabled: false }, [], {}],
  ['a single run that is past', { at: ago(5) }, [], {}],
  ['a single run that was missed', { at: ago(5), missedAt: ago(5) }, [], { todo: ['t'] }],
  ['one that ran and stays open', {}, [{ status: 'done', endedAt: ago(5) }], { todo: ['t'], done: ['o0'] }],
  [
    'one that needs the person',
    {},
    [{ status: 'waiting' }, { status: 'failed', startedAt: ago(1) }],
    { yourTurn: ['o1', 'o0'] },
  ],
  [
    'one that ended a day ago',
    { status: 'done' },
    [{ status: 'cancelled', endedAt: ago(ONE_DAY_MS) }],
    { archive: ['o0'] },
  ],
  ['one that its page ended', { status: 'done', statusAt: ago(5) }, [], { done: ['t'] }],
  ['one that ended nobody knows when', { status: 'done', statusAt: 'once' }, [], {}],
  ['one that was skipped', {}, [{ status: 'skipped', endedAt: ago(5) }], { todo: ['t'] }],
])('%s', (_, fields, occurrences, lanes) => {
  const made = occurrences.map((entry, index) => occurrence(`o${index}`, 't', entry));
  expect(shown(taskLanes([task('t', fields)], [...made, occurrence('lost', 'gone')], now))).toEqual(lanes);
});

test('of the runs of one routine conversation only the newest counts', () => {
  const run = (id: string, fields: Partial<AgentRun>): AgentRun =>
    ({ id, threadId: id[0], trigger: 'routine', status: 'succeeded', startedAt: ago(9), ...fields }) as AgentRun;
  const routine = (agentId: string, nextDueAt: string | null, enabled = true): RoutineStatus =>
    ({ agentId, name: agentId, nextDueAt, enabled, missedAt: null }) as RoutineStatus;
  const lanes = routineRunLanes(
    [routine('late', ago(-9)), routine('soon', ago(-1)), routine('paused', null), routine('off', ago(-1), false)],
    [
      run('a1', { status: 'failed' }),
      run('a2', { status: 'running', startedAt: ago(1) }),
      run('b1', { status: 'stopped', trigger: 'event' }),
      run('c1', {}),
      run('d1', { startedAt: ago(ONE_DAY_MS) }),
      run('e1', { trigger: 'chat' }),
      run('f1', { taskId: 'tsk_1' }),
    ],
    now,
  );
  expect(lanes.scheduled.map(({ agentId }) => agentId)).toEqual(['soon', 'late']);
  const { running, yourTurn, done, archive } = lanes;
  expect([running, yourTurn, done, archive].map((lane) => lane.map((entry) => entry.run.id))).toEqual([
    ['a2'],
    ['b1'],
    ['c1'],
    ['d1'],
  ]);
});

test('work of another device says so', () => {
  const devices = new Map([['o', 'Studio']]);
  const labels = (['running', 'waiting', 'failed'] as const).map((status) => ranOnLabel({ id: 'o', status }, devices));
  expect(labels).toEqual(['Running on Studio', 'Waiting for you on Studio', 'Ran on Studio']);
  const card = { occurrence: occurrence('here', 't'), task: task('t') };
  expect(withRanOn(card, devices)).toBe(card);
});

test('lists of tasks', () => {
  const tasks = [
    task('zip', { schedule: '0 9 * * *' }),
    task('arc', { on: [{ event: 'run.failed' }], subtasks: ['tsk_a'] }),
    task('tsk_a', { parent: 'arc', schedule: '0 9 * * *' }),
    task('tsk_b', { parent: 'arc' }),
  ];
  expect(recurringTasks(tasks).map(({ id }) => id)).toEqual(['arc', 'zip']);
  expect(peekList(tasks, 3, false)).toEqual({ tasks: tasks.slice(0, 3), hiddenCount: 1 });
  expect(peekList(tasks, 9, false).hiddenCount + peekList(tasks, 1, true).hiddenCount).toBe(0);
  const rows = [{ agent: 'a', lane: 'todo' }, { lane: 'done' }];
  expect([filterTaskRows(rows, 'all', 'all'), filterTaskRows(rows, 'a', 'done')]).toEqual([rows, []]);
  expect([
    deleteConsequences({ target: 'task', subtaskCount: 2, deleteBehaviour: 'permanent' }),
    deleteConsequences({ target: 'template', subtaskCount: 0, deleteBehaviour: 'trash' }),
  ]).toEqual([
    'Removes this task and its subtasks. The pages are deleted permanently; file copies go to the trash. Run history is kept.',
    'Removes this template. The pages and file copies go to the trash. Tasks created from this template are kept.',
  ]);
});
