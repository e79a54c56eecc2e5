import type { CostStatus, Project, ProjectFile, ProjectThread, ProjectThreadState } from '@corvelane/protocol';
import { expect, test, vi } from 'vitest';
import { donePercent, spendLabel } from '../parts/work/project-labels.ts';
import { changeRunner } from './changes.ts';
import {
  BLANK_FORM,
  defaultFolder,
  formOf,
  type ProjectForm,
  projectFormProblem,
  settingsOf,
} from './form/project-form.ts';
import { projectFileFace, projectFileGroups, projectFileKind, projectThreadGroups } from './project-groups.ts';

test.each<[number, number, CostStatus, string]>([
  [0, 25, 'actual', '$0 / $25'],
  [0.0456, 25, 'estimated', '~$0.046 / $25'],
  [3.5, 12.5, 'actual', '$3.50 / $12.50'],
  [0, 25, 'unknown', 'not priced / $25'],
  [0.9996, 25, 'actual', '$1.00 / $25'],
  [0.0004, 25.5, 'actual', '<$0.001 / $25.50'],
  [-1, 25, 'actual', '$0 / $25'],
])('%d of %d, %s: %s', (spent, cap, status, label) => expect(spendLabel(spent, cap, status)).toBe(label));

test.each([
  [0, 0, 0],
  [1, 3, 33],
  [1, 8, 13],
])('%d of %d done is %d %%', (done, total, percent) => expect(donePercent(done, total)).toBe(percent));

const NOT_A_FOLDER = 'A project name must be usable as a folder name.';
const NO_CAP = 'The monthly cap must be above zero.';
const OUTSIDE = 'A project needs a folder among your files.';
const NO_GUARD = 'The stall guard is a whole number of threads, at least 1.';
test.each<[Partial<ProjectForm>, string | null]>([
  [{ name: ' Orchard ' }, null],
  [{ name: ' ' }, 'A project needs a name.'],
  [{ name: 'a/b' }, NOT_A_FOLDER],
  [{ name: 'CON' }, NOT_A_FOLDER],
  [{ name: '...' }, NOT_A_FOLDER],
  [{ folder: ' Launch/ ' }, null],
  [{ folder: '../Launch' }, OUTSIDE],
  [{ folder: 'team:Agents' }, OUTSIDE],
  [{ coordinator: '' }, 'Pick a coordinator.'],
  [{ monthlyCap: '' }, NO_CAP],
  [{ monthlyCap: '-1' }, NO_CAP],
  [{ monthlyCap: 'much' }, NO_CAP],
  [{ stuck: '2.5' }, NO_GUARD],
  [{ stuck: '' }, NO_GUARD],
])('a project with %j: %s', (fields, problem) => {
  const form = { ...BLANK_FORM, name: 'Orchard', ...fields };
  expect(projectFormProblem(form, true)).toBe(problem);
  // The name of one that is there already cannot change, whatever it is.
  if ('name' in fields) expect(projectFormProblem(form, false)).toBeNull();
});

test('a project without a coordinator of its own has the assistant, and keeps what its form does not show', () => {
  const project = { name: 'A', goal: 'G', context: ['B.md'], monthlyCapUsd: 12.5, stuckThreads: 2 } as Project;
  expect(settingsOf(formOf(project))).toEqual({
    goal: 'G',
    context: ['B.md'],
    coordinator: 'agt_assistant',
    monthlyCapUsd: 12.5,
    stuckThreads: 2,
    on: [],
  });
  expect(['', 'Plan: B', '..'].map(defaultFolder)).toEqual(['Projects/', 'Projects/Plan B', 'Projects/']);
});

test('what stopped or failed waits for the person, as what asks does', () => {
  const thread = (state: ProjectThreadState) => ({ threadId: state, state }) as ProjectThread;
  const groups = projectThreadGroups((['done', 'failed', 'waiting', 'stopped'] as const).map(thread));
  expect(groups.map(({ label, threads }) => [label, threads.map(({ threadId }) => threadId)])).toEqual([
    ['Waiting for you', ['failed', 'waiting', 'stopped']],
    ['Working', []],
    ['Done', ['done']],
  ]);
});

test('files stand in their groups by their paths', () => {
  const file = (path: string, group: ProjectFile['group']): ProjectFile => ({ path, name: path, group });
  const groups = projectFileGroups([file('b.md', 'notes'), file('a.md', 'notes'), file('c.pdf', 'files')]);
  expect(groups.map(({ files }) => files.map(({ path }) => path))).toEqual([['c.pdf'], ['a.md', 'b.md'], []]);
  const paths = ['A/plan.md', 'A/data.xyz', 'A/board.excalidraw', 'A/index.htm'];
  expect(paths.map(projectFileKind)).toEqual([undefined, undefined, 'canvas', 'html']);
  expect(paths.map((path) => projectFileFace(path).title)).toEqual(['plan', 'data.xyz', 'board', 'index']);
});

test('changes are sent one after another, and one that fails stops none', async () => {
  const told: string[] = [];
  const runner = changeRunner({ error: (text) => void told.push(text) });
  const first = Promise.withResolvers<void>();
  const second = vi.fn(async () => undefined);
  const undo = vi.fn();
  const changes = [runner.run(() => first.promise, undo), runner.run(second)];
  await Promise.resolve();
  expect([runner.busy(), second.mock.calls.length]).toEqual([true, 0]);
  first.reject(new Error('This project is paused.'));
  await Promise.all(changes);
  expect([runner.busy(), second.mock.calls.length, undo.mock.calls.length]).toEqual([false, 1, 1]);
  expect(told).toEqual(['This project is paused.']);
});
