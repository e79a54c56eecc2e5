/*
 * Plays whole turns against a workplace whose model answers are scripted, then reads the thread
 * store and the recorded requests to see what each turn left behind. The first case loses its
 * engine process halfway, the second starts a child run from a tool call, and the others check the
 * order of turns and the handling of bad tool calls. The tests share `place`, which each of them
 * must open for itself, because it is closed after every test.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { jsonSchema, tool, type ToolSet } from 'ai';
import { afterEach, expect, test, vi } from 'vitest';
import { textOf } from '../../threads/messages/messages.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';
import type { SpawnSubagent } from './turn-params.ts';

let place: Workplace;
afterEach(() => place.close());

test('a turn whose engine is killed is interrupted, and its conversation goes on', async () => {
  place = await openWorkplace({ replies: [{ text: 'Let me think it over', breaks: 'stall' }] });
  const script = join(import.meta.dirname, '../test/doomed-turn.ts');
  // The turn needs a process of its own, so that it can be killed while the store and the scripted
  // model live on here.
  const engine = spawn(process.execPath, [script, place.root, place.models.baseUrl], { stdio: 'inherit' });
  try {
    await vi.waitFor(() => expect(place.models.asked).toHaveLength(1), { timeout: 20_000 });
    // Its first words are on the disk a second after they came.
    const [begun] = await place.store.readRuns('doomed');
    const kept = join(place.store.dirOf('doomed'), 'unfinished', `${begun!.id}.jsonl`);
    // Killed before this file exists, the run would leave none of its words to recover.
    await vi.waitFor(() => expect(existsSync(kept)).toBe(true), 20_000);
  } finally {
    // SIGKILL cannot be caught, so the engine gets no chance to record an end. Waiting for the
    // exit makes sure that it writes nothing more while the store is read. In `finally`, this also
    // stops the child when a wait above fails.
    engine.kill('SIGKILL');
    await once(engine, 'exit');
  }
  const [run] = await place.store.readRuns('doomed');
  expect(run!.status).toBe('running');
  // The answer is the number of runs that were settled: the one left at "running".
  expect(await place.store.reconcileInterruptedRuns()).toBe(1);
  const [ended] = await place.store.readRuns('doomed');
  expect(ended).toMatchObject({ status: 'failed', errorKind: 'interrupted' });

  await place.say('Go on', { threadId: 'doomed' });
  // Of "Let me think it over" only "Let me think " had come before the stall, and that part stays
  // in the conversation as a reply. The "ok" is what the model says when no scripted reply is
  // left.
  expect((await place.store.readMessages('doomed')).map(textOf)).toEqual([
    'Think it over',
    'Let me think ',
    'Go on',
    'ok',
  ]);
});

test('a sub-agent works in a hidden conversation, and its parent learns what it came to', async () => {
  // The tool has to exist before the workplace opens, but the spawner only arrives with the
  // options of a turn's tools, so it is filled in later.
  let spawnSubagent: SpawnSubagent | undefined;
  const create_subagent = tool({
    inputSchema: jsonSchema<{ title: string; prompt: string }>({ type: 'object' }),
    execute: (work) => spawnSubagent!(work),
  });
  place = await openWorkplace({
    parts: {
      workspaceTools: (_, { subagents }) => {
        // Tools are built anew for each attempt. `??=` keeps the first spawner, which is that of
        // the parent's turn.
        spawnSubagent ??= subagents?.spawn;
        return (subagents ? { create_subagent } : {}) as ToolSet;
      },
    },
    replies: [
      { to: /^Divide/, calls: [{ name: 'create_subagent', input: { title: 'A', prompt: 'Part one' } }] },
      { to: /^Part one$/, status: 400, message: 'Too hard.' },
      { to: /failed/, text: 'It was too hard.' },
    ],
  });
  const { run, responseText } = await place.say('Divide and rule', { openPath: undefined });
  expect(responseText).toBe('It was too hard.');
  // The child's failure does not fail the parent. It comes back as the tool's result, with the
  // error first and then a note on the missing text, and the word "failed" in it picks the third
  // reply.
  expect(place.models.asked.at(-1)!.lastText).toBe('The subagent failed: Too hard.\n\nThe subagent returned no text.');
  const child = (await place.store.listRuns()).find(({ trigger }) => trigger === 'subagent');
  expect(child).toMatchObject({ parentRunId: run.id, spawnDepth: 1, status: 'failed', title: 'A' });
  expect(await place.store.readMeta(child!.threadId)).toMatchObject({ hidden: true });
  // Two runs took place, but only the parent's start is told to the listener.
  expect(place.events.filter(({ type }) => type === 'started')).toHaveLength(1);
});

test('turns of one conversation run one after another, and keep what its first one settled', async () => {
  let remembered = 'Blue';
  place = await openWorkplace({
    parts: { readMemories: async () => [{ name: remembered, path: '', description: '', type: 'project', body: '' }] },
    replies: [{ text: 'one', slowly: 20 }, { text: 'two' }],
  });
  const threadId = 'thread';
  const first = place.say('First', { threadId });
  // Said while the first reply is still trickling in. If it did not wait, "Second" would be stored
  // before "one".
  const second = place.say('Second', { threadId, persona: { instructions: 'You changed.' } });
  await first;
  // From here on a fresh reading of the memories gives "Red", yet all three requests must still
  // say "Blue". The persona's instructions are not held fast in this way: the second request has
  // the new ones.
  remembered = 'Red';
  await second;
  await place.say('Third', { threadId });
  const messages = await place.store.readMessages(threadId);
  expect(messages.map(textOf)).toEqual(['First', 'one', 'Second', 'two', 'Third', 'ok']);
  expect(place.models.asked.every(({ body }) => JSON.stringify(body).includes('- Blue (project)'))).toBe(true);
  expect(JSON.stringify(place.models.asked[1]!.body)).toContain('You changed.');
});

test('a call of a tool that is not there is answered with a sentence', async () => {
  place = await openWorkplace({ replies: [{ calls: [{ name: 'fly', input: {} }] }] });
  const { run } = await place.say('Fly');
  const sentence = 'There is no tool named "fly".';
  // The model gets the result as JSON, where the quotes around "fly" are escaped, so the bare
  // sentence would not be found.
  expect(place.models.asked[1]!.lastText).toContain(JSON.stringify(sentence));
  const [, reply] = await place.store.readMessages(run.threadId);
  expect(reply!.parts).toContainEqual(expect.objectContaining({ state: 'output-error', errorText: sentence }));
});

test('a call with wrong arguments is answered with what would be right, and one in wrong letters is made', async () => {
  const made: unknown[] = [];
  const inputSchema = jsonSchema<{ n: number }>(
    { type: 'object' },
    {
      // The schema itself asks for no more than an object. A missing `n` is refused here, before
      // `execute` could run.
      validate: (value) =>
        typeof (value as { n?: unknown }).n === 'number'
          ? { success: true, value: value as { n: number } }
          : { success: false, error: new Error('n is missing') },
    },
  );
  place = await openWorkplace({
    tools: { add: tool({ inputSchema, execute: async ({ n }) => (made.push(n), 'added') }) },
    replies: [{ calls: [{ name: 'add', input: {} }] }, { calls: [{ name: 'Add', input: { n: 2 } }] }],
  });
  const { run } = await place.say('Add two');
  expect(place.models.asked[1]!.lastText).toMatch(
    /^The arguments for add were invalid: n is missing\nIts input schema is:/,
  );
  // The call with `{}` never ran, and "Add" with `n: 2` was taken for `add`, so 2 is the sole
  // entry.
  expect(made).toEqual([2]);
  // One list for each request: `invalid_call` joins after the first bad call and stays for the
  // rest of the turn. The thread's meta keeps it too.
  expect(place.models.asked.map(({ tools }) => tools)).toEqual([
    ['add'],
    ['invalid_call', 'add'],
    ['invalid_call', 'add'],
  ]);
  expect(await place.store.readMeta(run.threadId)).toMatchObject({ loadedTools: ['invalid_call'] });
});
