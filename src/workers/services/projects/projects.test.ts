import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineClient, ProjectSummary } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ModelServer, type Reply, startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { keysFor, type RunningEngine, startEngine } from '../../test/running-engine.ts';

let engine: RunningEngine;
let models: ModelServer;
let ask: EngineClient;

/**
 * The id in the front matter is what `coordinator` in `wish` refers to; without this page creating
 * a project would be refused.
 */
const boss = '---\nid: agt_boss\nmodel: openai:gpt-6-luna\n---\n\nSee to it.\n';

/**
 * Called by each test and not by `beforeEach`, because the pages have to be there when the engine
 * starts. The keys come from `models`, which must be up by then.
 */
async function open(pages: Record<string, string> = {}): Promise<void> {
  engine = startEngine({ pages: { 'Team/Agents/Boss.md': boss, ...pages }, secrets: keysFor(models) });
  ask = (await engine.window()).ask;
}

beforeEach(async () => {
  models = await startModelServer();
});
afterEach(async () => {
  await engine.stop();
  await models.close();
});

/**
 * Reads from disk and not through the engine, so it shows what was really written.
 */
const page = (path: string): string => readFileSync(join(engine.root, 'Data', path), 'utf8');
const wish = {
  goal: 'Plant trees',
  context: ['Brief.md'],
  coordinator: 'agt_boss',
  monthlyCapUsd: 25,
  stuckThreads: 3,
};
const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);

test('a project is made in a new folder, and in one with pages and words of its own', async () => {
  const own = 'Our first client.\n\nContext: they are few, but kind.\n';
  await open({
    'Data/Clients/Acme/Acme.md': `---\ntags: [client]\n---\n\n${own}`,
    'Data/Clients/Acme/Definition of done.md': 'What we promised:\n\n- [x] A call\n- [ ] A visit\n',
    'Data/Clients/Acme/Attachments/Report.txt': 'Old',
    'Data/Clients/Acme/Letter.md': 'Dear Acme',
    'Data/report.txt': 'New',
  });
  const made = await ask['project.create']({ ...wish, name: 'Q3 plan', by: 'Ada' });
  expect(made.folder).toBe('Projects/Q3 plan');
  expect(page('Projects/Q3 plan/Q3 plan.md')).toMatch(/\n---\n\nPlant trees\n\nContext: \[\[Brief\]\]\n$/);
  // The folder already has a page of its own, so the project is called Acme after it and
  // `Whatever` is not used. The slash at the end of the folder is dropped.
  const acme = await ask['project.create']({
    ...wish,
    name: 'Whatever',
    folder: 'Clients/Acme/',
    by: 'Ada',
    attachmentSources: ['report.txt'],
    uploads: [{ name: 'C:\\\\tmp\\\\REPORT.txt', bytes: bytesOf('Newer') }],
  });
  expect(acme.folder).toBe('Clients/Acme');
  const text = page('Clients/Acme/Acme.md');
  expect(text).toMatch(/^---\ntags: \[client\]\nproject:/);
  // The goal goes in front of the words that were there. Read back, both together are the goal,
  // and the line beginning with `Context:` stays part of it because it holds no link.
  expect(text).toContain(`\n\nPlant trees\n\n${own}`);
  const { project, files, items } = await ask['project.get']({ id: acme.id });
  expect(project).toMatchObject({ name: 'Acme', context: ['Brief.md'], goal: `Plant trees\n\n${own.trim()}` });
  expect(items).toMatchObject([
    { text: 'A call', status: 'done' },
    { text: 'A visit', status: 'open' },
  ]);
  // Names are compared without regard to case. `Report.txt` is there already, so the copied
  // `report.txt` becomes `report 2.txt`, and the upload, stripped of its Windows folders, becomes
  // `REPORT 3.txt`. The project page and the list of what is done are not among the files.
  expect(files.map(({ path }) => path.slice('Clients/Acme/'.length)).toSorted()).toEqual([
    'Attachments/REPORT 3.txt',
    'Attachments/Report.txt',
    'Attachments/report 2.txt',
    'Letter.md',
  ]);
  expect(page('Clients/Acme/Attachments/Report.txt')).toBe('Old');
  expect(page('Clients/Acme/Letter.md')).toBe('Dear Acme');
  // The settings are written whole, and still no word of it goes.
  await ask['project.update']({ ...wish, id: acme.id, goal: project.goal, context: [] });
  expect(page('Clients/Acme/Acme.md')).toContain(own.trim());
  // Of a form that began earlier only what the person changed there is taken.
  await ask['project.update']({ ...wish, id: acme.id, stuckThreads: 5, began: wish });
  // The form still says `Plant trees` and `Brief.md`, just as `began` does, so both count as
  // untouched and the newer goal and empty context stay. Only `stuckThreads` differs, 3 against 5,
  // and is taken.
  expect((await ask['project.get']({ id: acme.id })).project).toMatchObject({
    goal: project.goal,
    context: [],
    stuckThreads: 5,
  });

  await vi.waitFor(async () => {
    const { projects } = await ask['project.list']({});
    expect((projects as ProjectSummary[]).map(({ name, state }) => [name, state])).toEqual([
      ['Acme', 'idle'],
      ['Q3 plan', 'idle'],
    ]);
  }, 20_000);
  expect((await ask['thread.list']({})).threads).toEqual([]);
});

test('what cannot be a project is refused with its sentence, and leaves nothing behind', async () => {
  const off = '---\nid: agt_off\nactive: false\n---\n';
  await open({ 'Team/Agents/Off.md': off, 'Data/Old/Old.md': '---\nproject: { id: prj_1 }\n---\n' });
  // Each pair is the part that spoils an otherwise good request and a piece of the message
  // expected. `toThrow` looks for the piece anywhere in the message, so a field name is enough.
  const refused: [object, string][] = [
    [{ attachmentSources: ['gone.txt'] }, 'gone.txt'],
    [{ coordinator: 'agt_gone' }, 'The coordinator of this project no longer exists: agt_gone'],
    [{ coordinator: 'agt_off' }, 'Off is switched off, so it cannot coordinate a project.'],
    [{ folder: 'team:Agents' }, 'A project needs a folder among your files.'],
    [{ folder: '../out' }, 'A project needs a folder among your files.'],
    [{ name: '///' }, 'name is empty once made safe'],
    [{ monthlyCapUsd: 0 }, 'monthlyCapUsd'],
  ];
  for (const [part, sentence] of refused) {
    await expect(ask['project.create']({ ...wish, name: 'A', by: 'Ada', ...part })).rejects.toThrow(sentence);
  }
  // The page in `Old` has a project with an id but no `threadId`, so the refusal names the missing
  // field.
  await expect(ask['project.create']({ ...wish, name: 'A', by: 'Ada', folder: 'Old' })).rejects.toThrow('threadId');
  // Only the folder from the start is there: none of the refused requests has left a `Projects`
  // folder.
  expect((await ask['workspace.tree']({ namespace: 'content' })).tree.map(({ path }) => path)).toEqual(['Old']);
  await expect(ask['project.get']({ id: 'prj_gone' })).rejects.toThrow('project not found: prj_gone');
  await ask['project.create']({ ...wish, name: 'A', by: 'Ada' });
  await expect(ask['project.create']({ ...wish, name: 'A', by: 'Ada' })).rejects.toThrow(
    'Projects/A is already a project.',
  );
  // A project that cannot be read is still listed, as broken, and does not make the whole list
  // fail.
  expect((await ask['project.list']({})).projects).toMatchObject([{ name: 'A' }, { kind: 'broken', name: 'Old' }]);
});

const call = (name: string, input: object): Reply => ({ calls: [{ name, input }] });
/**
 * The prompt begins with `Please` and the title, which lets a later reply be aimed at the new
 * thread with `^Please plan`.
 */
const thread = (title: string): Reply => call('create_task', { agent: 'agt_boss', title, prompt: `Please ${title}` });
/**
 * Takes the first project of the list, so it suits only tests that have a single one.
 */
const summary = async (): Promise<ProjectSummary> => (await ask['project.list']({})).projects[0] as ProjectSummary;
const until = (state: Partial<ProjectSummary>): Promise<void> =>
  vi.waitFor(async () => expect(await summary()).toMatchObject(state), 30_000);
const asked = (): string[] => models.asked.map(({ lastText }) => lastText);

test('agents bring a project to its end by themselves', async () => {
  await open();
  const evidence = { text: 'It names nine.', paths: ['Plan.md'] };
  // Each reply waits for a text that the one before brings about: defining what is done answers
  // `Added`, which leads to the thread; its end leads to the review, whose tick answers `Ticked`.
  // Last the coordinator hears that `plan` has finished.
  models.reply(
    { to: '^This project was just created', ...call('define_done', { add: ['A plan'] }) },
    { to: '^Added', ...thread('plan') },
    { to: '^Please plan', ...call('write_file', { path: 'Projects/Trees/Plan.md', content: 'Nine trees' }) },
    { to: '^Review the thread', ...call('mark_done', { item: 'A plan', status: 'done', evidence }) },
    { to: '^Ticked', text: 'The plan is there.' },
    { to: 'finished "plan"', text: 'That was all.' },
  );
  const { id, threadId } = await ask['project.create']({ ...wish, name: 'Trees', by: 'Ada' });
  await until({ state: 'done', doneCount: 1, itemCount: 1 });
  expect(page('Projects/Trees/Plan.md')).toBe('Nine trees');
  // The project can be done before the coordinator has written its last words, so they are waited
  // for separately.
  await vi.waitFor(async () => {
    const { messages } = await ask['thread.get']({ id: threadId });
    expect(JSON.stringify(messages.at(-1))).toContain('That was all.');
  }, 20_000);
  const { threads, summary: last } = await ask['project.get']({ id });
  expect(threads).toMatchObject([{ title: 'plan', state: 'done', review: 'The plan is there.' }]);
  expect(last.state).toBe('done');
});

test('limits and a pause hold a project up, and the person lets it go on', async () => {
  await open();
  // `dig` ticks nothing, which is enough to hold the project up at `stuckThreads: 1`, so `dig
  // deeper` is refused. The last reply stalls, which keeps its thread at work until the pause
  // stops it.
  models.reply(
    { to: '^This project was just created', ...thread('dig') },
    { to: 'finished "dig"', ...thread('dig deeper') },
    { to: 'Use a spade', ...thread('dig with it') },
    { to: '^Please dig with it', text: 'one two three', breaks: 'stall' },
  );
  const { id, threadId } = await ask['project.create']({ ...wish, name: 'Trees', by: 'Ada', stuckThreads: 1 });
  // The same hold is worded for two readers: the agent is told to wait for the person, and the
  // person is addressed as `you`.
  const heldUntil = (word: string): string =>
    `1 thread in a row finished without ticking anything, so no new thread starts until ${word} what to try next.`;
  await vi.waitFor(() => expect(asked()).toContain(heldUntil('the person says')), 30_000);
  const sentence = heldUntil('you say');
  await until({ state: 'waiting', heldUp: sentence });
  const start = () => ask['project.startThread']({ id, title: 'A', prompt: 'B' });
  await expect(start()).rejects.toThrow(sentence);

  const attachments = [{ name: 'spade.txt', bytes: bytesOf('Iron') }];
  // A message from the person in the project's own thread lifts the hold, so the coordinator can
  // start `dig with it`. Its attachment lands in the project's folder.
  await ask['agent.run']({ agentId: 'agt_boss', threadId, prompt: 'Use a spade', attachments });
  expect(page('Projects/Trees/Attachments/spade.txt')).toBe('Iron');
  await until({ state: 'working', working: 1 });
  await ask['project.pause']({ id });
  await until({ state: 'paused', working: 0 });
  await expect(start()).rejects.toThrow('This project is paused.');
  // Counted before resuming, so that only texts sent afterwards can satisfy the check below.
  const before = models.asked.length;
  await ask['project.resume']({ id });
  await vi.waitFor(() => expect(asked().slice(before).join()).toContain('was stopped part-way through'), 30_000);

  // What the threads have used already exceeds so small a cap. Raising `stuckThreads` to 9 rules
  // out the other hold, so the refusal can come only from the cap.
  await ask['project.update']({ ...wish, id, monthlyCapUsd: 0.000001, stuckThreads: 9 });
  await until({ heldUp: expect.stringContaining('of its $0.000001 cap this month') });
  await expect(start()).rejects.toThrow('until you raise the cap in Project settings.');
  // `wish` brings the cap back to 25 dollars, and the same request that was just refused now goes
  // through.
  await ask['project.update']({ ...wish, id, stuckThreads: 9 });
  expect(await start()).toEqual({ threadId: expect.any(String) });
  await ask['project.delete']({ id });
  expect((await ask['project.list']({})).projects).toEqual([]);
  const { entries } = await ask['trash.list']({});
  const own = entries.find(({ originalPath }) => originalPath === 'Projects/Trees/Trees.md')!;
  await ask['trash.restore']({ id: own.id, actor: { kind: 'user', id: 'ada' } });
  // The id and the thread are kept in the project's page, so restoring that page alone brings back
  // the same project.
  await until({ id, threadId });
});
