/*
 * Runs agents with the build's own tools in a real engine process, against a scripted model server
 * and a small web server on this computer. A test first queues what the model will reply, then
 * talks to the agent through a window's client, and checks both what the workspace holds and what
 * the model was sent. Each test gets a new folder, engine and model server.
 */
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { EngineClient } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import type { ToolCall } from '../../../../e2e/stand-ins/model-wire.ts';
import { initMessage, keysFor, newFolder, type RunningEngine, startEngine } from '../../test/running-engine.ts';

// Agents with the tools of the build, in the process that the application starts.

let engine: RunningEngine;
let models: ModelServer;
let ask: EngineClient;
/**
 * Plays a page of the web. Its sentence can turn up in a request to the model only if the page was
 * really read.
 */
const hosted = createServer((_, response) => response.end('Oaks grow slowly.'));

beforeEach(async () => {
  // Port 0 lets the system choose a free one, which is why the address is asked for later, when
  // the test builds its link.
  hosted.listen(0, '127.0.0.1');
  models = await startModelServer();
  const root = newFolder();
  // The usual first message is held back, so that the one posted below can also carry the approval
  // secret and the keys for the model server.
  engine = startEngine({ root, init: false });
  engine.child.post({
    ...initMessage(root),
    approvalSecret: 'signs-what-agents-ask',
    ...keysFor(models),
  });
  ({ ask } = await engine.window());
});
afterEach(async () => {
  // Connections that are kept alive would otherwise delay the closing of the server.
  hosted.closeAllConnections();
  hosted.close();
  await engine.stop();
  await models.close();
});

let calls = 0;
/**
 * Counts on through the whole file, so no two calls share an id, also across turns of one
 * conversation.
 */
const call = (name: string, input: object): ToolCall => ({ name, input, id: `call_${++calls}` });
/**
 * A model is named only for a new conversation; one that goes on is given its thread alone.
 */
const talk = (prompt: string, threadId?: string) =>
  ask['agent.run']({ agentId: ASSISTANT_ID, prompt, ...(threadId ? { threadId } : { modelRef: 'openai:gpt-6-luna' }) });
const told = (): string => models.asked.at(-1)!.lastText;
const onlyQuestion = async (threadId: string) => {
  const { questions } = await ask['action.list']({ threadId });
  expect(questions).toHaveLength(1);
  return questions[0]!;
};

test('an agent proposes, remembers, asks, and reads a page of the web once the person allows it', async () => {
  // Two replies serve one turn: after the file is proposed the model is asked again, and then
  // notes a memory and puts a question.
  models.reply(
    { calls: [call('write_file', { path: 'Oaks.md', content: 'Oaks' })] },
    {
      calls: [
        call('write_memory', { name: 'Trees', description: 'Which', type: 'project', note: 'Oaks.' }),
        call('ask_user', { question: 'How many?', options: ['One', 'Two'] }),
      ],
    },
  );
  const { run } = await talk('Plant trees');
  const { threadId } = run;
  // A run that stops at a question counts as succeeded, although the question is still open.
  expect(run.status).toBe('succeeded');
  const { checkpoints } = await ask['checkpoint.list']({ threadIds: [threadId], status: 'pending' });
  expect(checkpoints).toMatchObject([{ pagePath: 'Oaks.md', runId: run.id }]);
  const page = join(engine.root, 'Data/Oaks.md');
  // Writing a file only makes a proposal. The page appears once the checkpoint is applied.
  expect(existsSync(page)).toBe(false);
  await ask['checkpoint.apply']({ id: checkpoints[0]!.id });
  expect(readFileSync(page, 'utf8')).toBe('Oaks');
  expect((await ask['memory.list']({ agentId: ASSISTANT_ID })).memories).toMatchObject([{ name: 'Trees' }]);

  const url = `http://127.0.0.1:${(hosted.address() as AddressInfo).port}/oaks`;
  // Made anew for each use, so that the second attempt has a call id of its own.
  const read = () => ({ calls: [call('read_url', { url })] });
  models.reply(read(), { text: 'Then not.' }, read(), { text: 'Slowly.' });
  // Answers the agent's own question. The model then calls `read_url`, which raises the next
  // question, and that one is turned down with "No".
  await ask['action.answer']({ threadId, id: (await onlyQuestion(threadId)).id, answer: 'Two' });
  await ask['action.answer']({ threadId, id: (await onlyQuestion(threadId)).id, answer: 'No' });
  // Searches every request so far and not just the last, so the page cannot have reached the model
  // by another way.
  expect(JSON.stringify(models.asked)).not.toContain('Oaks grow slowly.');
  await talk('Do read it', threadId);
  await ask['action.answer']({ threadId, id: (await onlyQuestion(threadId)).id, answer: 'Yes' });
  expect(told()).toContain('Oaks grow slowly.');
  // A new workspace allows all hosts, and this computer none the less only with a yes.
  expect((await ask['settings.get']({})).settings.ai.approvedDomains).toEqual(['*']);
});

test('an agent sends a copy of itself, offers an agent, and hands on work that begins once it is approved', async () => {
  await ask['agent.library.add']({ slug: 'researcher', routineOn: false });
  const { personas } = await ask['agent.list']({});
  const agent = personas.find(({ name }) => name === 'Researcher')!.id;
  // Replies are picked by the text they answer, since the agent and its copy both ask the same
  // server. "Begin" starts the copy, "Look around" is the copy's prompt, and its answer "All is
  // well." comes back to the agent, which then proposes the task.
  models.reply(
    { to: /^Begin/, calls: [call('create_subagent', { title: 'Look', prompt: 'Look around' })] },
    { to: /^Look around$/, text: 'All is well.' },
    { to: /^All is well/, calls: [call('create_task', { agent, title: 'Dig', prompt: 'Dig deep' })] },
  );
  const { run } = await talk('Begin');
  const { threadId } = run;
  const { pending } = await ask['action.list']({ threadId });
  expect(pending).toMatchObject([{ action: { title: 'Dig' } }]);
  // The copy's conversation is no conversation of the person's, but its cost is.
  expect((await ask['run.list']({})).runs.map(({ id }) => id)).toEqual([run.id]);
  // Two runs are paid for, the agent's and its copy's, though the list above shows one.
  expect((await ask['spend.summary']({ window: 'today' })).runCount).toBe(2);
  // The task gets its page and a thread of its own only with this approval.
  const { dispatched } = await ask['action.resolve']({ threadId, approve: [pending[0]!.id] });
  expect(dispatched).toMatchObject([
    { status: 'dispatched', taskPath: 'team:Tasks/Dig.md', threadId: expect.any(String) },
  ]);
});
