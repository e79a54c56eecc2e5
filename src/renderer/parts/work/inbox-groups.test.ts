import type { AgentRun, Checkpoint, Occurrence, Persona, Registration, TaskStatus } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { inboxGroups, type WaitingThread } from './inbox-groups.ts';

const at = (minute: number): string => `2026-03-05T09:${String(minute).padStart(2, '0')}:00.000Z`;
const nothing: Parameters<typeof inboxGroups>[0] = {
  waiting: [],
  runs: [],
  threadTitles: new Map([['t1', 'Plant a tree']]),
  registrations: [],
  personas: [{ id: 'agt_a', name: 'Scout' } as Persona],
  tasks: [{ id: 'tsk_a', name: 'Water', path: 'Water.md', agent: 'agt_a' } as TaskStatus],
  pending: [],
  occurrences: [],
  projects: [],
  now: Date.parse(at(59)),
};
const thread = (threadId: string, minute: number, ids: { questions?: string[]; pending?: string[] }): WaitingThread =>
  ({
    threadId,
    agentId: 'agt_a',
    title: threadId.toUpperCase(),
    updatedAt: at(minute),
    questions: (ids.questions ?? []).map((id) => ({ id })),
    pending: (ids.pending ?? []).map((id) => ({ id })),
  }) as WaitingThread;
const run = (id: string, threadId: string, minute: number, fields: Partial<AgentRun> = {}): AgentRun =>
  ({
    id,
    threadId,
    agentId: 'agt_a',
    trigger: 'chat',
    status: 'failed',
    startedAt: at(minute),
    title: id,
    ...fields,
  }) as AgentRun;
const change = (id: string, minute: number, fields: Partial<Checkpoint> = {}): Checkpoint =>
  ({
    id,
    pagePath: 'Notes/Oak.md',
    endedAt: at(minute),
    actor: { kind: 'agent', id: 'agt_x' },
    ...fields,
  }) as Checkpoint;

const shown = (state: Partial<typeof nothing>): string[] =>
  inboxGroups({ ...nothing, ...state }).map(
    ({ key, source, items }) => `${key} "${source.title}": ${items.map(({ id }) => id).join(', ')}`,
  );

test.each<[string, Partial<typeof nothing>, string[]]>([
  [
    'questions come before hand-offs of the same moment, and the newest source first',
    { waiting: [thread('t1', 1, { questions: ['q1', 'q2'], pending: ['h1'] }), thread('t2', 2, { pending: ['h2'] })] },
    ['conversation:t2 "T2": handoff:h2', 'conversation:t1 "T1": question:q1, question:q2, handoff:h1'],
  ],
  [
    'only the newest run of a conversation can have failed',
    {
      runs: [
        run('r1', 't1', 1),
        run('r2', 't1', 2, { status: 'succeeded' }),
        run('r3', 't2', 3, { status: 'stopped' }),
      ],
    },
    ['conversation:t2 "r3": run:r3'],
  ],
  [
    'runs that somebody else follows, or that were dismissed, stay out',
    {
      runs: [
        run('r1', 't1', 1, { dismissedAt: at(2) }),
        run('r2', 't2', 1, { trigger: 'report' }),
        run('r3', 't3', 1, { taskId: 'tsk_a' }),
        run('r5', 't5', 1, { trigger: 'task' }),
        run('r4', 't4', 1, { status: 'cancelled' }),
      ],
    },
    [],
  ],
  [
    'changes name their conversation, or the agent that may be gone',
    {
      waiting: [thread('t2', 1, { questions: ['q'] })],
      pending: [
        change('c1', 2, { threadId: 't2' }),
        change('c2', 4, { threadId: 't1' }),
        change('c3', 3, { threadId: 't9' }),
        change('c4', 5),
      ],
    },
    [
      'agent:agt_x "A deleted agent": change:c4',
      'conversation:t1 "Plant a tree": change:c2',
      'conversation:t9 "Oak": change:c3',
      'conversation:t2 "T2": question:q, change:c1',
    ],
  ],
  [
    'conversations of a project stand under it, its tasks do not',
    {
      waiting: [thread('t1', 1, { questions: ['q'] })],
      runs: [run('r', 't2', 2)],
      occurrences: [
        { id: 'o', taskId: 'tsk_a', status: 'failed', startedAt: at(3), steps: [] } as unknown as Occurrence,
      ],
      projects: [
        { id: 'prj_1', name: 'Garden', threadIds: ['t1', 't2'] },
        { id: 'prj_2', name: 'Orchard', threadIds: ['t2'] },
      ],
    },
    ['task:tsk_a "Water": taskTurn:o', 'project:prj_2 "Orchard": run:r', 'project:prj_1 "Garden": question:q'],
  ],
  [
    'a step that asks is shown by its question alone',
    {
      occurrences: [
        { id: 'o', taskId: 'tsk_a', status: 'waiting', startedAt: at(3), steps: [{ state: 'question' }] },
      ] as unknown as Occurrence[],
    },
    [],
  ],
  [
    'cloud work rests visibly, unless the person put it to rest or its subject is gone',
    {
      registrations: (
        [
          ['p1', 'routine', 'agt_a', 'key_changed'],
          ['p2', 'task', 'tsk_a', 'access_lost'],
          ['p3', 'task', 'tsk_a', 'person'],
          ['p4', 'routine', 'agt_gone', 'key_changed'],
          ['p5', 'project', 'prj_1', 'key_changed'],
        ] as const
      ).map(
        ([id, kind, subjectId, pauseReason]) =>
          ({ id, kind, subjectId, pauseReason, status: 'paused', updatedAt: at(1) }) as Registration,
      ),
    },
    ['agent:agt_a "Scout": paused:p1', 'task:tsk_a "Water": paused:p2'],
  ],
])('%s', (_, state, groups) => expect(shown(state)).toEqual(groups));
