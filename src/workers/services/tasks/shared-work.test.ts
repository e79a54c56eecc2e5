import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type CloudDevice, type CloudDevices, startCloudDevices } from '../../test/cloud-devices.ts';

let cloud: CloudDevices['cloud'];
let models: CloudDevices['models'];
let workspace: CloudDevices['workspace'];
/**
 * Stays unset when the setup fails, hence the optional call in afterAll.
 */
let close: CloudDevices['close'];
let desk: CloudDevice;
let lap: CloudDevice;

/**
 * The scout lists the mole as a collaborator, and the last test has the scout propose a task for
 * the mole.
 */
const scout = '---\nid: agt_scout\nmodel: openai:gpt-6-luna\ncollaborators: [agt_mole]\n---\n\nLook around.\n';
const mole = '---\nid: agt_mole\nmodel: openai:gpt-6-luna\n---\n\nDig.\n';

beforeAll(async () => {
  const content = { 'Team/Agents/Scout.md': scout, 'Team/Agents/Mole.md': mole };
  const started = await startCloudDevices(content, ['Desk', 'Lap']);
  ({ cloud, models, workspace, close } = started);
  // The devices come in the order of the names given above.
  [desk, lap] = started.devices as [CloudDevice, CloudDevice];
});
afterAll(() => close?.());

/**
 * Undefined as long as the device has not heard of the task.
 */
const statusOf = async ({ ask }: CloudDevice, id: string) =>
  (await ask['task.list']({})).tasks.find((task) => task.id === id);

const runsOn = (name: string) => ({ runsWhere: { kind: 'other_device', deviceName: name } });

test('a task begins once, on the device that took it over', async () => {
  const task = { name: 'Water', prompt: 'Water the elms', agent: 'agt_scout' };
  const within = (ms: number): string => new Date(Date.now() + ms).toISOString();
  // An hour away, so that the task cannot start before the other device has taken it over.
  const { id } = await desk.ask['task.create']({ ...task, at: within(3_600_000) });
  await vi.waitFor(() => expect(workspace.state.holds.get(id)?.holder?.deviceName).toBe('Desk'), 20_000);
  // Lap must know the task and its holder before it can take it over.
  await vi.waitFor(async () => expect(await statusOf(lap, id)).toMatchObject(runsOn('Desk')), 20_000);
  expect(await lap.ask['hold.takeOver']({ kind: 'task', subjectId: id })).toEqual({});
  // Nobody has to look for it: the cloud says so.
  await vi.waitFor(async () => expect(await statusOf(desk, id)).toMatchObject(runsOn('Lap')), 20_000);
  await vi.waitFor(() => expect(desk.events).toContainEqual({ type: 'switches.changed' }), 20_000);
  // Only now does the moment come near: two seconds from here, with Lap as the holder.
  await lap.ask['task.update']({ ...task, id, on: [], at: within(2000) });

  const ran = async () => (await lap.ask['occurrence.list']({ taskId: id })).occurrences;
  await vi.waitFor(async () => expect(await ran()).toMatchObject([{ trigger: 'at', status: 'done' }]), 30_000);
  expect(await statusOf(lap, id)).toMatchObject({ status: 'done' });
  // The model server serves both devices, so a second start on Desk would show up here as a second
  // request.
  expect(models.asked.filter(({ lastText }) => lastText.includes('Water the elms'))).toHaveLength(1);
  const occurrences = await ran();

  const occurrenceId = occurrences[0]!.id;
  const listed = () => desk.ask['occurrence.list']({ taskId: id });
  const elsewhere = [{ occurrenceId, deviceName: 'Lap' }];
  // Desk lists the very same occurrence and names Lap as the place where it is held.
  await vi.waitFor(async () => expect(await listed()).toMatchObject({ occurrences, elsewhere }), 20_000);
  // Seeing an occurrence does not allow Desk to act on it.
  await expect(desk.ask['task.retry']({ occurrenceId })).rejects.toMatchObject({ code: 'occurrence_held_elsewhere' });
});

test('what the cloud runs is shown on every device, with its conversation, and obeys the person there', async () => {
  const { id } = await desk.ask['task.create']({ name: 'Prune', prompt: 'Prune the elms', agent: 'agt_scout' });
  // Set before the approval, because fireNow below starts the cloud's run straight away.
  cloud.nextRun({ fail: 'No shears' });
  const subject = { kind: 'task', subjectId: id, timezone: 'Europe/Oslo' } as const;
  await vi.waitFor(async () => expect(await statusOf(lap, id)).toMatchObject(runsOn('Desk')), 20_000);
  await lap.ask['registration.approve']({ ...subject, fireNow: true });
  // The other device may not have heard yet that it is to leave the work to the cloud.
  expect(workspace.state.holds.get(id)?.holder?.deviceName).toBe('Lap');
  const newest = async ({ ask }: CloudDevice) => (await ask['occurrence.list']({ taskId: id })).occurrences[0];
  await vi.waitFor(async () => expect(await newest(lap)).toMatchObject({ status: 'failed' }), 20_000);
  const { threadId } = Array.from(cloud.state.runs.values(), ({ record }) => record).find(
    ({ taskId }) => taskId === id,
  )!;
  // The conversation arrives separately from the occurrence, so it gets a wait of its own.
  await vi.waitFor(async () => {
    expect((await lap.ask['thread.get']({ id: threadId })).messages.length).toBeGreaterThan(0);
  }, 20_000);

  // The retry is asked on Lap and its result is awaited on Desk, which shows that it went through
  // the cloud.
  await lap.ask['task.retry']({ occurrenceId: (await newest(lap))!.id });
  await vi.waitFor(async () => expect(await newest(desk)).toMatchObject({ status: 'done' }), 20_000);
  // Neither device asked its model about this task, so the work was done by the cloud alone.
  expect(models.asked.filter(({ lastText }) => lastText.includes('Prune'))).toEqual([]);
});

test('work that the person approves on two devices at once is handed on by one', async () => {
  const input = { agent: 'agt_mole', title: 'Dig', prompt: 'Dig deep' };
  // Any prompt that begins with Plan is answered with a call of create_task, which then waits for
  // approval.
  models.reply({ to: /^Plan/, calls: [{ name: 'create_task', input }] });
  const { run } = await desk.ask['agent.run']({ agentId: 'agt_scout', prompt: 'Plan a ditch' });
  const { threadId } = run;
  const pending = async ({ ask }: CloudDevice) => (await ask['action.list']({ threadId })).pending;
  const [proposal] = await pending(desk);
  const sync = async (): Promise<void> => {
    // Desk goes twice: its first round sends the proposal, Lap's takes it and sends its own news,
    // and Desk's second takes that.
    for (const { ask } of [desk, lap, desk]) await ask['cloud.sync']({});
  };
  await sync();
  const approve = [proposal!.id];
  // Both approve before either has heard of the other's answer.
  await Promise.all([desk, lap].map(({ ask }) => ask['action.resolve']({ threadId, approve })));
  await sync();
  for (const device of [desk, lap]) {
    expect(await pending(device)).toEqual([]);
    const { tasks } = await device.ask['task.list']({});
    // Matches by prefix, so that a second task, which would be named "Dig 2", makes the list
    // longer and fails the test.
    expect(tasks.flatMap(({ name }) => (name.startsWith('Dig') ? [name] : []))).toEqual(['Dig']);
  }
  const dug = () => models.asked.filter(({ lastText }) => lastText.startsWith('Dig deep'));
  // One task page could still be run by two devices, so the requests to the model are counted as
  // well.
  await vi.waitFor(() => expect(dug()).toHaveLength(1), 20_000);
});
