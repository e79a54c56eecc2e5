/*
 * Drives the scheduler through a whole office, with a clock that the tests move and a model server
 * that answers with prepared replies. A test queues replies, makes tasks or chats, lets minutes
 * pass, and then compares the stored records, the texts that the models were asked and the last
 * words of a conversation. The times in the tests count from eight o'clock, where the clock of a
 * new office stands. Replies without a `to` are listed in the order in which the turns ask for
 * them, so a change in that order breaks a test as surely as a wrong result.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { actionsIn } from '@corvelane/agents/actions/derive';
import { reportMessage } from '@corvelane/agents/actions/relayed-messages';
import { finalTextOf } from '@corvelane/agents/actions/reports';
import type { AgentRun, Occurrence } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Reply } from '../../../../e2e/stand-ins/model-server.ts';
import { MINUTE, Office } from '../test/office.ts';

let office: Office;
// A new office for each test, so indexes into asked() and runs() count from that test's beginning.
beforeEach(async () => {
  office = await Office.open();
});
afterEach(() => office.close());

const notHere = (): never => {
  throw new Error('not here');
};
const reply = (...replies: Reply[]): void => office.place.models.reply(...replies);
/**
 * One entry for each request to a model, over all conversations: asked()[1] is the second request
 * of the office, whoever made it.
 */
const asked = (): string[] => office.place.models.asked.map(({ lastText }) => lastText);
const runs = (): Promise<AgentRun[]> => office.place.store.listRuns();
/**
 * Occurrences are listed with the newest first.
 */
const newest = async (taskId?: string): Promise<Occurrence> => (await office.occurrences(taskId))[0]!;
const callOf = (name: string, input: object): Reply => ({ calls: [{ name, input }] });
const handOn = (title: string, more = {}): Reply =>
  callOf('create_task', { agent: 'agt_boss', title, prompt: `Please do ${title}.`, ...more });
/** Somebody talks to an agent. */
const chat = async (prompt: string, threadId?: string): Promise<string> => {
  // Waits for the turn and then for the office to be idle, so work that the turn handed on can
  // also have ended and reported by the time this returns.
  const { orchestrator } = office.shift;
  const persona = (await orchestrator.personas()).find(({ id }) => id === 'agt_scout')!;
  const { finished } = await orchestrator.start({ persona, prompt, ...(threadId && { threadId }) });
  const { run } = await finished;
  await office.idle();
  return run.threadId;
};
/** The person answers whatever question is open. */
const answerWith = async (answer: string): Promise<void> => {
  const { store } = office.place;
  for (const { id } of await store.listThreads()) {
    // Only the first open question of a conversation is answered, and conversations without one
    // are left alone.
    const [question] = (await store.fromTranscript(id, actionsIn)).questions;
    if (!question) continue;
    const decisions = [{ id: question.id, toolCallId: question.toolCallId, approved: true, answer }];
    await office.shift.orchestrator.continueThread(id, { decisions });
  }
  await office.idle();
};
const lastWords = async (threadId: string): Promise<string> =>
  finalTextOf(await office.place.store.readMessages(threadId));

test('a task page runs at its minute, and its page says that it is done', async () => {
  const id = await office.task('Water the trees', { at: '2026-03-02T08:05:00Z' });
  expect(await office.status(id)).toMatchObject({ nextDueAt: '2026-03-02T08:05:00.000Z', lastFiredAt: null });
  // Four minutes bring the clock to 08:04, which is too early; two more take it past 08:05.
  await office.pass(4 * MINUTE);
  expect(await office.occurrences()).toEqual([]);
  await office.pass(2 * MINUTE);
  expect(await office.occurrences()).toMatchObject([{ taskId: id, trigger: 'at', status: 'done' }]);
  expect(asked()).toEqual([expect.stringContaining('Do Water the trees.')]);
  expect(await office.status(id)).toMatchObject({ status: 'done', nextDueAt: null });
});

test('a task walks through its subtasks, waits for a verdict, and is done over when changes are asked for', async () => {
  await office.task('Measure', { parent: 'tsk_garden', agent: 'agt_boss' });
  // Without an agent the subtask belongs to a person, which is why its step waits as
  // 'awaiting-person' further down.
  await office.task('Buy the wood', { parent: 'tsk_garden', agent: undefined });
  const subtasks = ['tsk_measure', 'tsk_buythewood'];
  const id = await office.task('Garden', { id: 'tsk_garden', subtasks, requireReview: true });
  // In the order of the turns: the subtask Measure, the task itself, and the task again after the
  // changes. The subtask of the person asks no model.
  reply({ text: 'Four metres.' }, { text: 'A fence.' }, { text: 'A lower fence.' });
  const { scheduler } = office.shift;
  await scheduler.fireTask((await scheduler.tasks()).find((task) => task.id === id)!);
  await office.idle();
  // The subtasks come first and the task's own step last; it stays pending until the person has
  // ticked off theirs.
  expect((await newest()).steps.map(({ state }) => state)).toEqual(['done', 'awaiting-person', 'pending']);

  // Ticking off the person's step sets the last step going, whose prompt then carries the results
  // of the subtasks.
  await scheduler.tickOff((await newest()).id, notHere, { kind: 'user', id: 'ada' });
  await office.idle();
  expect(await newest()).toMatchObject({
    status: 'waiting',
    steps: [{}, { tickedBy: { id: 'ada' } }, { state: 'review' }],
  });
  expect(asked()[1]).toContain('Results of the subtasks:\n## Measure\nFour metres.');

  // Deliberately not awaited yet: the approval below has to arrive while the changes are under
  // way, and must be refused.
  const judged = scheduler.requestChanges((await newest()).id, 'Lower, please.', notHere);
  // Another window judges the result that is being done over.
  await expect(scheduler.approve((await newest()).id, notHere)).rejects.toThrow('is not waiting for a review');
  await judged;
  await office.idle();
  // The conversation goes on, so the wish is sent alone, without the task's prompt around it.
  expect(asked()[2]).toBe('Lower, please.');
  const { id: occurrenceId, steps } = await newest();
  // Doing it over adds a second run to the same step instead of making a new step.
  expect(steps[2]).toMatchObject({ state: 'review', runIds: [expect.any(String), expect.any(String)] });
  await scheduler.approve(occurrenceId, notHere);
  await office.idle();
  expect(await newest()).toMatchObject({ status: 'done', endedAt: expect.any(String) });
  await expect(scheduler.approve(occurrenceId, notHere)).rejects.toMatchObject({ code: 'occurrence_not_in_review' });
});

test('what the person wanted changed is not lost with a run that failed over it', async () => {
  await office.task('Fence', { requireReview: true });
  const { scheduler } = office.shift;
  const [task] = await scheduler.tasks();
  await scheduler.fireTask(task!);
  await office.idle();
  // This failure meets the run that was to make the changes, the second request of the test.
  reply({ status: 400, message: 'No.' });
  await scheduler.requestChanges((await newest()).id, 'Lower, please.', notHere);
  await office.idle();
  // The first result and the failed changes made two requests, so the first retry is the third and
  // the second retry the fourth. Both fail as well, which shows that the wish outlives more than
  // one failure.
  for (const tries of [3, 4]) {
    reply({ status: 400, message: 'No.' });
    expect((await newest()).status).toBe('failed');
    // oxlint-disable-next-line no-await-in-loop
    await scheduler.retry((await newest()).id, notHere);
    // oxlint-disable-next-line no-await-in-loop
    await office.idle();
    expect(asked()).toHaveLength(tries);
    // A retry sends the whole task again with the person's words at its end. `[^]*` also matches
    // line breaks, and `$` makes sure that nothing follows.
    expect(asked().at(-1)).toMatch(/Do Fence\.[^]*Of an earlier result of this the person said:\nLower, please\.$/);
  }
});

test('work that is handed on begins at once and reports to whoever handed it on, who then reads it', async () => {
  // The first two replies are the turn that hands the work on, the third is the result of
  // agt_boss, and the last is the first agent reading the report.
  reply(handOn('Count the trees'), { text: 'Boss counts.' }, { text: 'There are nine.' }, { text: 'Nine, says Boss.' });
  const parent = await chat('How many trees are there?');
  await office.idle();
  // The conversation of the chat has depth 0, so what it hands on has depth 1.
  expect(await newest()).toMatchObject({ trigger: 'agent', status: 'done', parentThreadId: parent, spawnDepth: 1 });
  expect(await lastWords(parent)).toBe('Nine, says Boss.');
  const messages = await office.place.store.readMessages(parent);
  // Exactly one, as a report that was delivered twice would give the parent a needless turn.
  expect(messages.filter(({ metadata }) => metadata?.reportOf)).toHaveLength(1);
});

test.each([
  ['is still there', false],
  ['was deleted', true],
])(
  'work that is handed on keeps to what the conversation was allowed that it comes from, which %s',
  async (_, gone) => {
    office.write('Data/Open/Trees.md', 'Nine trees.');
    office.write('Data/Secret/Plan.md', 'The plan.');
    // Due only at 08:10, which leaves time to delete the conversation before the work begins.
    const again = handOn('Read the plan', { at: '2026-03-02T08:10:00Z' });
    reply(again, { text: 'Boss does.' }, callOf('read_file', { path: 'Secret/Plan.md' }), { text: 'I may not.' });
    const { orchestrator } = office.shift;
    const persona = (await orchestrator.personas()).find(({ id }) => id === 'agt_scout')!;
    // Set on the chat alone; the task never names them, so they can reach the child only by being
    // handed down.
    const limits = { webOff: true, scopeFolders: ['Open'], connectorsOff: ['cnx_mail'] };
    const { run } = await (await orchestrator.start({ persona, prompt: 'What is the plan?', ...limits })).finished;
    // With the parent gone, the limits must have been kept somewhere other than in its own record.
    if (gone) await office.place.store.deleteThread(run.threadId);
    await office.pass(15 * MINUTE);
    const child = (await office.place.store.listThreads()).find(({ agentId }) => agentId === 'agt_boss')!;
    expect(child).toMatchObject(limits);
    // Checks the effect besides the record: the file exists, yet reading it outside of Open is
    // denied.
    expect(JSON.stringify(await office.place.store.readMessages(child.id))).toContain('Access denied: Secret/Plan.md');
  },
);

test('a report that came just before the process died is read by the next one', async () => {
  const { store } = office.place;
  reply(handOn('Count the trees'), { text: 'Boss counts.' }, { text: 'There are nine.' }, { text: 'Nine, says Boss.' });
  const parent = await chat('How many trees are there?');
  // From here on the report is written by hand into the store, as if the process had died after
  // storing it and before anybody read it.
  office.stop();
  const child = (await store.listThreads()).find(({ id }) => id !== parent)!;
  const outcome = {
    threadId: child.id,
    runId: 'later',
    agentName: 'boss',
    title: 'Count',
    status: 'succeeded',
  } as const;
  // Gives the report a later time than the turns that have already begun, so that none of them can
  // pass for having read it.
  office.clock.jump(5);
  const at = new Date(office.clock.now()).toISOString();
  await store.appendMessage(parent, reportMessage({ ...outcome, finalText: 'Ten by now.', touchedPages: [] }, at));
  await store.patchMeta(parent, { updatedAt: at });
  reply({ text: 'Ten, says Boss.' });
  // Nothing but the new start can give the conversation its turn here, as no message is sent to
  // it.
  await office.begin();
  expect(await lastWords(parent)).toBe('Ten, says Boss.');
});

test('whoever handed work on hears also of work that could not begin', async () => {
  // On duty while the work is handed on, and off duty only afterwards, so that the failure comes
  // at the beginning of the work and not at the handing on.
  office.agent('boss', 'active: true\n');
  // There is no reply for agt_boss, whose work never reaches a model: the third one is for the
  // parent, which reads that it failed.
  reply(handOn('Count the trees', { at: '2026-03-02T08:10:00Z' }), { text: 'Later then.' }, { text: 'What a pity.' });
  const parent = await chat('Have the trees counted at ten past.');
  office.agent('boss', 'active: false\n');
  await office.pass(MINUTE);
  const { scheduler } = office.shift;
  await scheduler.fireTask((await scheduler.tasks())[0]!);
  await office.idle();
  expect(await newest()).toMatchObject({ status: 'failed', note: expect.stringContaining('inactive') });
  expect(asked().at(-1)).toContain('boss could not finish "Count the trees"');
  expect(await lastWords(parent)).toBe('What a pity.');
});

test('a moment that went by while the agent wrote is no reason not to begin', async () => {
  // A minute before the office's eight o'clock, so the time has passed when the task is made. The
  // work is done without the clock being moved on.
  reply(handOn('Count the trees', { at: '2026-03-02T07:59:00Z' }));
  await chat('Have the trees counted in a minute.');
  expect(await newest()).toMatchObject({ trigger: 'agent', status: 'done' });
});

test('a question waits for the person, and its answer goes on with the task, also when its first turn fails', async () => {
  const id = await office.task('Plant', { at: '2026-03-02T08:01:00Z' });
  // The question, then a failure of the turn that takes the first answer, then the turn that
  // succeeds.
  reply(callOf('ask_user', { question: 'Oak or elm?' }), { status: 401, message: 'gone' }, { text: 'An elm it is.' });
  await office.pass(2 * MINUTE);
  expect(await newest(id)).toMatchObject({ status: 'waiting', steps: [{ state: 'question' }] });
  await answerWith('Elm');
  // The failed turn did not use up the question: the step stands at it again and can be answered
  // once more.
  expect(await newest(id)).toMatchObject({ status: 'waiting', steps: [{ state: 'question' }] });
  await answerWith('Elm');
  // Three runs in one step: the one that asked, the one that failed over the answer, and the one
  // that finished.
  expect(await newest(id)).toMatchObject({ status: 'done', steps: [{ runIds: { length: 3 } }] });
});

test('a routine runs by its time and on what it listens to, and never on what its own agent does', async () => {
  const on = 'on: [{ event: page.changed, in: Notes }, { event: run.failed }]';
  office.agent('scout', `routine: { schedule: "10 * * * *", ${on} }\n`);
  await office.shift.switchedOn.setRoutine('agt_scout', true);
  await office.idle();
  // Brings the clock to 08:11, just past the routine's ten minutes past the hour.
  await office.pass(11 * MINUTE);
  expect(asked()).toEqual([expect.stringContaining('This is your scheduled routine.')]);

  const { engine } = office.place;
  const write = (path: string, actor = engine.userActor) => engine.pageWrite(path, `At ${office.clock.iso}`, actor);
  // Each page is written twice, but the prompt counts files: a.md and b.md make two. Elsewhere.md
  // lies outside Notes.
  for (const path of ['Notes/a.md', 'Notes/b.md', 'Elsewhere.md']) {
    await write(path);
    await write(path);
  }
  // Written by the routine's own agent, so it must not be counted; otherwise the prompt would
  // speak of three files.
  await write('Notes/c.md', { kind: 'agent', id: 'agt_scout' });
  await office.pass(MINUTE);
  expect(asked()).toHaveLength(2);
  expect(asked()[1]).toContain('2 files changed in Notes/:');
  const [status] = await office.shift.scheduler.routineStatuses();
  expect(status).toMatchObject({ agentId: 'agt_scout', enabled: true, nextDueAt: '2026-03-02T09:10:00.000Z' });

  reply({ status: 401, message: 'No such key' });
  await office.shift.scheduler.runRoutineNow('agt_scout');
  await office.idle();
  // Its own failure wakes it once; the run that came of it would not again.
  expect((await runs()).map(({ trigger }) => trigger)).toEqual(['event', 'routine', 'event', 'routine']);
});

test('a turn that never ends holds up nobody else', async () => {
  const stuck = await office.task('Endless', { schedule: '*/5 * * * *' });
  const other = await office.task('Other', { schedule: '*/5 * * * *', agent: 'agt_boss' });
  // Bound to the prompt of Endless, so that the stalling reply cannot land in a turn of the other
  // task.
  reply({ to: 'Do Endless', text: 'one two three', breaks: 'stall' });
  // Stays 1 while one turn is meant to hang, and goes back to 0 once that turn is cancelled,
  // before the office is awaited for the last time.
  office.hanging = 1;
  // Sixteen minutes hold three times of both schedules: 08:05, 08:10 and 08:15.
  await office.pass(16 * MINUTE);
  expect((await office.occurrences(other)).map(({ status }) => status)).toEqual(['done', 'done', 'done']);
  // Newest first: the run of 08:05 is still going, so 08:10 and 08:15 were passed over with a note
  // and not queued up behind it.
  expect((await office.occurrences(stuck)).map(({ status, note }) => note ?? status)).toEqual([
    'previous occurrence still running',
    'previous occurrence still running',
    'running',
  ]);
  const { orchestrator } = office.shift;
  for (const runId of orchestrator.activeIds()) orchestrator.cancel(runId);
  office.hanging = 0;
  await office.idle();
  expect((await office.occurrences(stuck)).at(-1)).toMatchObject({ status: 'cancelled' });
});

test('a conversation that is deleted while its task runs ends that task, which can then run again', async () => {
  const id = await office.task('Gone', { schedule: '*/5 * * * *' });
  reply({ text: 'one two three', breaks: 'stall' });
  office.hanging = 1;
  await office.pass(6 * MINUTE);
  const { orchestrator } = office.shift;
  const [runId] = orchestrator.activeIds();
  orchestrator.cancel(runId!);
  // The run has to be over before its conversation is deleted, or its last writes could come after
  // the deletion.
  await orchestrator.whenRunEnded(runId!);
  // The id of the run serves as the id of its conversation.
  await office.place.store.deleteThread(runId!);
  office.hanging = 0;
  // From 08:06 to 08:11, so the time of 08:10 falls in here and the task has to be free for it.
  await office.pass(5 * MINUTE);
  expect((await office.occurrences(id)).map(({ status }) => status)).toEqual(['done', 'cancelled']);
});

test('a task that only reads still does after an answer', async () => {
  reply(callOf('ask_user', { question: 'Oak or elm?' }));
  await office.task('Look', { at: '2026-03-02T08:01:00Z', readOnly: true });
  await office.pass(2 * MINUTE);
  await answerWith('Elm');
  // Two requests were made, one before the question and one after the answer, and neither may
  // offer the tool that writes.
  const tools = office.place.models.asked.map((one) => one.tools);
  expect(tools.map((names) => names.includes('write_file'))).toEqual([false, false]);
});

test('while one conversation never gets to the end of a report, all others hear theirs', async () => {
  const judged = await office.task('Judge', { at: '2026-03-02T08:01:00Z', requireReview: true });
  // "Gone." ends the turn that hands on, "Done." is the result of Endless, and the turn that reads
  // its report stalls after two words.
  reply(
    handOn('Endless'),
    { text: 'Gone.' },
    { text: 'Done.' },
    { to: 'finished "Endless"', text: 'one two', breaks: 'stall' },
  );
  office.hanging = 1;
  const stuck = chat('Start the endless work.');
  await stuck;
  // The stalled turn has to have begun before the others start, or the test would prove nothing
  // about them.
  await vi.waitFor(() => expect(asked().at(-1)).toContain('finished "Endless"'), 20_000);
  const later = await chat('Start something.');
  reply(handOn('Short'), { text: 'Gone.' }, { text: 'Done.' }, { text: 'All is well.' });
  const threadId = await chat('Start the short work.');
  // Due at once, so that a follow-up too is waiting while the other conversation hangs.
  await office.followUp({ threadId: later, dueAt: office.clock.iso });
  await office.pass(2 * MINUTE);
  expect(await lastWords(threadId)).toBe('All is well.');
  // The follow-up and the task of 08:01 may come in either order, so the last request can be of
  // either.
  expect(asked().at(-1)).toMatch(/Look again|Do Judge/);
  // A verdict, too, must go through while that report is still being read.
  await office.shift.scheduler.approve((await newest(judged)).id, notHere);
  expect(await newest(judged)).toMatchObject({ status: 'done' });
  const { orchestrator } = office.shift;
  for (const runId of orchestrator.activeIds()) orchestrator.cancel(runId);
  office.hanging = 0;
  await office.idle();
});

test('what was slept over is shown, not made up for, and the time of waking is kept', async () => {
  const id = await office.task('Hourly', { schedule: '0 * * * *' });
  const once = await office.task('Once', { at: '2026-03-02T09:30:00Z' });
  // From 08:00 to 10:45, over the hourly times of 09:00 and 10:00 and over the single one of
  // 09:30.
  office.clock.jump(165 * MINUTE);
  await office.pass(MINUTE);
  expect(await office.occurrences()).toEqual([]);
  // Only the latest of the missed times is shown: 10:00, not 09:00.
  expect(await office.status(id)).toMatchObject({ missedAt: '2026-03-02T10:00:00.000Z' });
  expect(await office.status(once)).toMatchObject({ missedAt: '2026-03-02T09:30:00.000Z', nextDueAt: null });
  // From 10:46 to 11:59:24, a little before the hour. The next minute crosses 12:00, which runs in
  // time although 11:00 was slept over, and the run clears what was missed.
  office.clock.jump(13.4 * MINUTE + 60 * MINUTE);
  await office.pass(MINUTE);
  expect(await office.occurrences()).toMatchObject([{ taskId: id, trigger: 'cron', status: 'done' }]);
  expect(await office.status(id)).toMatchObject({ missedAt: null, nextDueAt: '2026-03-02T13:00:00.000Z' });

  const { scheduler } = office.shift;
  // Running the missed task by hand settles it: it is done, and no longer shown as missed.
  await scheduler.fireTask((await scheduler.tasks()).find((task) => task.id === once)!);
  await office.idle();
  expect(await office.status(once)).toMatchObject({ status: 'done', missedAt: null });
});

/** Each is begun and ended around half past eight. */
const pauses: [string, begin: (id: string) => Promise<unknown>, end: (id: string) => Promise<unknown>][] = [
  [
    'switched off',
    (id) => office.shift.switchedOn.setTask(id, false),
    (id) => office.shift.switchedOn.setTask(id, true),
  ],
  [
    'given to an agent off duty',
    async () => office.agent('scout', 'active: false\n'),
    async () => office.agent('scout'),
  ],
  [
    'kept for later',
    () => office.task('Daily', { schedule: '30 8 * * *', runAfter: '2026-03-02T08:40:00Z' }),
    async () => undefined,
  ],
  [
    'set for a later hour',
    () => office.task('Daily', { schedule: '30 18 * * *' }),
    () => office.task('Daily', { schedule: '30 8 * * *' }),
  ],
];
// The pause lasts from 08:20 to 08:40 and so covers the task's time of 08:30. Five minutes later
// nothing may have run or be shown as missed, and the next time is that of the following day. The
// case that is kept for later ends by itself, as its runAfter is 08:40.
test.each(pauses)('a schedule that was %s at its time has missed nothing', async (_what, begin, end) => {
  const id = await office.task('Daily', { schedule: '30 8 * * *' });
  await office.pass(20 * MINUTE);
  await begin(id);
  await office.pass(20 * MINUTE);
  await end(id);
  await office.pass(5 * MINUTE);
  expect(await office.occurrences()).toEqual([]);
  expect(await office.status(id)).toMatchObject({ missedAt: null, nextDueAt: '2026-03-03T08:30:00.000Z' });
});

test('a task past its end is switched off, and says why', async () => {
  // 08:01 and 08:02 still run; 08:03 lies after the end and does not.
  const id = await office.task('Brief', { schedule: '* * * * *', until: '2026-03-02T08:02:30Z' });
  await office.pass(5 * MINUTE);
  expect(await office.occurrences()).toHaveLength(2);
  const disabledReason = 'past its end date (2026-03-02T08:02:30Z)';
  expect(await office.status(id)).toMatchObject({ enabled: false, disabledReason });
});

test('two agents that wake each other come to an end by themselves', async () => {
  // The content differs in every reply, so no write can repeat what a page already holds.
  const write = (path: string): Reply => callOf('write_file', { path, content: `Now ${Math.random()}` });
  const at = (folder: string) => ({ on: [{ event: 'page.created' as const, in: folder }] });
  await office.task('Ping', at('Ping'));
  await office.task('Pong', { ...at('Pong'), agent: 'agt_boss' });
  // Far more replies than are needed, so that the chain is ended by the scheduler and not by a
  // lack of answers.
  for (let n = 0; n < 20; n++)
    reply(write(`Pong/${n}.md`), { text: 'Over to you.' }, write(`Ping/${n}.md`), { text: 'And back.' });
  await office.place.engine.pageWrite('Ping/first.md', 'Hello', office.place.engine.userActor);
  await office.pass(30 * MINUTE);
  // Newest first: the person's page wakes Ping, whose page wakes Pong, and the page that Pong then
  // writes wakes nobody.
  expect((await runs()).map(({ agentId }) => agentId)).toEqual(['agt_boss', 'agt_scout']);

  // The same through the ends of their work, which it hands on besides.
  await office.task('Listen', { on: [{ event: 'task.finished' }], agent: undefined });
  await office.task('Echo', { on: [{ event: 'task.finished' }] });
  reply(...Array.from({ length: 30 }, (_, n) => handOn(`Work ${n}`)));
  const { scheduler } = office.shift;
  await scheduler.fireTask((await scheduler.tasks()).find(({ name }) => name === 'Ping')!);
  await office.pass(30 * MINUTE);
  // The number after half an hour must not grow in the next one: the chain has really ended and is
  // not merely slow. The bound of 12 also keeps it short.
  const after = (await runs()).length;
  await office.pass(30 * MINUTE);
  expect((await runs()).length).toBe(after);
  expect(after).toBeLessThan(12);
});

test('a follow-up wakes its conversation once, in its order, and never in the middle of a turn', async () => {
  const threadId = await chat('Wait for the rain.');
  // Entered in the wrong order on purpose: fu_2 comes first but is due a minute after fu_1. The
  // conversation of fu_3 does not exist.
  await office.followUp({ id: 'fu_2', threadId, dueAt: '2026-03-02T08:03:00Z', note: 'Second look' });
  await office.followUp({ id: 'fu_1', threadId, dueAt: '2026-03-02T08:02:00Z', note: 'First look' });
  await office.followUp({ id: 'fu_3', threadId: 'gone', dueAt: '2026-03-02T08:02:00Z' });
  // All three are overdue at once, so their order comes from their due times and not from separate
  // ticks.
  office.clock.jump(5 * MINUTE);
  await office.pass(2 * MINUTE);
  expect(
    asked()
      .slice(1)
      .map((text) => text.split('\n').at(-1)),
  ).toEqual(['First look', 'Second look']);
  // Asked with a time far ahead, nothing is left, so the one without a conversation was dropped
  // too and is not kept for ever.
  expect(office.shift.followUps.due(new Date('2027-01-01'))).toEqual([]);
});

test('a step that fails for a moment is tried again after a minute, in the same conversation', async () => {
  const id = await office.task('Try', { at: '2026-03-02T08:01:00Z' });
  office.hiccups.add(id);
  await office.pass(1.5 * MINUTE);
  // The first run has failed, yet the occurrence goes on running and its step is pending again,
  // which is the wait before the new try.
  expect(await newest(id)).toMatchObject({ status: 'running', steps: [{ state: 'pending', runIds: { length: 1 } }] });
  // The clock falls back by ninety days in the middle of the wait. The new try must still come
  // within the next minute and not wait until the old time is reached again.
  office.clock.jump(-90 * 24 * 60 * MINUTE);
  await office.pass(MINUTE);
  expect(await newest(id)).toMatchObject({ status: 'done', steps: [{ runIds: { length: 2 } }] });
  // Both runs belong to one conversation, so the new try went on in it.
  expect(new Set((await runs()).map(({ threadId }) => threadId)).size).toBe(1);
});

test('a page with a mistake is shown with one sentence, and costs no other task its time', async () => {
  const id = await office.task('Whole', { schedule: '*/5 * * * *' });
  // Has a schedule and a moment together, which a task may not.
  office.write('Team/Tasks/Broken.md', '---\nid: tsk_broken\nschedule: 0 9 * * *\nat: "2026-03-02"\n---\n');
  // Readable in itself, but it takes the id that the task Whole already has. The problem is
  // reported for the copy, and Whole keeps running.
  office.write('Team/Tasks/Copy.md', '---\nid: tsk_whole\nschedule: "*/5 * * * *"\n---\n');
  await office.pass(6 * MINUTE);
  expect(await office.occurrences()).toMatchObject([{ taskId: id, status: 'done' }]);
  expect(await office.shift.scheduler.brokenTasks()).toEqual([
    expect.objectContaining({ name: 'Broken', problem: expect.stringContaining('never both') }),
    expect.objectContaining({ name: 'Copy', problem: expect.stringContaining('has the id of "Whole"') }),
  ]);
});

test('what an event starts is no part of the work that the event came from', async () => {
  await office.task('Look at it', { on: [{ event: 'proposal.applied' }] });
  // Marks everything that is started, directly or through promises, while the event is being
  // emitted. A run that began inside would see `true` in the listener below.
  const takingIn = new AsyncLocalStorage<true>();
  const { events } = office.place.engine;
  const startedWithin: (true | undefined)[] = [];
  events.on((event) => {
    if (event.type === 'run.updated') startedWithin.push(takingIn.getStore());
  });
  const event = { event: 'proposal.applied', at: new Date(office.clock.now()).toISOString() } as const;
  takingIn.run(true, () => events.emit({ type: 'workspace.event', event }));
  await office.idle();
  expect(await newest()).toMatchObject({ trigger: 'event', status: 'done' });
  // The set has to hold undefined and nothing else. Had no run been reported at all, it would be
  // empty and the test would fail as well.
  expect(new Set(startedWithin)).toEqual(new Set([undefined]));
});
