import type { AgentRun, Occurrence, Task, TaskStatus, ThreadMessage } from '@corvelane/protocol';
import { typedOver } from '@corvelane/protocol/util/typed-over';
import { expect, test } from 'vitest';
import { activityEntries, costOfRuns, lastAssistantText } from './activity.ts';
import {
  blankForm,
  blankStep,
  draftOf,
  formFromTemplate,
  formOf,
  problemOf,
  type TaskForm,
  withIdsOf,
  withKeysOf,
} from './task-form.ts';
import { runningRunOf, taskLaneOf } from './task-lane.ts';
import { isoToLocal, localToIso } from './task-schedule.ts';

const task = (fields: Partial<Task>): Task =>
  ({ id: 'tsk_a', name: 'Tidy', prompt: '', requireReview: false, attachments: [], subtasks: [], ...fields }) as Task;
const form = (fields: Partial<TaskForm>): TaskForm => ({ ...blankForm('agt_a'), name: 'Tidy', ...fields });

test.each<[Partial<TaskForm>, string | null]>([
  [{}, null],
  [{ name: ' . ' }, 'A task needs a name.'],
  [{ mode: 'cron', cron: ' ' }, 'Pick how often this repeats.'],
  [{ mode: 'cron', cron: '0 25 * * * ' }, '“0 25 * * *” names no time to run. Write five parts, such as 0 9 * * 1-5.'],
  [{ mode: 'at' }, 'Pick the date and time to run this.'],
  [{ mode: 'at', atLocal: '2026-03-05T09:00' }, null],
  [{ rows: [blankStep('a', '')] }, 'Every subtask needs a name.'],
])('a form with %j: %s', (fields, problem) => expect(problemOf(form(fields))).toBe(problem));

test('only the time of the chosen kind is saved', () => {
  const times = { cron: '0 9 * * *', atLocal: '2026-03-05T09:00' };
  const at = new Date(2026, 2, 5, 9).toISOString();
  expect(draftOf(form({ ...times, mode: 'cron' }))).toMatchObject({ schedule: '0 9 * * *' });
  expect(draftOf(form({ ...times, mode: 'at' }))).toMatchObject({ at });
  expect(draftOf(form({ ...times, mode: 'now' }))).not.toHaveProperty('at');
  expect(isoToLocal(localToIso('2026-03-05T09:00:30'))).toBe('2026-03-05T09:00');
  expect([localToIso('2026-03-05 09:00'), localToIso('2026-03-05T9:00'), isoToLocal('soon')]).toEqual(['', '', '']);
});

test('a task from a template gets steps and files of its own', () => {
  const step = task({ id: 'tsk_b', name: 'Step', attachments: ['b.txt'] });
  const { files, rows } = formFromTemplate(task({ attachments: ['a.txt'] }), [step]);
  expect(files).toEqual({ attachments: [], attachmentSources: ['a.txt'], uploads: [] });
  expect(rows).toMatchObject([{ key: 'template-tsk_b', files: { attachments: [], attachmentSources: ['b.txt'] } }]);
  expect(rows[0]).not.toHaveProperty('id');
});

test('what is typed while a task is being saved stays, and nothing is saved twice', () => {
  const [sentFile, newFile] = [new File([], 'a.txt'), new File([], 'b.txt')];
  const uploads = (...files: File[]) => ({ attachments: [], attachmentSources: [], uploads: files });
  const row = { ...blankStep('new-1', ''), name: 'Step', files: uploads(sentFile) };
  const sent = form({ rows: [row], files: uploads(sentFile) });
  const typed = {
    ...sent,
    prompt: 'Begin with the attic.',
    files: uploads(sentFile, newFile),
    rows: [blankStep('new-2', ''), { ...row, name: 'First step' }],
  };
  const read = formOf(task({ attachments: ['tsk_a-a.txt'] }), [
    task({ id: 'tsk_b', name: 'Step', attachments: ['tsk_b-a.txt'] }),
  ]);
  const after = typedOver(sent, typed, withKeysOf(withIdsOf(read, sent), read));
  expect(after.prompt).toBe('Begin with the attic.');
  expect(after.files).toEqual({ attachments: ['tsk_a-a.txt'], attachmentSources: [], uploads: [newFile] });
  expect(after.rows).toMatchObject([
    { key: 'new-2' },
    { key: 'new-1', id: 'tsk_b', name: 'First step', files: { attachments: ['tsk_b-a.txt'], uploads: [] } },
  ]);
});

const NOW = Date.parse('2026-03-05T12:00:00Z');
const hoursAgo = (hours: number): string => new Date(NOW - hours * 3_600_000).toISOString();
const occurrence = (status: string, fields: object = {}): Occurrence =>
  ({ id: 'occ', taskId: 'tsk_a', status, steps: [], startedAt: hoursAgo(1), ...fields }) as unknown as Occurrence;

test.each<[string, Partial<TaskStatus>, Occurrence[], string | null]>([
  ['done', { status: 'done', statusAt: hoursAgo(23) }, [], null],
  ['archive', { status: 'done', statusAt: hoursAgo(25) }, [], null],
  ['archive', { status: 'cancelled' }, [], null],
  ['your-turn', { enabled: false, schedule: '0 9 * * *' }, [occurrence('waiting')], null],
  ['running', {}, [occurrence('done'), occurrence('running')], null],
  ['paused', { enabled: false, schedule: '0 9 * * *' }, [], null],
  ['todo', { enabled: false }, [], null],
  ['scheduled', { enabled: true, on: [{ event: 'run.failed' }] }, [], null],
  ['scheduled', { enabled: true }, [], hoursAgo(-1)],
])('a task in the lane "%s": %j', (lane, fields, occurrences, next) => {
  expect(taskLaneOf({ id: 'tsk_a', enabled: true, ...fields }, occurrences, NOW, next)).toBe(lane);
});

test('stopping ends the newest run that is not known to have ended', () => {
  const runs = [
    { id: 'r1', status: 'running' },
    { id: 'r2', status: 'failed' },
  ] as AgentRun[];
  const steps = [
    { state: 'done', runIds: ['r0'] },
    { state: 'running', runIds: ['r1', 'r2'] },
  ];
  expect(runningRunOf(occurrence('running', { steps }), runs)).toBe('r1');
  expect(runningRunOf(occurrence('running', { steps: [{ state: 'running', runIds: ['r2'] }] }), runs)).toBeNull();
  expect(runningRunOf(occurrence('waiting', { steps }), runs)).toBeNull();
});

test('the history adds up what was paid, and quotes the last words of a run', () => {
  const run = (id: string, costUsd: number, costStatus: string) => ({ id, costUsd, costStatus }) as AgentRun;
  const [first, second, onPlan] = [run('a', 0.5, 'estimated'), run('b', 0.25, 'actual'), run('c', 3, 'plan')];
  expect([costOfRuns([first, second, onPlan]), costOfRuns([onPlan]), costOfRuns([])]).toEqual([
    '~$0.750',
    'on your plan',
    '',
  ]);
  const entries = activityEntries(
    [occurrence('done', { steps: [{ runIds: ['a', 'gone'] }] }), occurrence('running', { startedAt: hoursAgo(0) })],
    [first],
  );
  expect(entries.map(({ occurrence: { status }, steps }) => [status, steps.flatMap(({ runs }) => runs)])).toEqual([
    ['running', []],
    ['done', [first]],
  ]);

  const says = (runId: string, ...texts: string[]) =>
    ({
      role: 'assistant',
      parts: [{ type: 'tool-read' }, ...texts.map((text) => ({ type: 'text', text }))],
      metadata: { runId },
    }) as unknown as ThreadMessage;
  expect(lastAssistantText([says('a', 'One ', ' ', 'two'), says('a'), says('b', 'Other')], 'a')).toBe('One\n\ntwo');
  expect(lastAssistantText([says('b', 'Other')], 'a')).toBeNull();
});
