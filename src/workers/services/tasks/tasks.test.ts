import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineClient, Occurrence } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ModelServer, startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { keysFor, newFolder, type RunningEngine, startEngine } from '../../test/running-engine.ts';

let engine: RunningEngine;
let models: ModelServer;
let ask: EngineClient;

/**
 * The routine gives the scout something that can be switched on beside the tasks.
 */
const scout = '---\nid: agt_scout\nmodel: openai:gpt-6-luna\nroutine:\n  schedule: "0 9 * * *"\n---\n\nLook around.\n';

/**
 * Passing the root of an engine that has stopped starts a new one on the same folder, as a restart
 * would. The model server must be running, since the keys are made for it.
 */
async function open(pages: Record<string, string> = {}, root = newFolder(), isBrought = false): Promise<void> {
  engine = startEngine({
    root,
    isBrought,
    pages: { 'Team/Agents/Scout.md': scout, ...pages },
    secrets: keysFor(models),
  });
  ask = (await engine.window()).ask;
}

beforeEach(async () => {
  models = await startModelServer();
});
afterEach(async () => {
  // The engine goes first, so that no run is left asking a server that has closed.
  await engine.stop();
  await models.close();
});

/**
 * Waits until the newest occurrence has this status, then reads it once more, so that the caller
 * gets it whole.
 */
const occurrence = async (taskId: string, status: Occurrence['status']): Promise<Occurrence> => {
  const newest = async () => (await ask['occurrence.list']({ taskId, limit: 1 })).occurrences[0];
  await vi.waitFor(async () => expect(await newest()).toMatchObject({ status }), 30_000);
  return (await newest())!;
};
/**
 * Reads from disk, past the engine, to see what is really written.
 */
const page = (path: string): string => readFileSync(join(engine.root, path), 'utf8');
/**
 * Sorted, because the order in which a folder is read is not fixed.
 */
const taskPages = (): string[] =>
  readdirSync(join(engine.root, 'Team/Tasks'))
    .filter((name) => name.endsWith('.md'))
    .toSorted();
const work = { prompt: 'Water them', agent: 'agt_scout' };

const path = 'Team/Tasks/Trees.md';
/**
 * The moment stands in quotes, since a page with a bare one is listed as broken.
 */
const trees = (at: number): string =>
  `---\nid: tsk_trees\nagent: agt_scout\nat: "${new Date(at).toISOString()}"\n---\n\nWater the trees.\n`;
/** A workspace in which another start of the application has switched work on. */
const switchedOn = {
  [path]: trees(Date.now() + 3_600_000),
  '.corvelane/workspace.json': '{ "schemaVersion": 1, "workspaceId": "garden", "createdAt": "2026-01-01T00:00:00Z" }',
  '.corvelane/switched-on.json': '{ "formatVersion": 2, "tasks": ["tsk_trees"], "routines": ["agt_scout"] }',
};

test('what another device has switched on is off here the first time, and stays as the person wants it', async () => {
  // Brought from elsewhere: the file lists both the task and the routine as switched on.
  await open(switchedOn, undefined, true);
  const enabled = async () => {
    const [{ tasks }, { routines }] = [await ask['task.list']({}), await ask['routine.list']({})];
    return [...tasks, ...routines].map((one) => one.enabled);
  };
  expect(await enabled()).toEqual([false, false]);
  // The new device has made a folder for itself, whose name the notice carries.
  const [desk] = readdirSync(join(engine.root, '.corvelane/devices'));
  expect(engine.notices).toContainEqual({ type: 'workspace.known', desk });
  await ask['routine.setEnabled']({ agentId: 'agt_scout', enabled: true });
  await engine.stop();
  // No longer brought and with no pages but the scout's, so what is on now comes from what this
  // device kept.
  await open({}, engine.root);
  // Tasks come before routines, so the task is still off and the routine is as the person set it.
  expect(await enabled()).toEqual([false, true]);
  expect(engine.notices).toEqual([]);
  // The file that came along is left as it was, and the person's choice did not go into it.
  expect(page('.corvelane/switched-on.json')).toBe(switchedOn['.corvelane/switched-on.json']);
});

test('a task page on disk begins at its moment, while nobody does anything', async () => {
  const root = newFolder();
  // Not brought this time, so the same file does switch the task on.
  await open(switchedOn, root);
  // Nobody could keep a moment that passes while the engine still starts.
  await ask['task.list']({});
  const at = Date.now() + 2000;
  // Written past the engine, which has to notice the new moment by itself.
  writeFileSync(join(root, path), trees(at));
  const { startedAt } = await occurrence('tsk_trees', 'done');
  // Not a moment early, and the hour-away time of the first page has given way.
  expect(Date.parse(startedAt)).toBeGreaterThanOrEqual(at);
  expect(models.asked.map(({ lastText }) => lastText)).toEqual([expect.stringContaining('Water the trees.')]);
  expect(page('Team/Tasks/Trees.md')).toContain('status: done');
});

test('a task is written with its subtasks and files, changed, run, judged and deleted', async () => {
  await open({ 'Data/plan.txt': 'Dig here' });
  const upload = { name: 'map.txt', bytes: new TextEncoder().encode('North') };
  const step = { ...work, prompt: 'Dig' };
  // The first subtask has an agent and an uploaded file. The second has no agent, so the chain
  // will stop there for a person.
  const { id, path } = await ask['task.create']({
    ...work,
    name: 'Garden',
    requireReview: true,
    attachmentSources: ['plan.txt'],
    subtasks: [
      { ...step, name: 'Dig', uploads: [upload] },
      { ...step, name: 'Dig', agent: undefined },
    ],
  });
  expect(path).toBe('team:Tasks/Garden.md');
  const { task, subtasks } = await ask['task.get']({ id });
  // Two steps of the same name get different pages, the second with a number.
  expect(subtasks.map(({ name, parent }) => [name, parent])).toEqual([
    ['Dig', id],
    ['Dig 2', id],
  ]);
  expect(task.attachments).toEqual([expect.stringContaining(`${id}-plan.txt`)]);
  const [map] = subtasks[0]!.attachments;
  // The upload is stored byte for byte and can be read through the path on the subtask.
  expect((await ask['file.read']({ path: map! })).bytes).toEqual(upload.bytes);
  await expect(ask['task.runNow']({ id: subtasks[0]!.id })).rejects.toThrow('runs as a step of its parent task');

  await ask['task.runNow']({ id });
  // The first step has run by its agent, and the chain now waits at the one without.
  const first = await occurrence(id, 'waiting');
  await ask['task.tickManual']({ occurrenceId: first.id });
  await vi.waitFor(
    async () => expect((await occurrence(id, 'waiting')).steps[2]).toMatchObject({ state: 'review' }),
    20_000,
  );
  const judge = (verdict: 'approve' | 'changes', note?: string) =>
    ask['task.verdict']({ occurrenceId: first.id, verdict, note });
  // A note of blanks counts as none.
  await expect(judge('changes', ' ')).rejects.toThrow('requesting changes needs a note');
  await judge('changes', ' Deeper ');
  // Asking for changes runs the same step again, so it now holds two runs.
  await vi.waitFor(async () => expect((await occurrence(id, 'waiting')).steps[2]!.runIds).toHaveLength(2), 20_000);
  // The note reaches the agent trimmed, as the whole of the last message.
  expect(models.asked.at(-1)?.lastText).toBe('Deeper');
  // Two approvals at once: exactly one may count, or the task would be finished twice.
  const outcomes = await Promise.allSettled([judge('approve'), judge('approve')]);
  expect(outcomes.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
  await occurrence(id, 'done');
  expect((await ask['task.get']({ id })).task.status).toBe('done');

  // Another time makes a finished task run again; the dropped step goes with its file.
  const at = new Date(Date.now() + 86_400_000).toISOString();
  // Only the second step is kept in the form below, under a new name, which leaves the first out.
  const [, second] = subtasks;
  await ask['task.update']({
    ...work,
    id,
    name: 'Orchard',
    at,
    on: [],
    subtasks: [{ ...step, id: second!.id, name: 'Plant' }],
  });
  const { tasks } = await ask['task.list']({});
  // The form names no attachments, so the plan has gone from the task too.
  expect(tasks).toMatchObject([{ name: 'Orchard', nextDueAt: at, enabled: true, attachments: [] }]);
  // The new time has cleared the done status; with it, the task would not run again.
  expect(tasks[0]).not.toHaveProperty('status');
  // The uploaded map belonged to the step that was dropped.
  await expect(ask['file.read']({ path: map! })).rejects.toThrow();
  expect(taskPages()).toEqual(['Orchard.md', 'Plant.md']);

  const { path: template } = await ask['task.saveAsTemplate']({ id });
  // One entry, since the copied subtask is listed under its template and not beside it.
  expect((await ask['task.listTemplates']({})).templates).toMatchObject([
    { path: template, subtasks: [expect.any(String)] },
  ]);
  // A template keeps no single moment.
  expect(page('Team/Templates/Orchard.md')).not.toContain('at:');
  await ask['task.delete']({ id });
  expect(taskPages()).toEqual([]);
  expect(await ask['task.list']({})).toMatchObject({ tasks: [], orphans: [] });
  // The record of what ran outlives the task's pages.
  expect((await ask['occurrence.list']({ taskId: id })).occurrences).toHaveLength(1);
  expect(page('.corvelane/switched-on.json')).not.toContain(id);
});

test('a step that no task lists is told of, and becomes a task when it is saved', async () => {
  // One page names a parent that does not exist, the other has its moment without quotes.
  await open({
    'Team/Tasks/Dig.md': '---\nid: tsk_dig\nparent: tsk_gone\n---\n\nDig.\n',
    'Team/Tasks/Plant.md': '---\nid: tsk_plant\nat: 2030-01-01T09:00:00Z\n---\n\nPlant.\n',
  });
  const { tasks, orphans, broken } = await ask['task.list']({});
  // The step is told of as an orphan and not shown among the tasks.
  expect([tasks, orphans.map(({ id }) => id)]).toEqual([[], ['tsk_dig']]);
  expect(broken).toMatchObject([{ path: 'team:Tasks/Plant.md', problem: expect.stringContaining('in quotes') }]);
  await ask['task.update']({ id: 'tsk_dig', name: 'Dig', prompt: 'Dig.', schedule: '0 9 * * *', on: [] });
  // Saving has taken away the parent and switched the task on, though nobody asked for the switch.
  expect(await ask['task.list']({})).toMatchObject({ tasks: [{ id: 'tsk_dig', enabled: true }], orphans: [] });
});

test('what others write on a task while its form is saved stays', async () => {
  await open({
    'Team/Tasks/Dig.md': '---\nid: tsk_dig\nparent: tsk_garden\n---\n\nDig.\n',
    'Team/Tasks/Garden.md':
      '---\nid: tsk_garden\nat: "2030-01-01T09:00:00Z"\nsubtasks: [tsk_dig]\n---\n\nWater the trees.\n',
  });
  const dig = { id: 'tsk_dig', name: 'Dig', prompt: 'Dig.', attachments: [] };
  // What the form knew when it opened. The form sent later differs from it only in the agent.
  const began = { name: 'Garden', prompt: 'Water the trees.', attachments: [], on: [], at: '2030-01-01T09:00:00Z' };
  const form = { ...began, id: 'tsk_garden', subtasks: [dig], began: { ...began, subtasks: [dig] } };
  const actor = { kind: 'agent', id: 'agt_scout' } as const;
  const write = (path: string, markdown: string) => ask['page.write']({ path, markdown, actor });
  // The new step's page comes before the task page that lists it.
  await write('team:Tasks/Plant.md', '---\nid: tsk_plant\nparent: tsk_garden\n---\n\nPlant.\n');
  await write('team:Tasks/Dig.md', '---\nid: tsk_dig\nparent: tsk_garden\n---\n\nDig deeper.\n');
  await write(
    'team:Tasks/Garden.md',
    '---\nid: tsk_garden\nschedule: 0 9 * * *\nsubtasks: [tsk_dig, tsk_plant]\n---\n\nWater the roses.\n',
  );

  // The form still carries the old moment, prompt and single step, but as it changed none of
  // these, they must not overwrite what was written meanwhile.
  await ask['task.update']({ ...form, agent: 'agt_scout' });
  const { task, subtasks } = await ask['task.get']({ id: 'tsk_garden' });
  expect(task).toMatchObject({ agent: 'agt_scout', schedule: '0 9 * * *', prompt: 'Water the roses.' });
  // The old moment equals the one the form began with, so it counts as untouched and does not come
  // back beside the schedule.
  expect(task).not.toHaveProperty('at');
  // Plant stays although the form never knew of it, and Dig keeps the text written by the agent.
  expect(subtasks.map(({ prompt }) => prompt)).toEqual(['Dig deeper.', 'Plant.']);
});

test('what cannot be done is refused with its sentence, and leaves nothing behind', async () => {
  await open();
  // Each row is a call, its input and a part of the sentence it must fail with.
  const refused: [keyof EngineClient, object, string][] = [
    ['task.create', { ...work, name: 'A', schedule: '0 9 * * *', at: '2030-01-01' }, 'never both'],
    ['task.create', { ...work, name: 'A', attachmentSources: ['gone.txt'] }, 'gone.txt'],
    ['task.create', { ...work, name: '///' }, 'name is empty once made safe'],
    ['task.get', { id: 'tsk_gone' }, 'task not found: tsk_gone'],
    ['task.cancel', { occurrenceId: 'occ_gone' }, 'occurrence not found: occ_gone'],
    ['task.verdict', { occurrenceId: '../x', verdict: 'stop' }, 'must not look like a path'],
    ['routine.run', { agentId: 'agt_gone' }, 'unknown agent: agt_gone'],
  ];
  for (const [method, params, sentence] of refused) {
    // The cast is needed because the parameters differ from method to method.
    await expect(ask[method](params as never)).rejects.toThrow(sentence);
  }
  // Two of the refused calls would have written a page named A.
  expect(existsSync(join(engine.root, 'Team/Tasks/A.md'))).toBe(false);
  // Without an agent, a time or subtasks, so it may be marked done directly.
  const { id } = await ask['task.create']({ name: 'By hand', prompt: '' });
  await ask['task.markDone']({ id });
  expect((await ask['task.get']({ id })).task).toMatchObject({ status: 'done' });

  await ask['routine.setEnabled']({ agentId: 'agt_scout', enabled: true });
  await ask['routine.run']({ agentId: 'agt_scout' });
  // Running a routine by hand is remembered as its last firing.
  expect((await ask['routine.list']({})).routines).toMatchObject([{ enabled: true, lastFiredAt: expect.any(String) }]);
});
