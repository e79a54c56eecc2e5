/*
 * Plays whole projects through in a test office, with a model that answers from a script and a
 * clock that the tests move on. A test scripts the replies, creates a project, lets the office
 * come to rest, and then looks at summaries, pages, transcripts and the texts that the model was
 * asked. Whether something still goes on by itself is mostly seen by counting the model's turns
 * before and after some time has passed.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { textOf, userMessage } from '@corvelane/agents/threads/messages/messages';
import type { DoneItemOp, Project, ProjectCreateInput, ProjectSummary } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Reply } from '../../../../e2e/stand-ins/model-server.ts';
import { MINUTE, Office } from '../test/office.ts';
import { MOST_WAKES } from './limits.ts';

let office: Office;
/** How often others were told that a project is done. */
let finished = 0;
beforeEach(async () => {
  office = await Office.open();
  finished = 0;
  // The office is new for each test, so the listener has to be added to its engine again.
  office.place.engine.events.on((event) => {
    if (event.type === 'workspace.event' && event.event.event === 'project.finished') finished += 1;
  });
});
afterEach(() => office.close());

const wish: ProjectCreateInput = {
  name: 'Orchard',
  goal: 'Plant an orchard',
  context: [],
  coordinator: 'agt_boss',
  monthlyCapUsd: 25,
  stuckThreads: 3,
  by: 'Ada',
};
/**
 * Returns once the opening turn and what it set off have gone as far as they can, so tests can
 * look at the outcome right away.
 */
const create = async (more: Partial<ProjectCreateInput> = {}): Promise<Project> => {
  const project = await office.shift.projects.create({ ...wish, ...more }, []);
  await office.idle();
  return project;
};
const reply = (...replies: Reply[]): void => office.place.models.reply(...replies);
const call = (name: string, input: object): Reply => ({ calls: [{ name, input }] });
/**
 * Reads the file from the disk, past the engine, so the tests see what was really written.
 */
const page = (path: string): string => readFileSync(join(office.place.root, 'Data', path), 'utf8');
const asked = (): string[] => office.place.models.asked.map(({ lastText }) => lastText);

test('a coordinator defines what is to be done, hands it out, is reviewed, and ends', async () => {
  const evidence = { text: 'The plan names nine trees.', paths: ['Plan.md'] };
  // `to` is matched against the last text the model was given, which may be a prompt or the result
  // of a tool: `Added` answers define_done, `Ticked` answers mark_done.
  reply(
    { to: '^This project was just created', ...call('define_done', { add: ['There is a plan'] }) },
    { to: '^Added', ...call('create_task', { agent: 'agt_scout', title: 'Plan', prompt: 'Write the plan' }) },
    { to: '^Write the plan', ...call('write_file', { path: 'Projects/Orchard/Plan.md', content: 'Nine trees' }) },
    { to: '^Review the thread "Plan"', ...call('mark_done', { item: 'There is a plan', status: 'done', evidence }) },
    { to: '^Ticked', text: 'The plan is there.' },
    { to: 'finished "Plan"', text: 'All is done.' },
  );
  const project = await create();
  // The evidence named `Plan.md`, and the page links it by its full path within the workspace,
  // without the ending.
  expect(page('Projects/Orchard/Definition of done.md')).toBe(
    '- [x] There is a plan\n      Shown by the review: The plan names nine trees. ([[Projects/Orchard/Plan]])\n',
  );
  const { threads, files, summary: found, items } = await office.shift.projects.get(project.id);
  expect(found).toMatchObject({ state: 'done', doneCount: 1, itemCount: 1, working: 0, waitingOnYou: 0 });
  expect(found.spendUsd).toBeGreaterThan(0);
  expect(items).toMatchObject([{ by: 'review' }]);
  expect(files).toMatchObject([{ path: 'Projects/Orchard/Plan.md', group: 'files' }]);
  expect(threads).toMatchObject([
    {
      title: 'Plan',
      agentName: 'scout',
      state: 'done',
      result: 'ok',
      review: 'The plan is there.',
      files: [files[0]!.path],
    },
  ]);
  // The coordinator reads of it once it is judged, and says so. That opens nothing anew.
  expect(office.place.models.asked).toHaveLength(8);
  // The eight are three for the coordinator's opening turn (the prompt and two tool results), two
  // for the scout, two for the review and one for the report.
  expect(asked().at(-1)).toContain('Review: The plan is there.');
  expect(finished).toBe(1);
  // The coordinator's conversation and that of the review. The thread itself is not hidden, or it
  // would not be listed among the project's threads.
  expect((await office.place.store.listThreads()).filter(({ hidden }) => hidden)).toHaveLength(2);
});

/**
 * The cast hides that a name which is not listed gives undefined.
 */
const summary = async (name = 'Orchard'): Promise<ProjectSummary> =>
  (await office.shift.projects.list()).find((row) => row.name === name) as ProjectSummary;
const say = async (threadId: string, prompt: string): Promise<void> => {
  const { orchestrator } = office.shift;
  const persona = (await orchestrator.personas()).find(({ id }) => id === 'agt_boss')!;
  // `finished` covers only the run that the prompt started. Reports and threads that follow from
  // it are waited for by `idle`.
  await (
    await orchestrator.start({ persona, prompt, threadId })
  ).finished;
  await office.idle();
};
const turns = (): number => office.place.models.asked.length;
const HOUR = 60 * MINUTE;

test('a coordinator that always finds more to do is stopped, says so, and goes on at a word from the person', async () => {
  const evidence = { text: 'It is dug.', paths: [] };
  // All four calls come in one turn. The item is ticked and opened again, so the list is never
  // complete when the turn ends, and the note wakes the coordinator half a minute later.
  const calls = [
    { name: 'define_done', input: { add: ['A hole'] } },
    { name: 'mark_done', input: { item: 'A hole', status: 'done', evidence } },
    { name: 'mark_done', input: { item: 'A hole', status: 'open' } },
    { name: 'follow_up', input: { note: 'Look again', in_minutes: 0.5 } },
  ];
  reply({ to: '^(This project was just created|This is not a message|Do go on)', calls });
  const { threadId } = await create();
  const { store } = office.place;
  // Most of its life is told quickly.
  const at = office.clock.iso;
  // With a limit of 40 this writes 35 notes straight into the conversation, so a few real wakes
  // are enough to pass it.
  const notes = Array.from({ length: MOST_WAKES - 5 }, () => userMessage('News', { at, projectNote: 'event' }));
  await store.appendMessages(threadId, notes);
  await office.pass(10 * MINUTE);
  const stopped = turns();
  const heldUp = expect.stringContaining('without a word from you');
  expect(await summary()).toMatchObject({ state: 'waiting', waitingOnYou: 1, heldUp });
  // Shows that the limit was reached through the notes above and not through forty real runs.
  expect((await store.readRuns(threadId)).length).toBeLessThan(8);
  await office.pass(5 * MINUTE);
  expect(turns()).toBe(stopped);
  await say(threadId, 'Do go on');
  // Wakes are counted since the person's last word, so this one starts the count anew.
  expect(await summary()).not.toHaveProperty('heldUp');
  await office.pass(3 * MINUTE);
  expect(turns()).toBeGreaterThan(stopped + 4);
});

test('threads that tick nothing are stopped, and a word from the person lets the next one start', async () => {
  let count = 0;
  // The title is evaluated first and raises the count, so title and prompt bear the same number.
  const thread = (): Reply =>
    call('create_task', { agent: 'agt_scout', title: `Try ${++count}`, prompt: `Try ${count}` });
  // `Started.` ends the coordinator's turn after each dispatch. The next thread is therefore asked
  // for only when the one before has reported, and the ended ones add up one by one.
  reply(
    { to: '^Try', text: 'Nothing.' },
    { to: '^Review', text: 'Nothing was done.' },
    { to: /^\{"status":"dispatched"/, text: 'Started.' },
    { to: '^3 threads in a row', text: 'What now?' },
  );
  // Four threads for a limit of three: with 0, 1 and 2 ended ones a thread may start, with 3 the
  // fourth call gets the sentence below instead.
  reply(call('define_done', { add: ['Trees'] }), thread(), thread(), thread(), thread());
  const { threadId, id } = await create();
  const sentence =
    '3 threads in a row finished without ticking anything, so no new thread starts until the person says what to try next.';
  expect(asked()).toContain(sentence);
  const heldUp = sentence.replace('the person says', 'you say');
  expect(await summary()).toMatchObject({ heldUp, state: 'waiting' });
  // The person's own attempt meets the same limit, worded for the person.
  await expect(office.shift.projects.startThread(id, { title: 'A', prompt: 'Try' })).rejects.toThrow(heldUp);
  reply(thread());
  await say(threadId, 'Use a spade');
  // Three tries from before and the one after the person's word. The refused one left no thread.
  expect((await office.shift.projects.get(id)).threads).toHaveLength(4);
  expect(await summary()).not.toHaveProperty('heldUp');
});

test('at its cap a project stops, results wait for their review, and a higher cap lets it go on', async () => {
  reply(
    { to: '^This project was just', ...call('create_task', { agent: 'agt_scout', title: 'Dig', prompt: 'Dig' }) },
    { to: '^Review', text: 'Well dug.' },
  );
  // A cap so low that the first work already reaches it.
  const { id } = await create({ monthlyCapUsd: 0.00001 });
  const { spendUsd, heldUp } = await summary();
  // The spend is rounded to cents while the cap is shown as it was set, hence the uneven figures.
  expect(heldUp).toBe(
    `This project has spent $${spendUsd.toFixed(2)} of its $0.00001 cap this month, so no thread can start until you raise the cap in Project settings.`,
  );
  const stopped = turns();
  await expect(office.shift.projects.startThread(id, { title: 'A', prompt: 'Try' })).rejects.toThrow(heldUp!);
  // A whole hour, so that anything on a timer would have had its chance to start a turn.
  await office.pass(HOUR);
  expect(turns()).toBe(stopped);
  // Raising the cap wakes the coordinator by itself, without a word from the person.
  await office.shift.projects.update(id, { ...wish, monthlyCapUsd: 25 });
  await office.shift.projects.startThread(id, { title: 'Dig', prompt: 'Dig' });
  await office.pass(2 * MINUTE);
  expect(asked().some((text) => text.includes('Review: Well dug.'))).toBe(true);
});

test('a paused project starts nothing, and hears afterwards what came meanwhile', async () => {
  // The thread's answer stalls part-way, so its run is still going when the project is paused and
  // there is something to cancel.
  reply(
    { to: '^This project was just', ...call('create_task', { agent: 'agt_scout', title: 'Dig', prompt: 'hang on' }) },
    { to: '^hang', text: 'one two three', breaks: 'stall' },
  );
  const { id, threadId } = await create({ on: [{ event: 'page.changed', in: 'Notes' }] });
  expect(await summary()).toMatchObject({ state: 'working', working: 1 });
  // Already due, so the note would be delivered during the pause if the pause did not hold it
  // back.
  await office.followUp({ threadId, projectId: id, dueAt: office.clock.iso, note: 'Look at the hole' });
  await office.shift.projects.pause(id);
  await office.idle();
  const stopped = turns();
  const { engine, store } = office.place;
  await engine.pageWrite('Notes/a.md', 'New', engine.userActor);
  await office.pass(10 * MINUTE);
  expect(turns()).toBe(stopped);
  expect((await store.listRuns()).filter(({ status }) => status === 'running')).toEqual([]);
  expect(await summary()).toMatchObject({ state: 'paused', working: 0 });
  await expect(office.shift.projects.startThread(id, { title: 'A', prompt: 'B' })).rejects.toThrow(
    'This project is paused.',
  );
  await office.shift.projects.resume(id);
  await office.idle();
  // One turn for the report and the note together.
  expect(turns()).toBe(stopped + 1);
  // The first message is the opening prompt. The other two are sorted because their order does not
  // matter here. The change to `Notes/a.md` is missing, as a paused project does not listen for
  // events.
  const heard = (await store.readMessages(threadId)).filter(({ role }) => role === 'user').map(textOf);
  expect(heard.slice(1).toSorted()).toEqual(['Look at the hole', expect.stringContaining('was stopped part-way')]);
});

test('projects that listen to each other come to an end by themselves', async () => {
  reply(
    { to: '^This project was just', ...call('define_done', { add: ['Trees'] }) },
    { to: '^This turn was started', ...call('write_file', { path: 'Shared.md', content: 'x', append: true }) },
  );
  // Each project hears when the other ends and when `Shared.md` changes, and an event makes its
  // coordinator write to `Shared.md`, so the two could wake each other without end.
  const on = [{ event: 'project.finished' as const }, { event: 'page.changed' as const, in: 'Shared.md' }];
  const made = [await create({ name: 'A', on }), await create({ name: 'B', on })];
  await office.shift.projects.items(made[0]!.id, { kind: 'tick', text: 'Trees' });
  await office.pass(HOUR);
  const stopped = turns();
  // The first hour may hold echoes of the tick, the second has to be silent.
  await office.pass(HOUR);
  expect(turns()).toBe(stopped);
  // Far below the 40 wakes a single coordinator is allowed, so it was not that limit which ended
  // the exchange.
  expect(stopped).toBeLessThan(20);
  // Only A had its item ticked. B still has an open one and never ends.
  expect(finished).toBe(1);
});

test('a list that is complete is told of once, and new items open the project again', async () => {
  const { id } = await create();
  const { projects } = office.shift;
  // The changes go in one after another, as each is judged against the list that the one before
  // left.
  const edit = async (...ops: DoneItemOp[]): Promise<void> => {
    for (const op of ops) await projects.items(id, op);
    await office.idle();
  };
  // `trees ` finds `Trees`: neither case nor the space at the end keeps an item from being found.
  await edit({ kind: 'add', text: 'Trees' }, { kind: 'tick', text: 'trees ', evidence: 'See the garden' });
  expect(await summary()).toMatchObject({ status: 'done', doneCount: 1 });
  expect(page('Projects/Orchard/Definition of done.md')).toBe('- [x] Trees\n      Shown by you: See the garden\n');
  await projects.startThread(id, { title: 'Water', prompt: 'Water them' });
  await office.idle();
  // The extra thread brought no new item, so the project is done once more but others are not told
  // a second time.
  expect([(await summary()).status, finished]).toEqual(['done', 1]);
  // An open item makes the project active and forgets that its end was told, so the next end
  // counts as a new one.
  await edit({ kind: 'add', text: 'Fruit' });
  expect(await summary()).toMatchObject({ status: 'active' });
  // Somebody ticks it in the page itself.
  const { engine } = office.place;
  // This goes past `projects.items`, so the project has to notice the change of its page by
  // itself.
  await engine.pageWrite('Projects/Orchard/Definition of done.md', '- [x] Trees\n- [x] Fruit\n', engine.userActor);
  await office.idle();
  expect([(await summary()).status, finished]).toEqual(['done', 2]);
  await projects.pause(id);
  await projects.resume(id);
  // Resuming makes it active for a moment, then the complete list ends it again. That end was
  // already told, so the count stays at 2.
  expect([(await summary()).status, finished]).toEqual(['done', 2]);
  // Leaves an empty list, which neither completes a project nor opens it again.
  await edit({ kind: 'remove', text: 'Fruit' }, { kind: 'remove', text: 'Trees' });
  await projects.delete(id);
  expect(await projects.list()).toEqual([]);
  // The conversations outlive the folder, since the cost is read from them.
  expect(await office.place.store.listThreads()).not.toEqual([]);
});

test('a review that fails twice says why', async () => {
  // The pattern fails every attempt at the review alike, so the second try ends like the first.
  reply(
    { to: '^This project was just', ...call('create_task', { agent: 'agt_scout', title: 'Dig', prompt: 'Dig' }) },
    { to: '^Review', status: 401, message: 'No such key' },
  );
  const { id } = await create();
  await office.pass(MINUTE);
  const { threads } = await office.shift.projects.get(id);
  expect(threads).toMatchObject([{ review: expect.stringMatching(/^The review failed: .*No such key.*\.$/) }]);
  // The coordinator is told of the failure in the place where the judgement would stand, so it is
  // not left waiting for one.
  expect(asked().at(-1)).toContain('Review: The review failed');
});

test('a coordinator goes on with a thread that knows the matter, and hears from it again', async () => {
  reply(
    { to: '^This project was just', ...call('create_task', { agent: 'agt_scout', title: 'Dig', prompt: 'Dig' }) },
    { to: '^Deeper', text: 'Two metres.' },
    { to: '^(Sent to|nobody)', text: 'Well.' },
  );
  const { id, threadId: home } = await create();
  const threadId = (await office.shift.projects.get(id)).threads[0]!.threadId;
  const send = (thread: string): Reply => call('send_to_thread', { thread, message: 'Deeper' });
  // The first call names the coordinator's own conversation and is refused. The refusal comes back
  // as a tool result, and the second call answers it with the right id.
  reply(send(home), send(threadId));
  await say(home, 'Have them dig deeper');
  expect(asked()).toContain(`${home} is not a thread of this project. The threads and their ids are listed above.`);
  expect(asked()).toContain('Sent to "Dig". It reports back when its turn ends.');
  // One report for the first digging and one for the message sent later.
  expect(asked().filter((text) => text.includes('scout finished "Dig"'))).toHaveLength(2);
  expect(asked().at(-1)).toContain('Two metres.');
  // Still a single thread under the same id, now showing the result of its latest turn.
  expect((await office.shift.projects.get(id)).threads).toMatchObject([{ threadId, result: 'Two metres.' }]);
});
