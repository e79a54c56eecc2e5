/*
 * Runs the orchestrator against a workplace with a scripted model and follows turns from start to
 * end, through cancelling, refusal, breakdown and continuation. `orchestratorWith` opens the
 * workplace, collects its engine events in `told` and lets a test override single services.
 * Starting has two stages that the tests keep apart: `start` settles once there is a run, and its
 * `finished` promise settles when that run is over. A test that cancels early must therefore act
 * before awaiting the first.
 */
import { approveDomain } from '@corvelane/core/workspace/settings';
import { memoryFolderOf, type AgentRun, type EngineEvent } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { jsonSchema, tool } from 'ai';
import { afterEach, expect, test, vi } from 'vitest';
import { openWorkplace, type Workplace } from '../runtime/test/workplace.ts';
import { ConversationDeleted } from './conversation-deleted.ts';
import { Orchestrator } from './orchestrator.ts';
import type { OrchestratorServices } from './services.ts';

let place: Workplace;
let told: EngineEvent[];
afterEach(() => place.close());

const scout = Persona.parse({
  id: 'agt_scout',
  name: 'Scout',
  instructions: '',
  path: 'team:Agents/Scout.md',
  model: 'openai:scripted',
});
const personas = [scout];

async function orchestratorWith(
  options: Parameters<typeof openWorkplace>[0] = {},
  services: Partial<OrchestratorServices> = {},
): Promise<Orchestrator> {
  place = await openWorkplace(options);
  // Emptied for each workplace, so that a test sees its own events alone.
  told = [];
  place.engine.events.on((event) => void told.push(event));
  return new Orchestrator({
    runAgent: place.runAgent,
    events: place.engine.events,
    client: place.client,
    store: place.store,
    registry: () => place.registry,
    approveDomain: (domain) => approveDomain(place.root, domain),
    skills: async () => [],
    skillsForRun: () => [],
    invokedSkillKeys: () => [],
    connectorsFor: async () => null,
    externalAgents: () => null,
    pluginSandbox: null,
    readUrlFetch: null,
    // A test that hands work on without meaning to fails here with a clear message.
    dispatch: () => Promise.reject(new Error('nobody to hand work to')),
    followUps: null,
    approvalSecret: () => undefined,
    cloudWorkspaceId: () => null,
    ...services,
  });
}

test('a turn is known from its start to its end, and every window follows it', async () => {
  // The slow reply keeps the run going while the checks below look at it.
  const orchestrator = await orchestratorWith({ replies: [{ text: 'one two', slowly: 20 }] });
  const ends: string[] = [];
  orchestrator.onEnded(({ status }) => void ends.push(`listener ${status}`));
  const onEnded = ({ status }: AgentRun): void => void ends.push(`caller ${status}`);
  const { runId, finished } = await orchestrator.start({ persona: scout, personas, prompt: 'Count', onEnded });
  expect(orchestrator.activeIds()).toEqual([runId]);
  // No `threadId` was given, so the conversation has the id of its first run.
  expect([orchestrator.isRunningAgent('agt_scout'), orchestrator.isRunningThread(runId)]).toEqual([true, true]);
  // Asked for while the run is live, so that it has an end to wait for.
  const free = orchestrator.whenThreadFree(runId);
  const { responseText } = await finished;
  await free;
  // The order of `ends` matters: the caller's own hook hears of the end before the general
  // listeners do.
  expect({ responseText, ends, live: orchestrator.activeIds() }).toEqual({
    responseText: 'one two',
    ends: ['caller succeeded', 'listener succeeded'],
    live: [],
  });
  // The two text events are the pieces 'one ' and 'two'. The last two events come as a pair at the
  // end of a run.
  expect(told.map(({ type }) => type)).toEqual([
    'run.updated',
    'run.text',
    'run.text',
    'run.updated',
    'thread.changed',
  ]);
  expect(told[1]).toEqual({ type: 'run.text', runId, threadId: runId, agentId: 'agt_scout', text: 'one ' });
});

test('a turn can be cancelled, and is refused for an agent that is switched off', async () => {
  // The reply stalls and would not end by itself, so the cancelling is what brings the run to its
  // end.
  const orchestrator = await orchestratorWith({ replies: [{ text: 'one two three', breaks: 'stall' }] });
  const { runId, finished } = await orchestrator.start({ persona: scout, personas, prompt: 'Count' });
  expect([orchestrator.cancel('another'), orchestrator.cancel(runId)]).toEqual([false, true]);
  // A cancelled run resolves `finished` with its status; it does not reject.
  expect((await finished).run.status).toBe('cancelled');
  const off = { ...scout, active: false };
  await expect(orchestrator.start({ persona: off, prompt: 'Count' })).rejects.toThrow('agent is inactive: Scout');
});

test('a turn can be cancelled before its run has begun', async () => {
  // While this promise is open, the turn is held in the work that comes before its run.
  const news = Promise.withResolvers<void>();
  const orchestrator = await orchestratorWith({}, { bringUpToDate: () => news.promise });
  // Not awaited, as it cannot settle before `news` does. The next line cancels without any pause,
  // so `start` has to register the turn before its first await.
  const starting = orchestrator.start({ persona: scout, personas, threadId: 'talk', prompt: 'Count' });
  // There is no run id yet, so the conversation's id is what finds the turn.
  expect(orchestrator.cancel('talk')).toBe(true);
  news.resolve();
  // The early cancel still leaves a run with the status 'cancelled', though the model was never
  // asked. Afterwards the id finds nothing, so a second cancel gives false.
  expect((await (await starting).finished).run).toMatchObject({ threadId: 'talk', status: 'cancelled' });
  expect([place.models.asked.length, orchestrator.cancel('talk')]).toEqual([0, false]);
});

test('a conversation that is deleted before its run has begun stays deleted', async () => {
  const news = Promise.withResolvers<void>();
  const orchestrator = await orchestratorWith({}, { bringUpToDate: () => news.promise });
  const starting = orchestrator.start({ persona: scout, personas, threadId: 'talk', prompt: 'Count' });
  // The reason makes the difference from the test above: `start` rejects and no conversation is
  // written.
  orchestrator.cancel('talk', new ConversationDeleted());
  news.resolve();
  await expect(starting).rejects.toThrow('This conversation was deleted.');
  expect(await place.store.listThreads()).toEqual([]);
});

test('a turn refused at once gives its run all the same, and one that cannot start fails', async () => {
  const orchestrator = await orchestratorWith();
  // The first run is let through because nothing is spent yet. Its cost uses up this tiny budget,
  // so it must be finished before the second is started.
  const broke = { ...scout, monthlyBudgetUsd: 0.000001 };
  await (
    await orchestrator.start({ persona: broke, personas, prompt: 'Hello' })
  ).finished;
  const onEnded = vi.fn();
  const { runId, finished } = await orchestrator.start({ persona: broke, personas, prompt: 'Again', onEnded });
  // A refusal over budget is an ordinary failed run with an id, and `onEnded` is called for it
  // exactly once.
  expect((await finished).run).toMatchObject({ id: runId, status: 'failed', errorKind: 'budget_exceeded' });
  expect(onEnded).toHaveBeenCalledTimes(1);
  const external = { ...scout, model: 'codex:default' };
  // The object is changed in place, so the workplace's registry sees the external agent at its
  // next question. The host itself is still null, which is why the start fails.
  Object.assign(place.inputs, { external: [{ id: 'codex', label: 'Codex', models: [] }] });
  const lost = orchestrator.start({ persona: external, personas, prompt: 'Hello' });
  await expect(lost).rejects.toThrow('"codex:default" needs the external agents host, which this run was not given.');
  // A start that fails must leave nothing behind among the live runs.
  expect(orchestrator.activeIds()).toEqual([]);
});

test('a turn that breaks after its start is brought to an end', async () => {
  const orchestrator = await orchestratorWith();
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // The run has begun by the time this is called, so `start` succeeds and `finished` is what
  // rejects.
  place.store.recordRunEnd = () => Promise.reject(new Error('the disk is full'));
  const { runId, finished } = await orchestrator.start({ persona: scout, personas, prompt: 'Hello' });
  await expect(finished).rejects.toThrow('the disk is full');
  await orchestrator.whenRunEnded(runId);
  // This restores the console spy only. `recordRunEnd` was assigned by hand and goes on rejecting,
  // so the failed status read below was stored in another way.
  vi.restoreAllMocks();
  expect(told.at(-1)!.type).toBe('thread.changed');
  expect((await place.store.readRun(runId))!.run).toMatchObject({ status: 'failed', errorMessage: 'the disk is full' });
});

test('a conversation goes on with its own agent, place and what is left of the budget', async () => {
  const look = tool({ inputSchema: jsonSchema<object>({ type: 'object' }), execute: async () => 'seen' });
  const orchestrator = await orchestratorWith({ tools: { look } });
  // 1,500,000 input tokens cost 1.5 dollars here, which is one dollar per million.
  const usage = { input: 1_500_000, output: 0 };
  place.models.reply(
    { calls: [{ name: 'look', input: {} }], usage },
    { text: 'Half.', usage: { input: 0, output: 0 } },
  );
  const lineage = { parentThreadId: 'parent', parentRunId: 'run', spawnDepth: 2, ancestorIds: ['agt_boss'] };
  const first = await orchestrator.start({ persona: scout, personas, prompt: 'Go', trigger: 'agent', ...lineage });
  const { run } = await first.finished;
  expect(run.costUsd).toBe(1.5);

  // The first run left 0.5 of a budget of 2. These 600,000 tokens cost 0.6, so the second run
  // stops at its limit.
  place.models.reply({ text: 'Done.', usage: { input: 600_000, output: 0 } });
  // `spawnDepth: 0` tries to reset the depth. The conversation's stored lineage is applied last,
  // so the run keeps 2.
  const options = { personas, continues: run.id, spawnDepth: 0 };
  const second = (await (await orchestrator.continueThread(run.threadId, options)).finished).run;
  expect(second).toMatchObject({ trigger: 'agent', spawnDepth: 2, budgetStop: { scope: 'run', limitUsd: 0.5 } });

  await expect(orchestrator.continueThread('nowhere')).rejects.toThrow('conversation not found: nowhere');
  // An empty list counts as given and is not replaced by the workspace's agents, so the
  // conversation's agent is not found.
  const orphaned = orchestrator.continueThread(run.threadId, { personas: [] });
  await expect(orphaned).rejects.toThrow('unknown agent: agt_scout');
});

test('a host approved during a turn holds at once, and is told once', async () => {
  const approve: string[][] = [];
  const orchestrator = await orchestratorWith({
    parts: {
      workspaceTools: ({ approvedDomains, onApproveDomain }) => ({
        approve: tool({
          inputSchema: jsonSchema<object>({ type: 'object' }),
          async execute() {
            // The leading dot and the capital are normalised: 'example.org' is what gets approved.
            await onApproveDomain!('.Example.org');
            // The copy records what is approved at this moment, before the turn is over. A second
            // approval adds no duplicate.
            approve.push([...approvedDomains!]);
            return 'approved';
          },
        }),
      }),
    },
    replies: [{ calls: [{ name: 'approve', input: {} }] }, { calls: [{ name: 'approve', input: {} }] }],
  });
  await (
    await orchestrator.start({ persona: scout, personas, prompt: 'Read it' })
  ).finished;
  expect(approve).toEqual([
    ['*', 'example.org'],
    ['*', 'example.org'],
  ]);
  // The tool runs twice, but the host is new only the first time, so there is one event.
  expect(told.filter(({ type }) => type === 'domain.approved')).toEqual([
    { type: 'domain.approved', domain: 'example.org' },
  ]);
});

test('agents reach the workspace and their memory through the contract', async () => {
  // Called for the workplace it opens; the orchestrator itself is not needed.
  await orchestratorWith();
  const { client } = place;
  const actor = { kind: 'agent', id: 'agt_scout' } as const;
  // The file's name becomes the memory's name, and the front matter gives its description.
  const path = `${memoryFolderOf('agt_scout')}/Colour.md`;
  await client['page.write']({ path, markdown: '---\ndescription: The colour\ntype: project\n---\nBlue\n', actor });
  expect(await client['memory.list']({ agentId: 'agt_scout' })).toMatchObject({
    folder: 'team:Agents/memory/agt_scout',
    memories: [{ name: 'Colour', description: 'The colour', body: 'Blue' }],
  });
  await client['memory.forget']({ path });
  expect((await client['memory.list']({ agentId: 'agt_scout' })).memories).toEqual([]);
  // The contract knows this method, but nothing handles it here.
  await expect(client['agent.run']({ agentId: 'agt_scout', prompt: '' })).rejects.toMatchObject({
    code: 'not_available',
  });
  // The cast gets past the types, so that the check of the parameters at run time is what refuses
  // the call.
  await expect(client['page.read']({} as never)).rejects.toMatchObject({ code: 'invalid_params' });
});
