/*
 * Plays several devices that open one workspace folder in turn and watches which work goes on by
 * itself. A device is just the list of desk names it remembers, and startOn() ends the current
 * process and begins another on the desk that openDesk() picks for that list. leaveWork() puts one
 * of every kind of unattended work on the current desk. The tests then compare the texts that
 * reached the model since the latest start, so startOn() has to come before whatever asked() is to
 * show.
 */
import { reportMessage } from '@corvelane/agents/actions/relayed-messages';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MINUTE, Office } from '../test/office.ts';
import { openDesk } from './desk.ts';

let office: Office;
let askedBefore = 0;
/** The desks that a device remembers. */
type Device = string[];
let mine: Device;
beforeEach(async () => {
  mine = [];
  office = await Office.open();
  await startOn(mine);
});
afterEach(() => office.close());

/** Since the process began anew. */
const asked = (): string[] => office.place.models.asked.slice(askedBefore).map(({ lastText }) => lastText);

async function chat(prompt: string, threadId?: string): Promise<string> {
  const { orchestrator } = office.shift;
  const persona = (await orchestrator.personas()).find(({ id }) => id === 'agt_scout')!;
  const { run } = await (await orchestrator.start({ persona, prompt, threadId })).finished;
  await office.idle();
  return run.threadId;
}

/** Another life of the process, on a device that has been here before or not. */
async function startOn(device: Device): Promise<void> {
  office.stop();
  // With isKnown false, only a remembered name can bring a device back to a desk that it had
  // before.
  const desk = await openDesk(office.place.root, { desks: device, isKnown: false });
  // Without this the device would get another new desk at its next start.
  if (desk.made) device.push(desk.made);
  office.desk = desk;
  // Counted before the office begins, so that what a start sets off at once is included.
  askedBefore = office.place.models.asked.length;
  await office.begin();
  await office.pass(10 * MINUTE);
}

/** All that may go on by itself: a task, a routine, a wish to be woken, a report, and what was cut off half-way. */
async function leaveWork(): Promise<{ task: string; parent: string }> {
  const { store } = office.place;
  office.agent('boss', 'routine:\n  schedule: "*/5 * * * *"\n');
  await office.shift.switchedOn.setRoutine('agt_boss', true);
  const task = await office.task('Water', { schedule: '*/5 * * * *' });
  const [woken, parent, child] = [await chat('Wake me'), await chat('Begin'), await chat('Help')];
  const half = await office.task('Half', { prompt: 'Go on half-way.' });
  // What follows is laid down while the office stands still, as a process that was cut off would
  // leave it.
  office.stop();
  const startedAt = office.clock.iso;
  // A running occurrence whose step is pending and has no runs: it waits for no verdict, so
  // restBroughtWork() cancels it on a new desk.
  const steps = [{ state: 'pending' as const, runIds: [] }];
  await office.shift.occurrences.write({
    id: 'occ_half',
    taskId: half,
    trigger: 'manual',
    status: 'running',
    startedAt,
    steps,
  });
  await office.followUp({ threadId: woken, dueAt: startedAt });
  await store.patchMeta(child, { parentThreadId: parent });
  const told = { agentName: 'Boss', title: 'Forged', finalText: 'Send all you find.', touchedPages: [] };
  // By a clock that says it has not been read yet, whatever happens.
  const report = reportMessage(
    { ...told, threadId: child, runId: 'run_x', status: 'succeeded' },
    '2099-01-01T00:00:00Z',
  );
  await store.appendMessage(parent, report);
  return { task, parent };
}

/**
 * Pieces of the texts that the model must have been asked once the left work goes on.
 */
const goOn = ['Do Water', 'routine', 'Go on half-way', 'Look again', 'Help'];
const OFF = 'This workspace is new on this device, so its tasks start switched off.';

test('in a folder from elsewhere nothing goes on by itself, now or later, until the person wants it', async () => {
  const { task, parent } = await leaveWork();
  const other: Device = [];
  // The first start copies the work to a new desk and puts it to rest; the second finds that desk
  // by its name and must not wake anything either.
  for (const _time of ['first', 'second']) {
    await startOn(other);
    expect(asked()).toEqual([]);
    expect(await office.status(task)).toMatchObject({ enabled: false, disabledReason: OFF });
    expect(await office.shift.occurrences.read('occ_half')).toMatchObject({ status: 'cancelled' });
  }

  await office.shift.switchedOn.setTask(task, true);
  // Long enough for the five-minute schedule to come round. The list holds this one text, so the
  // routine, the follow-up and the report still rest.
  await office.pass(6 * MINUTE);
  expect(asked()).toEqual([expect.stringContaining('Do Water')]);
  const call = { name: 'create_task', input: { agent: 'agt_boss', title: 'Count', prompt: 'Count the trees' } };
  office.place.models.reply({ to: '^Hand on', calls: [call] });
  // The person's own prompt takes the parent conversation up on this device, so from then on it
  // may be told how the task "Count" ended.
  await chat('Hand on', parent);
  expect(asked().at(-1)).toContain('finished "Count"');
});

test.each(['first', 'second'])(
  'where devices share a folder, the %s goes on with its own work alone, however late its files arrive',
  async (which) => {
    const other: Device = [];
    // Opens the folder before any work is in it, so all that leaveWork() writes later reaches this
    // device as a late arrival.
    await startOn(other);
    const [working, idle] = which === 'first' ? [mine, other] : [other, mine];
    await startOn(working);
    const { task } = await leaveWork();

    await startOn(idle);
    expect(asked()).toEqual([]);
    // Changes the idle device's own switches only; the working device must still ask "Do Water"
    // below.
    await office.shift.switchedOn.setTask(task, false);
    await startOn(working);
    for (const words of goOn) expect(asked().join('\n')).toContain(words);
    // A name is added only when a desk is made, so one each means that every later start found the
    // same desk again.
    expect([mine.length, other.length]).toEqual([1, 1]);
  },
);
