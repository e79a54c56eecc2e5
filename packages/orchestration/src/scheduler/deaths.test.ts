// The process dies before each single write of a few ordinary stories, and is started anew on what it left.
import { actionsIn } from '@corvelane/agents/actions/derive';
import type { AgentRun, PendingQuestion } from '@corvelane/protocol';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { currentStep } from '../occurrences/steps.ts';
import { isLive } from '../occurrences/store.ts';
import { dyingDisk } from '../test/dying-disk.ts';
import { MINUTE, Office } from '../test/office.ts';

/**
 * One office serves all stories, which is why clear() has to empty it after each play.
 */
let office: Office;
/** The runs that a step may have besides its first: one for each answer, change and new try. */
let furtherRuns = 0;
beforeAll(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  dyingDisk.install();
  office = await Office.open();
  const call = (name: string, input: object) => ({ calls: [{ name, input }] });
  office.place.models.reply(
    { to: 'Do Ask', ...call('ask_user', { question: 'Oak or elm?' }) },
    { to: '^Hand on', ...call('create_task', { agent: 'agt_boss', title: 'Count', prompt: 'Count the trees' }) },
  );
});
afterAll(async () => {
  dyingDisk.uninstall();
  vi.restoreAllMocks();
  await office.close();
});

/**
 * Worked out at each call, since the clock has moved on by the time a story is played again.
 */
const soon = (): string => new Date(office.clock.now() + MINUTE).toISOString();
const notHere = (): never => {
  throw new Error('not here');
};

async function chat(prompt: string): Promise<void> {
  const { orchestrator } = office.shift;
  const persona = (await orchestrator.personas()).find(({ id }) => id === 'agt_scout')!;
  const { finished } = await orchestrator.start({ persona, prompt });
  await finished;
}

/** What a person does who answers everything that is asked. The first result is sent back once, if wanted. */
async function answerAll(changes = false): Promise<void> {
  // Errors are not caught here: a death in the middle ends the round, and play() swallows the
  // rejection.
  const { scheduler, occurrences, orchestrator } = office.shift;
  for (const occurrence of await occurrences.list()) {
    const state = currentStep(occurrence)?.state;
    if (occurrence.status === 'failed') {
      // Counted before the call, because the call may die after its run was recorded. Counting too
      // many only loosens the bound in problems(), while counting too few would report a fault
      // that is none.
      furtherRuns += 1;
      await scheduler.retry(occurrence.id, notHere);
    }
    if (!isLive(occurrence)) continue;
    // One run in the step means that the result was not sent back yet. After the changes there are
    // two, so the next round approves it.
    if (state === 'review' && changes && currentStep(occurrence)!.runIds.length === 1) {
      furtherRuns += 1;
      await scheduler.requestChanges(occurrence.id, 'Again', notHere);
    } else if (state === 'review') await scheduler.approve(occurrence.id, notHere);
  }
  for (const { id } of await office.place.store.listThreads()) {
    // Takes one question of each conversation; a further one waits for the next round.
    const [question] = (await office.place.store.fromTranscript(id, actionsIn)).questions as [PendingQuestion?];
    if (!question) continue;
    furtherRuns += 1;
    const decisions = [{ id: question.id, toolCallId: question.toolCallId, approved: true, answer: 'Elm' }];
    await orchestrator.continueThread(id, { decisions });
  }
}

interface Story {
  name: string;
  begin: () => Promise<unknown>;
  changes?: boolean;
}
const stories: Story[] = [
  { name: 'a task for a moment', begin: () => office.task('Once', { at: soon() }) },
  { name: 'a task by a schedule', begin: () => office.task('Often', { schedule: '*/3 * * * *' }) },
  { name: 'a question that is answered', begin: () => office.task('Ask', { at: soon() }) },
  {
    name: 'changes, then approval',
    begin: () => office.task('Judge', { at: soon(), requireReview: true }),
    changes: true,
  },
  {
    name: 'a step that is tried again',
    // The task's id is marked to fail for a moment, and the new try that follows is allowed for in
    // furtherRuns.
    begin: async () => {
      office.hiccups.add(await office.task('Flaky', { at: soon() }));
      furtherRuns += 1;
    },
  },
  { name: 'work that is handed on', begin: () => chat('Hand on') },
  {
    name: 'a follow-up',
    begin: async () => {
      await chat('Look later');
      // The chat has just ended in an otherwise empty office, so the first run listed is the one
      // it made.
      const [{ threadId }] = (await office.place.store.listRuns()) as [AgentRun];
      await office.followUp({ id: `fu_${threadId}`, threadId, dueAt: soon() });
    },
  },
];

// Plays the story again and again, each time with one more write allowed, until a play gets
// through without dying. With writes = 3 two writes succeed and the third meets the death.
// Problems are gathered over all plays, so that a failure names each write that matters.
test.each(stories)('$name', async ({ begin, changes }) => {
  const found: string[] = [];
  for (let writes = 1; ; writes++) {
    const died = await play(begin, writes, changes);
    found.push(...(await problems()).map((problem) => `before write ${writes}: ${problem}`));
    await clear();
    if (!died) break;
  }
  expect(found).toEqual([]);
});

/** Answers whether the process died on the way. */
async function play(begin: Story['begin'], writes: number, changes?: boolean): Promise<boolean> {
  // One less than `writes`, so that the first play dies before anything is written.
  dyingDisk.left = writes - 1;
  furtherRuns = 0;
  const live = async (minutes: number): Promise<void> => {
    await office.pass(minutes * MINUTE);
    await answerAll(changes).catch(() => undefined);
    await office.idle();
  };
  // A rejection is expected when the death falls into the beginning itself.
  await begin().catch(() => undefined);
  // Up to three rounds of 1.5 minutes, cut short as soon as no write is left.
  for (let n = 0; n < 3 && dyingDisk.left > 0; n++) await live(1.5);
  // Has to be read before `left` is set to Infinity, which would hide the death.
  const died = dyingDisk.left <= 0;
  await office.idle();
  if (died) office.stop();
  if (died) office.clock.forget();
  // Lifted before the office begins anew, so that the restart and the rounds after it can write
  // freely.
  dyingDisk.left = Infinity;
  if (died) await office.begin();
  // Four more rounds, six minutes in all, in which everything must come to its end; problems()
  // takes whatever is still open afterwards for stuck.
  for (let n = 0; n < 4; n++) await live(1.5);
  return died;
}

async function problems(): Promise<string[]> {
  const { store } = office.place;
  const { occurrences, scheduler } = office.shift;
  const runs = await store.listRuns();
  const all = await occurrences.list();
  const found = all.filter(isLive).map(({ status, steps }) => `stays ${status}: ${JSON.stringify(steps)}`);
  for (const run of runs) {
    // Runs of a plain chat have no occurrenceId and are passed over; any other must be listed in a
    // step of its occurrence.
    const occurrence = all.find(({ id }) => id === run.occurrenceId);
    const listed = occurrence?.steps.some(({ runIds }) => runIds.includes(run.id));
    if (run.occurrenceId !== undefined && !listed) found.push(`run ${run.id} is in no step`);
  }
  for (const task of await scheduler.taskStatuses()) {
    const of = all.filter(({ taskId }) => taskId === task.id);
    // A task for one moment must either have run once or be shown as missed. One occurrence and no
    // miss give 1 + 0 = 1; two occurrences, an occurrence with a miss, or neither give 2 or 0 and
    // are reported.
    const times = of.length + Number(task.missedAt !== null);
    if (!task.schedule && task.enabled && times !== 1)
      found.push(`${task.name}: ${of.length} runs, missed ${task.missedAt}`);
    // The 0 stands in for a task that has no steps. With one further run counted, a step may hold
    // two runs, and a third is a problem.
    const most = Math.max(0, ...of.flatMap(({ steps }) => steps.map(({ runIds }) => runIds.length)));
    if (most > 1 + furtherRuns) found.push(`a step of ${task.name} ran ${most} times`);
  }
  for (const { id } of await store.listThreads()) {
    const messages = await store.readMessages(id);
    const reports = messages.filter(({ metadata }) => metadata?.reportOf ?? metadata?.followUpOf);
    // Two reports of the same run fall together in the set: runs a, b, b are three reports but two
    // ends. Messages without a reportRunId share the one entry undefined.
    const ends = new Set(reports.map(({ metadata }) => metadata?.reportRunId));
    if (reports.length > ends.size) found.push('told twice of one end');
    const told = reports.at(-1)?.metadata?.at ?? '';
    // A turn that the death cut off is shown as such, and is the person's to take up.
    const read = runs.some(({ threadId, startedAt }) => threadId === id && startedAt > told);
    if (reports.length > 0 && !read) found.push('nobody read what came');
    // Looks for a task that reports to this conversation. Unless it was missed, at least one
    // report must have arrived.
    const handed = (await scheduler.taskStatuses()).find(({ reportTo }) => reportTo === id);
    if (handed && !handed.missedAt && reports.length === 0) found.push('no report of what was handed on');
  }
  return found;
}

/** Every death finds the same empty office. */
async function clear(): Promise<void> {
  // problems() reads all runs, occurrences and threads of the store, so anything left here would
  // be blamed on the next play.
  const { place, shift } = office;
  for (const task of await shift.scheduler.tasks()) {
    await place.engine.pageDelete(task.path, place.engine.userActor);
    await shift.jobs.forget(task.path);
  }
  for (const { id } of await shift.occurrences.list()) await shift.occurrences.remove(id);
  for (const { id } of await place.store.listThreads()) await place.store.deleteThread(id);
  office.hiccups.clear();
  await office.idle();
}
