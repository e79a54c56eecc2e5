import type { EngineClient } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type CloudDevice, type CloudDevices, startCloudDevices } from '../../test/cloud-devices.ts';

let cloud: CloudDevices['cloud'];
let models: CloudDevices['models'];
let close: CloudDevices['close'];
let a: CloudDevice;
let b: CloudDevice;

beforeAll(async () => {
  // Pages are addressed without the `Data` folder: `Data/Trees.md` is read and changed as
  // `Trees.md` below.
  const content = { 'Data/Trees.md': 'Oaks\n', 'Data/Paths.md': 'Gravel\n' };
  const started = await startCloudDevices(content, ['Desk', 'Lap']);
  ({ cloud, models, close } = started);
  [a, b] = started.devices as [CloudDevice, CloudDevice];
});
// If the start failed, `close` was never set, and the optional call keeps that first error from
// being joined by a second one.
afterAll(() => close?.());

test('a conversation goes on from device to device, and in the cloud', async () => {
  const modelRef = 'openai:gpt-6-luna';
  models.reply({ text: 'Elms are trees.' }, { text: 'Oaks too.' });
  const { run } = await a.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'What are elms?', modelRef });
  const { threadId: id } = run;
  // The device that has news syncs first, then the one that is to receive it. The other way round,
  // the second device would not find the conversation yet.
  await a.ask['cloud.sync']({});
  await b.ask['cloud.sync']({});
  expect(await b.ask['thread.list']({})).toMatchObject({ threads: [{ id, title: 'What are elms?', runCount: 1 }] });
  await b.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'And oaks?', threadId: id });
  // The model was asked from the second device, yet the request holds the answer given on the
  // first, so the history itself travelled and not just the title.
  expect(JSON.stringify(models.asked.at(-1)?.body)).toContain('Elms are trees.');
  await b.ask['cloud.sync']({});
  await a.ask['cloud.sync']({});
  // Two runs, each with a prompt and an answer, make four messages.
  expect((await a.ask['thread.get']({ id })).messages).toHaveLength(4);
  expect(a.events).toContainEqual({ type: 'thread.changed', threadId: id });

  await a.ask['thread.setRunsOn']({ threadId: id, agentId: ASSISTANT_ID, runsOn: 'cloud' });
  // Holds the cloud's answer back until a device has asked for the run once. Otherwise the run
  // could be over before anyone follows it, and no text would arrive in pieces.
  const followed = () => vi.waitFor(() => expect(cloud.asked('GET /api/runs/*')).toHaveLength(1), 20_000);
  cloud.nextRun({ wait: followed }, { text: 'Birches as well.' });
  const answer = await a.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'Any others?', threadId: id });
  expect(answer).toMatchObject({ run: { ranOn: 'cloud', status: 'succeeded' }, responseText: 'Birches as well.' });
  // The trailing space matters: it is the first piece of "Birches as well.", which shows that the
  // text was streamed and not delivered whole.
  expect(a.events).toContainEqual(expect.objectContaining({ type: 'run.text', text: 'Birches ' }));
  await b.ask['cloud.sync']({});
  const there = await b.ask['thread.get']({ id });
  // The third run adds two messages to the four from before, and it counts like the local ones, so
  // `runCount` is 3.
  expect(there.messages).toHaveLength(6);
  expect(there.meta).toMatchObject({ runsOn: 'cloud', runCount: 3 });
});

test('a proposed change waits on every device, and is decided on one', async () => {
  // One device after the other, never at once: `sync(a, b)` brings news from the first to the
  // second, and `sync(b, a)` brings it back.
  const sync = async (...devices: CloudDevice[]): Promise<void> => {
    for (const { ask } of devices) await ask['cloud.sync']({});
  };
  const change = (path: string, text: string) => ({ name: 'propose', input: { path, text } });
  models.reply({
    calls: [change('Trees.md', 'Elms\n'), change('Paths.md', 'Mud\n'), change('Ponds.md', 'Two ponds\n')],
  });
  const { run } = await a.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'Plan', modelRef: 'openai:gpt-6-luna' });
  const changes = async ({ ask }: CloudDevice) => {
    const { checkpoints } = await ask['checkpoint.list']({ threadIds: [run.threadId] });
    return Object.fromEntries(checkpoints.map(({ pagePath, status }) => [pagePath, status]));
  };
  // Asked of the first device only, although the second one decides with the result: a checkpoint
  // has the same id on both.
  const idOf = async (path: string) =>
    (await a.ask['checkpoint.list']({ threadIds: [run.threadId], path })).checkpoints[0]!.id;
  const text = async ({ ask }: { ask: EngineClient }, path: string) => (await ask['page.read']({ path })).markdown;
  await sync(a, b);
  expect(await changes(b)).toEqual({ 'Trees.md': 'pending', 'Paths.md': 'pending', 'Ponds.md': 'pending' });

  expect(await b.ask['checkpoint.apply']({ id: await idOf('Trees.md') })).toEqual({});
  expect(await b.ask['checkpoint.reject']({ id: await idOf('Paths.md') })).toEqual({});
  expect(await text(b, 'Trees.md')).toBe('Elms\n');
  await sync(b, a);
  expect(await changes(a)).toEqual({ 'Trees.md': 'applied', 'Paths.md': 'rejected', 'Ponds.md': 'pending' });
  await expect.poll(() => text(a, 'Trees.md')).toBe('Elms\n');
  // Who comes late hears that it was decided.
  expect(await a.ask['checkpoint.reject']({ id: await idOf('Trees.md') })).toEqual({ refused: 'decided_elsewhere' });

  // No sync stands between these two decisions, so the second device applies a change without
  // knowing that the first has rejected it. Applying wins: after the sync the first device shows
  // `applied`, gets the page text and is told with `checkpoint.overruled`.
  const ponds = await idOf('Ponds.md');
  expect(await a.ask['checkpoint.reject']({ id: ponds })).toEqual({});
  expect(await b.ask['checkpoint.apply']({ id: ponds })).toEqual({});
  await sync(b, a);
  expect(await changes(a)).toMatchObject({ 'Ponds.md': 'applied' });
  await expect.poll(() => text(a, 'Ponds.md')).toBe('Two ponds\n');
  await expect.poll(() => a.events).toContainEqual(expect.objectContaining({ type: 'checkpoint.overruled' }));
});

test('work that an agent in the cloud hands on is approved on any device, and done there as well', async () => {
  const id = crypto.randomUUID();
  await a.ask['thread.setRunsOn']({ threadId: id, agentId: ASSISTANT_ID, runsOn: 'cloud' });
  const input = { agent: ASSISTANT_ID, title: 'Count the trees', prompt: 'Count them all.' };
  cloud.nextRun({ tool: 'create_task', input, output: { status: 'proposed' } }, { text: 'Shall I have them counted?' });
  await a.ask['agent.run']({ agentId: ASSISTANT_ID, prompt: 'How many trees are there?', threadId: id });
  await b.ask['cloud.sync']({});
  const { pending } = await b.ask['action.list']({ threadId: id });
  expect(pending).toMatchObject([{ action: { title: 'Count the trees' } }]);

  // Earlier tests have used the same models, so the count is taken now and compared at the end. If
  // it is unchanged, neither the task nor the follow-up was run by a device.
  const runsHere = models.asked.length;
  // Approval sets off two cloud runs: the first reply is for the task itself, the second goes into
  // the conversation, where it is looked for below.
  cloud.nextRun({ text: 'Four.' });
  cloud.nextRun({ text: 'They are being counted.' });
  const taskPath = 'team:Tasks/Count the trees.md';
  expect(await b.ask['action.resolve']({ threadId: id, approve: [pending[0]!.id], reject: [] })).toMatchObject({
    pending: [],
    dispatched: [{ status: 'dispatched', taskPath }],
  });
  await a.ask['cloud.sync']({});
  const { messages } = await a.ask['thread.get']({ id });
  expect(JSON.stringify(messages.at(-1))).toContain('They are being counted.');
  const [task] = (await a.ask['task.list']({})).tasks;
  expect(task).toMatchObject({ path: taskPath, cloud: true, reportTo: id });
  // Syncs at every poll, since the task finishes in the cloud and this device hears of it by
  // syncing.
  const outcome = async () => {
    await a.ask['cloud.sync']({});
    return (await a.ask['occurrence.list']({ taskId: task!.id })).occurrences;
  };
  await expect.poll(outcome).toMatchObject([{ trigger: 'manual', status: 'done' }]);
  expect(models.asked).toHaveLength(runsHere);
});

test('a skill that was saved on one device works on the other, with its files and in its newest form', async () => {
  const skill = { key: 'count', name: 'Counting', description: 'Counts words', body: 'Run count.py.' };
  const save = async ({ ask }: CloudDevice, answer: string): Promise<void> => {
    // The answer goes into both the instructions and the script, so an outdated copy of either one
    // shows up in the check.
    await ask['skill.save']({ ...skill, body: `${skill.body} ${answer}` });
    await ask['skill.writeFile']({ key: 'count', name: 'count.py', bytes: Buffer.from(`print("${answer}")\n`) });
    await ask['cloud.sync']({});
  };
  const use = async ({ ask }: CloudDevice): Promise<string> => {
    await ask['cloud.sync']({});
    // Three replies mean three requests: one that loads the skill, one that runs its script, and
    // one that ends the run.
    models.reply(
      { calls: [{ name: 'skill', id: 'call_1', input: { skillName: 'Counting' } }] },
      { calls: [{ name: 'bash', id: 'call_2', input: { command: 'python3 skills/count/count.py' } }] },
      { text: 'Counted.' },
    );
    const { run } = await ask['agent.run']({
      agentId: ASSISTANT_ID,
      prompt: '/count the words',
      modelRef: 'openai:gpt-6-luna',
    });
    expect(run.status).toBe('succeeded');
    // The last two requests carry the results of the two tool calls: first the skill's
    // instructions, then what the script printed.
    return models.asked
      .slice(-2)
      .map(({ lastText }) => lastText)
      .join('\n');
  };
  await save(a, 'three words');
  // The first "three words" must come from the instructions and the second from the script's
  // output; `[^]*` also spans the line breaks between them.
  expect(await use(b)).toMatch(/Run count\.py\. three words[^]*three words/);
  // Now the second device saves over the skill, and the first must use the newer form instead of
  // the one it wrote itself.
  await save(b, 'four words');
  expect(await use(a)).toMatch(/Run count\.py\. four words[^]*four words/);
});
