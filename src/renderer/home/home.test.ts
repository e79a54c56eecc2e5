import {
  type AgentRun,
  type Checkpoint,
  CLOUD_ACTOR,
  type Persona,
  type Registration,
  type RoutineStatus,
  type TaskStatus,
} from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { activityFeed } from './activity-feed.ts';
import { greeting } from './greeting.ts';
import { today } from './today.ts';

const time = (hour: number, minute = 0, day = 5): Date => new Date(2026, 2, day, hour, minute);
const iso = (...of: Parameters<typeof time>): string => time(...of).toISOString();

test.each([
  [4, 59, ' ', 'Working late.'],
  [5, 0, '', 'Good morning.'],
  [12, 0, ' Mara ', 'Good afternoon, Mara.'],
  [18, 0, 'Mara', 'Good evening, Mara.'],
])('at %i:%i', (hour, minute, name, words) => {
  expect(greeting(name, time(hour, minute).getTime())).toBe(words);
});

const run = (id: string, fields: Partial<AgentRun> = {}): AgentRun =>
  ({
    id,
    threadId: id,
    agentId: 'agt_a',
    trigger: 'chat',
    status: 'succeeded',
    startedAt: iso(8),
    title: '',
    ...fields,
  }) as AgentRun;

test('today holds what was due and what is still to come', () => {
  const daily = '0 9 * * *';
  const task = (id: string, fields: Partial<TaskStatus>): TaskStatus =>
    ({ id, name: id, nextDueAt: null, lastFiredAt: null, ...fields }) as TaskStatus;
  const inCloud = { status: 'approved', scheduler: 'cloud', nextFiringAt: iso(11) } as Registration;
  const rows = today({
    routines: [
      { agentId: 'agt_a', schedule: daily, nextDueAt: iso(9, 0, 6), lastFiredAt: iso(9, 0) } as RoutineStatus,
      { agentId: 'agt_b', schedule: daily, nextDueAt: iso(9, 0, 6), lastFiredAt: iso(9, 0, 4) } as RoutineStatus,
    ],
    tasks: [
      task('late', { agent: 'agt_a', at: iso(15), nextDueAt: iso(15) }),
      task('cloud', { schedule: '0 11 * * *', nextDueAt: iso(23) }),
      task('resting', { nextDueAt: iso(14) }),
      task('missed', { schedule: '0 8 * * *', missedAt: iso(8) }),
    ],
    runs: [
      run('r1', { trigger: 'routine', startedAt: iso(9, 1) }),
      run('r2', { trigger: 'routine', startedAt: iso(9, 2), threadId: 'asks' }),
      run('r3', { taskId: 'late', startedAt: iso(10) }),
    ],
    waitingThreads: new Set(['asks']),
    registrationOf: (id) => ({ cloud: inCloud, resting: { ...inCloud, status: 'paused' as const } })[id] ?? null,
    agentName: (id) => id,
    now: time(12).getTime(),
  });
  expect(rows.map(({ key, at, detail, outcome }) => [key, new Date(at).getHours(), detail, outcome])).toEqual([
    ['task:missed', 8, 'Missed · Every day at 08:00', null],
    ['routine:agt_a', 9, 'Every day at 09:00', 'waiting'],
    ['task:cloud', 11, 'Every day at 11:00', null],
    ['task:late', 15, expect.stringMatching(/^agt_a · Once, /), null],
  ]);
});

test('the feed tells each change once, with what made it', () => {
  const change = (id: string, minute: number, fields: Partial<Checkpoint>): Checkpoint =>
    ({
      id,
      pagePath: `${id}.md`,
      status: 'applied',
      intent: 'write',
      before: 'a',
      after: 'b',
      endedAt: iso(9, minute),
      actor: { kind: 'user', id: 'u', displayName: 'mara' },
      ...fields,
    }) as Checkpoint;
  const template = { kind: 'system', id: 'template:fair', displayName: 'Fair season' } as const;
  const of = { runId: 'r1', pagePath: 'Plan.md' };
  const rows = activityFeed({
    runs: [
      run('r1', { endedAt: iso(10) }),
      run('r2', { agentId: 'agt_gone', status: 'failed', threadId: 't', title: 'Count [[Ships]]' }),
    ],
    checkpoints: [
      change('c1', 1, of),
      change('c2', 2, of),
      change('c3', 3, { ...of, status: 'pending' }),
      change('c4', 4, { ...of, status: 'rejected' }),
      change('new', 5, { before: '' }),
      change('gone', 6, { after: '', actor: { kind: 'external', id: 'filesystem' } }),
      change('moved', 7, { intent: 'move', before: 'old.md', after: 'moved.md' }),
      change('memory', 7, { intent: 'move', pagePath: 'user:Agents/memory/agt_a/Prices.md' }),
      change('elsewhere', 7, { after: '', actor: CLOUD_ACTOR }),
      change('folder', 8, { intent: 'create_folder', before: '', after: '' }),
      change('t1', 9, { actor: template }),
      change('t2', 10, { actor: template }),
    ],
    threadTitles: new Map(),
    waitingThreads: new Set(['r1']),
    personas: [{ id: 'agt_a', name: 'Scout' } as Persona],
  });
  expect(
    rows.map(
      (row) =>
        `${row.actor} ${row.verb} ${row.kind === 'page' ? row.path : row.subject}${row.kind === 'run' ? row.changes : ''}`,
    ),
  ).toEqual([
    'Scout asked you about Untitled chat, edited 1 page, proposed 1 change',
    'Fair season installed 2 pages',
    'mara created folder.md',
    'mara moved moved.md',
    'Corvelane Cloud deleted elsewhere.md',
    'Outside the app deleted gone.md',
    'mara created new.md',
    'A deleted agent failed Count Ships',
  ]);
});
