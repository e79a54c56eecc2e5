/*
 * Follows agents through a running engine: turns, questions, proposals, drawings, providers and
 * the pages that define agents. A scripted server plays the providers; replies are queued before
 * the turn that uses them, and the requests it received show what the model was told. Some tests
 * also look at or change files in the workspace folder, to compare what the engine answers with
 * what is on disk. Text and model lists arrive in the background, so tests wait for them before
 * they go on.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EngineClient, EngineEvent } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { afterEach, expect, test, vi } from 'vitest';
import { type ModelServer, startModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { keysFor, type RunningEngine, startEngine } from '../../test/running-engine.ts';

/**
 * An engine script for the tests whose scripted model calls `ask_user`, `create_task` or
 * `propose`.
 */
const withTools = join(import.meta.dirname, '../../test/engine-with-tools.ts');

let engine: RunningEngine;
let models: ModelServer;
let ask: EngineClient;
let events: EngineEvent[];

/** An open workspace whose providers are played by a scripted server. */
async function open({ script, pages = {} }: { script?: string; pages?: Record<string, string> } = {}): Promise<void> {
  // The server also lists a model, which is what asking the `custom` provider for its models is
  // meant to find.
  models = await startModelServer({ models: [{ id: 'house-model', name: 'House model' }] });
  engine = startEngine({ script, pages, secrets: keysFor(models, ['openai', 'custom']) });
  ({ ask, events } = await engine.window());
}

afterEach(async () => {
  await engine.stop();
  await models.close();
});

const page = (path: string): string => readFileSync(join(engine.root, 'Team/Agents', path), 'utf8');
const talk = (prompt: string, threadId?: string) =>
  ask['agent.run']({ agentId: ASSISTANT_ID, prompt, ...(threadId ? { threadId } : { modelRef: 'openai:gpt-6-luna' }) });

test('a turn is followed while it runs, answers at its end, and stands in the lists', async () => {
  await open();
  const seen = Promise.withResolvers<void>();
  // The reply sends its text but stays open until `seen` is resolved, which gives the test a
  // moment when the turn is surely still running.
  models.reply({ text: 'The trees are planted.', endsAfter: seen.promise });
  let answered = false;
  const turn = talk('What of the trees?').finally(() => (answered = true));
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('run.text'), 30_000);
  // The text has reached the window and the call has not returned, so the answer was passed on as
  // it came and not at the end.
  expect(answered).toBe(false);
  seen.resolve();
  const { run, responseText } = await turn;
  expect([run.status, responseText]).toEqual(['succeeded', 'The trees are planted.']);

  const { threadId: id } = run;
  const thread = { id, agentId: ASSISTANT_ID, title: 'What of the trees?', runCount: 1, lastStatus: 'succeeded' };
  expect(await ask['thread.list']({})).toMatchObject({ threads: [thread] });
  expect(await ask['thread.get']({ id })).toMatchObject({
    meta: thread,
    messages: [{ role: 'user' }, { role: 'assistant' }],
    runs: [run],
  });
  expect(await ask['run.list']({})).toMatchObject({ runs: [{ id: run.id }] });
  expect(await ask['run.get']({ id: run.id })).toMatchObject({ run, messages: [{}, {}] });
  expect(await ask['spend.summary']({ window: 'today' })).toMatchObject({
    runCount: 1,
    agents: [{ name: 'Assistant' }],
  });
  expect(await ask['thread.context']({ id })).toMatchObject({
    used: 10,
    modelRef: 'openai:gpt-6-luna',
    external: false,
  });
  // Dismissing marks the run and keeps it in the list.
  await ask['run.dismiss']({ id: run.id });
  expect((await ask['run.list']({})).runs[0]).toHaveProperty('dismissedAt');

  // An agent program answered in between, by a tool of its own.
  const part = { type: 'dynamic-tool', toolName: 'external:read', toolCallId: 'c1', input: {} };
  const parts = [{ ...part, state: 'output-available', output: 'Oaks' }];
  const line = JSON.stringify({ messageVersion: 1, id: 'm3', role: 'assistant', parts });
  // Written straight into the conversation's file, one message to a line, as the third after the
  // question and its answer.
  appendFileSync(join(engine.root, '.corvelane/threads', id, 'messages.jsonl'), `${line}\n`);
  models.reply({ text: 'They asked of trees.' });
  // Three messages are removed: the person's, the assistant's and the line just appended.
  expect(await ask['thread.compact']({ id })).toMatchObject({ removedMessages: 3, meta: { compactionSeq: 1 } });
  // The tool is stored as `external:read`, but the model must be sent a name without the colon.
  expect(JSON.stringify(models.asked.at(-1)!.body)).toContain('external_read');
  // Compaction shortens what the model is given and not what the person can read: the three
  // messages are still there, and a fourth has joined them.
  expect((await ask['thread.get']({ id })).messages).toHaveLength(4);

  models.reply({ text: 'And so on and on', breaks: 'stall' });
  const endless = talk('Go on', id);
  // The events still hold the text of the first turn, so finding one such event would not show
  // that this turn has begun. A higher count does.
  await vi.waitFor(() => expect(events.filter(({ type }) => type === 'run.text').length).toBeGreaterThan(4), 30_000);
  await ask['thread.delete']({ id });
  // Deleting a conversation stops its running turn. The waiting call is answered with a cancelled
  // run and does not fail.
  expect((await endless).run.status).toBe('cancelled');
  expect(existsSync(join(engine.root, '.corvelane/threads', id))).toBe(false);
  expect(await ask['thread.list']({})).toEqual({ threads: [] });
  await expect(ask['thread.get']({ id })).rejects.toThrow(`conversation not found: ${id}`);
  await expect(ask['run.get']({ id: 'gone' })).rejects.toMatchObject({ code: 'run_not_found' });
  await expect(ask['agent.run']({ agentId: 'agt_x', prompt: 'Hi' })).rejects.toMatchObject({ code: 'unknown_agent' });
});

test('a run that the application leaves keeps its words, and is not taken for cancelled', async () => {
  await open();
  models.reply({ text: 'So far so good, and', breaks: 'stall' });
  // The engine quits before this call is answered. Without the catch its rejection would be
  // unhandled and would fail the test run.
  talk('Tell me all').catch(() => undefined);
  await vi.waitFor(() => expect(events.map(({ type }) => type)).toContain('run.text'), 30_000);
  engine.child.post({ type: 'shutdown' });
  // The process leaves by itself with code 0, even though the model's reply never ends.
  expect(await engine.child.ended).toEqual({ code: 0, signal: null });

  const { root } = engine;
  // Put in the shared variable, so that the second engine is the one stopped after the test.
  engine = startEngine({ root });
  const again = (await engine.window()).ask;
  const { threads } = await again['thread.list']({});
  expect(threads).toMatchObject([{ lastStatus: 'failed' }]);
  const { runs, messages } = await again['thread.get']({ id: threads[0]!.id });
  // Nobody cancelled this run, so the next start finds it failed with `interrupted` as the reason.
  expect(runs).toMatchObject([{ status: 'failed', errorKind: 'interrupted' }]);
  // Only the beginning is looked for, since how much of the reply had arrived at the shutdown is
  // not fixed.
  expect(JSON.stringify(messages)).toContain('So far');
});

test('a provider is tried with its key, and its models are listed', async () => {
  await open();
  expect(await ask['provider.test']({ profileId: 'openai' })).toMatchObject({ ok: true, message: 'ok' });
  expect(models.asked[0]?.headers.authorization).toBe('Bearer a-key');
  models.reply({ status: 401, message: 'No such key' });
  // A refusal with status 401 is an answer with an error kind, not a rejected call. The same holds
  // below for a provider that was given no key.
  expect(await ask['provider.test']({ profileId: 'openai' })).toMatchObject({ ok: false, errorKind: 'auth_expired' });
  expect(await ask['provider.test']({ profileId: 'mistral' })).toMatchObject({ ok: false, modelRef: '' });
  // Models are listed in the background after opening, so the catalogue is asked for again until
  // the one from the server is in it.
  await vi.waitFor(async () => {
    const { catalogs } = await ask['model.catalog']({});
    const house = { providerId: 'custom', models: [{ id: 'house-model', label: 'House model' }] };
    expect(catalogs).toMatchObject([{ providerId: 'openai' }, house]);
  }, 30_000);
  const all = (await ask['model.catalog.all']({})).catalogs[0]!;
  expect(all.models.length).toBeGreaterThan(all.recommended.length);
});

test('a question waits until it is answered or dismissed, and the conversation goes on', async () => {
  await open({ script: withTools });
  const question = (id: string) => ({ name: 'ask_user', id, input: { question: 'Oak or elm?', options: ['Oak'] } });
  models.reply({ calls: [question('q1')] });
  const { threadId } = (await talk('Plant a tree')).run;
  const { waiting } = await ask['action.waiting']({});
  expect(waiting).toMatchObject([{ threadId, title: 'Plant a tree', questions: [{ question: 'Oak or elm?' }] }]);
  // The open question blocks both new messages and compaction, as either would change the
  // conversation that the answer belongs to.
  await expect(talk('Hurry', threadId)).rejects.toThrow('This conversation is waiting for an answer.');
  await expect(ask['thread.compact']({ id: threadId })).rejects.toThrow('This conversation is waiting for an answer.');

  // The first reply follows the answer and asks again; the second follows the dismissal and ends
  // the conversation's work.
  models.reply({ calls: [question('q2')] }, { text: 'No tree then.' });
  const { id } = waiting[0]!.questions[0]!;
  // "Elm" is not among the options offered. An answer in the person's own words is accepted and
  // passed to the model as it is.
  const { runId } = await ask['action.answer']({ threadId, id, answer: 'Elm' });
  expect(models.asked.at(-1)?.lastText).toBe('Elm');
  // A question takes one answer, so a second for the same id is refused.
  await expect(ask['action.answer']({ threadId, id, answer: 'Oak' })).rejects.toThrow('no longer waiting');
  const [next] = (await ask['action.list']({ threadId })).questions;
  const dismissed = await ask['action.dismiss']({ threadId, id: next!.id });
  // The first run, which asked, is skipped. The answer and the dismissal each started one more run
  // in the same conversation.
  expect((await ask['thread.get']({ id: threadId })).runs.slice(1)).toMatchObject([
    { id: runId },
    { id: dismissed.runId },
  ]);
  expect(await ask['action.waiting']({})).toEqual({ waiting: [] });
});

test('proposals are approved or turned down, be they work for others or changes of pages', async () => {
  // The page has a fixed id, because the scripted model must name the agent before the test could
  // look one up.
  await open({ script: withTools, pages: { 'Team/Agents/Scout.md': '---\nid: agt_scout\n---\n\nLook around.\n' } });
  const handOff = (id: string, title: string) => ({
    name: 'create_task',
    id,
    input: { agent: 'agt_scout', title, prompt: 'Look' },
  });
  const write = (id: string, text: string) => ({ name: 'propose', id, input: { path: `${text}.md`, text } });
  models.reply(
    { calls: [handOff('p1', 'Look left'), handOff('p2', 'Look right'), write('w1', 'Oaks'), write('w2', 'Elms')] },
    { text: 'Proposed.' },
    { text: 'Scout is on its way.' },
  );
  const { threadId } = (await talk('Look around')).run;
  const { pending } = await ask['action.list']({ threadId });
  // Of four calls in one reply, only the two tasks wait here. The two page changes become
  // checkpoints and are listed further down.
  expect(pending).toMatchObject([{ id: 'p1', action: { title: 'Look left' }, warnings: [] }, { id: 'p2' }]);
  // Changed while the engine runs, to show that the message to the model uses the new name without
  // a restart.
  await ask['settings.patch']({ patch: { profile: { name: 'Ada Lovelace' } } });
  expect(await ask['action.resolve']({ threadId, approve: ['p1'], reject: ['p2'] })).toMatchObject({
    pending: [],
    dispatched: [
      { id: 'p1', status: 'dispatched', taskPath: 'team:Tasks/Look left.md' },
      { id: 'p2', status: 'rejected' },
    ],
  });
  // The body is searched as JSON, where the quotes around the title are escaped, hence the
  // backslashes.
  expect(JSON.stringify(models.asked.at(-1)?.body)).toContain(
    'Ada Lovelace approved handing \\"Look left\\" to Scout, and it has started.',
  );

  const { checkpoints } = await ask['checkpoint.list']({ threadIds: [threadId], status: 'pending' });
  // Found by path, so the test does not depend on the order of the list.
  const [oaks, elms] = ['Oaks.md', 'Elms.md'].map((path) => checkpoints.find(({ pagePath }) => pagePath === path)!);
  expect(await ask['checkpoint.apply']({ id: oaks!.id })).toEqual({});
  expect(await ask['checkpoint.reject']({ id: elms!.id })).toEqual({});
  expect(['Oaks', 'Elms'].map((name) => existsSync(join(engine.root, 'Data', `${name}.md`)))).toEqual([true, false]);
});

test('an agent whose canvas cannot be drawn tries twice more, then the person decides', async () => {
  await open({ script: withTools });
  const text = JSON.stringify({ type: 'excalidraw', version: 2, elements: [], appState: {}, files: {} });
  const draw = { calls: [{ name: 'propose', input: { path: 'Garden.excalidraw', text } }] };
  // Each attempt takes two replies, one that proposes the drawing and an empty one that ends the
  // turn. Three pairs cover the first turn and two more tries.
  models.reply(draw, {}, draw, {}, draw, {});
  const { threadId } = (await talk('Draw the garden')).run;
  const outcomes: boolean[] = [];
  const seen = new Set<string>();
  // Nothing is drawn in this test: it reports the failure itself, as a window would, and waits
  // each time for the agent's next proposal.
  for (let attempt = 0; attempt < 3; attempt++) {
    const id = await vi.waitFor(async () => {
      const { checkpoints } = await ask['checkpoint.list']({ threadIds: [threadId], status: 'pending' });
      const { runs } = await ask['thread.get']({ id: threadId });
      expect([checkpoints.length, runs.at(-1)?.status]).toEqual([1, 'succeeded']);
      // Without this check the wait could end on the proposal that was reported before, while the
      // next one is still being made.
      expect(seen).not.toContain(checkpoints[0]!.id);
      return checkpoints[0]!.id;
    }, 30_000);
    seen.add(id);
    outcomes.push((await ask['checkpoint.renderFailed']({ id, error: 'no width' })).exhausted);
  }
  // The first two failures send the agent back to work; the third says that its tries are used up.
  expect(outcomes).toEqual([false, false, true]);
  // Reporting the last one again gives the same answer and starts nothing, as the count of three
  // runs below confirms.
  expect(await ask['checkpoint.renderFailed']({ id: [...seen].at(-1)!, error: 'no width' })).toEqual({
    exhausted: true,
  });
  // An unknown id is no error and does not count as used up.
  expect(await ask['checkpoint.renderFailed']({ id: 'gone', error: 'no width' })).toEqual({ exhausted: false });
  expect((await ask['thread.get']({ id: threadId })).runs).toHaveLength(3);
});

test('agents are read from their pages, which are healed, changed and never lost', async () => {
  // The list in the front matter is never closed, so this page cannot be read as an agent. It must
  // stay exactly as it is, since rewriting it could lose the person's text.
  const broken = '---\nrole: [\n---\n\nDo not lose me.\n';
  await open({
    pages: {
      'Team/Agents/Writer.md': '---\nrole: Writes\n---\n\nWrite.\n',
      'Team/Agents/Librarian.md': broken,
      'Team/Agents/Copy.md': '---\nid: agt_assistant\n---\n',
      'Team/Agents/memory/Note.md': 'A memory.',
    },
  });
  // `Writer.md` has no id yet. Two lists asked for at once must agree on the one it is given, and
  // not each write their own.
  const [first, second] = await Promise.all([ask['agent.list']({}), ask['agent.list']({})]);
  expect(first).toEqual(second);
  expect(first.personas.map(({ name }) => name)).toEqual(['Assistant', 'Writer']);
  // The copy claims the assistant's id, so it is reported as shadowed and not listed as a second
  // agent.
  expect(first.shadowed).toEqual(['team:Agents/Copy.md']);
  const { id: agentId } = first.personas[1]!;
  // Healing adds the id line and leaves the rest of the page untouched.
  expect(page('Writer.md')).toBe(`---\nid: ${agentId}\nrole: Writes\n---\n\nWrite.\n`);
  expect(page('Librarian.md')).toBe(broken);

  const { persona } = await ask['agent.update']({ agentId, patch: { role: 'Edits', maxSteps: 3 } });
  expect(persona).toMatchObject({ role: 'Edits', maxSteps: 3, instructions: 'Write.' });
  const given = await ask['agent.update']({ agentId, patch: { skills: ['b'] }, began: { skills: ['a'] } });
  expect(given.persona.skills).toEqual(['b']);
  // The page has another skill since the form was read.
  const more = { skills: ['a', 'c'], role: 'Edits' };
  // The page now has `b`, and the form began with `a` and sends `a` and `c`. Only `c` is the
  // person's change, so it is added, `b` stays, and `a` does not return.
  const both = await ask['agent.update']({ agentId, patch: more, began: { skills: ['a'], role: 'Edits' } });
  expect(both.persona).toMatchObject({ skills: ['c', 'b'], role: 'Edits' });
  const before = page('Writer.md');
  // The result is checked before it is written: the update is refused and the page keeps its
  // former text.
  await expect(ask['agent.update']({ agentId, patch: { connectors: { github: 'read' } } })).rejects.toThrow(
    `persona became invalid after update: ${agentId}`,
  );
  expect(page('Writer.md')).toBe(before);

  // The name `Librarian.md` is taken by the page that cannot be read, so the new agent gets a
  // numbered name and does not overwrite it.
  expect(await ask['agent.library.add']({ slug: 'librarian', routineOn: false })).toEqual({
    path: 'team:Agents/Librarian 2.md',
  });
  expect(page('Librarian.md')).toBe(broken);
  // "daily" is no schedule in the five-field form, as `0 7 * * *` is, which means seven o'clock
  // each morning.
  const bad = { slug: 'morning-brief', schedule: 'daily', routineOn: false };
  await expect(ask['agent.library.add'](bad)).rejects.toMatchObject({ code: 'schedule_invalid' });
  await ask['agent.library.add']({ ...bad, schedule: '0 7 * * *', routineOn: true });
  // Adding an agent also adds its routine: the librarian's is off and the brief's is on, as
  // `routineOn` said for each.
  expect((await ask['routine.list']({})).routines).toMatchObject([
    { on: false },
    { schedule: '0 7 * * *', on: true, enabled: true },
  ]);
  const brief = (await ask['agent.library']({})).agents.find(({ slug }) => slug === 'morning-brief');
  expect(brief?.creates.map(({ exists }) => exists)).toEqual([true, true]);
  expect((await ask['agent.list']({})).personas[0]?.collaborators).toHaveLength(3);

  const set = await ask['agent.update']({
    agentId: ASSISTANT_ID,
    patch: { role: 'Boss', model: 'openai:x', budgetUsd: 3 },
  });
  // The assistant's role is not open to change: "Boss" is ignored without an error, while the
  // model and the budget of the same patch are taken.
  expect(set.persona).toMatchObject({ role: 'Your workspace assistant', model: 'openai:x', budgetUsd: 3 });
  // Null removes the budget, whereas a field that is left out, like the model here, keeps its
  // value.
  await ask['agent.update']({ agentId: ASSISTANT_ID, patch: { budgetUsd: null } });
  const { settings } = await ask['assistant.settings']({});
  expect(settings).toEqual({ model: 'openai:x', trusted: false });
  // These settings are the ones already in force, so adopting them reports no change.
  expect(await ask['assistant.adopt']({ settings })).toEqual({ changed: false });

  // The conversation is set to run in the cloud, but nobody is signed in, so the turn is refused
  // and does not quietly run on this computer.
  await ask['thread.setRunsOn']({ threadId: 't', agentId, runsOn: 'cloud' });
  await expect(talk('Hi', 't')).rejects.toMatchObject({ code: 'signed_out' });
});
