import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { z, type ThreadMessage } from '@corvelane/protocol';
import { tool, type ToolSet } from 'ai';
import { afterEach, expect, test, vi } from 'vitest';
import {
  isRunning,
  type ProgramName,
  type Scenario,
  type Step,
} from '../../../../../e2e/stand-ins/agent-program/index.ts';
import { noConnectorTools } from '../../connectors/turn-connectors.ts';
import { waitingCalls } from '../../runtime/calls/waiting-calls.ts';
import type { TurnParts } from '../../runtime/turn/turn-parts.ts';
import { scratchRoot } from '../installed/places.ts';
import { openProgramWorkplace, type ProgramWorkplace } from '../test/program-workplace.ts';

let place: ProgramWorkplace;
afterEach(async () => {
  // The ids are gathered while the workplace is still open. They cover the programs and the
  // processes that these spawned themselves.
  const pids = [...place.program.toldOf('started').map(({ pid }) => pid), ...place.program.toldOf('spawned')];
  await place.close();
  vi.restoreAllMocks();
  // A process may need a moment to vanish, so this waits instead of checking once. One left
  // running fails the test.
  await vi.waitFor(() => expect(pids.filter(isRunning)).toEqual([]), 20_000);
});

const open = async (agentId: ProgramName, scenario: Scenario, parts?: Partial<TurnParts>): Promise<void> => {
  place = await openProgramWorkplace(agentId, scenario, parts);
};
/**
 * Each argument is one turn. `turns([a], [b])` gives `{ turns: [{ does: [a] }, { does: [b] }] }`.
 */
const turns = (...all: Step[][]): Scenario => ({ turns: all.map((does) => ({ does })) });
const talk = (): Promise<ThreadMessage[]> => place.store.readMessages('talk');
/**
 * One list for each prompt, with the text of each block. A block without text, such as an image,
 * shows up as undefined.
 */
const prompts = (): string[][] =>
  place.program.toldOf('prompt').map((blocks) => blocks.map(({ text }: { text?: string }) => text));

/** Answers all that waits for the person. */
async function decide(decision: { approved: boolean; answer?: string; allowForChat?: boolean }) {
  // The same decision goes to each waiting call, and the empty message makes the turn consist of
  // the decisions alone.
  const approvalDecisions = waitingCalls(await talk()).map(({ id }) => ({ id, ...decision }));
  return place.say('', { approvalDecisions });
}

// The three programs differ in how they are started and set up, yet have to leave the same
// messages, usage and events.
test.each<ProgramName>(['claude-agent', 'codex', 'grok-build'])(
  'an agent on %s writes a page with the tools of the workspace, and its session goes on',
  async (agentId) => {
    await open(
      agentId,
      turns([
        { say: 'I write it down.' },
        { call: 'write_file', with: { path: 'Plan.md', content: 'Grow.\n' } },
        { say: 'Done.' },
        { end: 'end_turn', usage: { inputTokens: 100, cachedReadTokens: 900, outputTokens: 50 } },
      ]),
    );
    const { run, responseText } = await place.say('Plan it', { persona: { trusted: true } });
    expect((await place.client['page.read']({ path: 'Plan.md' })).markdown).toBe('Grow.\n');
    // The two pieces of text are joined without a separator, although a tool call lies between
    // them.
    expect(responseText).toBe('I write it down.Done.');
    const [, reply] = await talk();
    expect(reply!.parts).toMatchObject([
      { type: 'text' },
      { type: 'dynamic-tool', toolName: 'write_file', state: 'output-available', input: { path: 'Plan.md' } },
      { type: 'text' },
    ]);
    // The input counts fresh and cached tokens together: 100 + 900 = 1000. The 900 are also listed
    // on their own as `cacheRead`.
    expect(run).toMatchObject({
      status: 'succeeded',
      costStatus: 'plan',
      touchedPages: ['Plan.md'],
      usage: { input: 1000, output: 50, cacheRead: 900 },
      inputBreakdown: { basis: 'handed', cacheRead: 900, loadedTools: [] },
    });
    expect(place.events.map(({ type }) => type)).toEqual(['started', 'text', 'tool', 'tool-result', 'text', 'done']);
    const [called] = place.program.toldOf('called');
    // A request without the token is expected to be turned away with 401, and `invalid_call` must
    // not be among the tools on offer.
    expect(called).toMatchObject({ unsigned: 401, offered: expect.not.arrayContaining(['invalid_call']) });

    await place.say('And then?');
    // The second turn resumes the first session, so its prompt below holds the new message and no
    // transcript.
    expect(place.program.toldOf('resume')).toEqual(['session-1']);
    expect(prompts()).toEqual([['Plan it'], ['And then?']]);
    // Nothing may remain in the scratch folder of `codex` once its turns are over.
    if (agentId === 'codex') expect(readdirSync(scratchRoot(agentId, place.host.paths))).toEqual([]);
  },
);

test('a question ends the turn, and its answer is the next prompt', async () => {
  // One scripted turn is enough, as the test looks at the second prompt and not at its reply.
  await open('codex', turns([{ call: 'ask_user', with: { question: 'Red or blue?', options: ['Red', 'Blue'] } }]));
  await place.say('Paint it');
  expect(waitingCalls(await talk())).toMatchObject([{ toolName: 'ask_user' }]);
  // A new message is refused while a question is open.
  await expect(place.say('Go on')).rejects.toThrow('This conversation is waiting for an answer.');
  await decide({ approved: true, answer: 'Red' });
  // This is the second prompt the program saw, so the refused message above never reached it.
  expect(prompts()[1]).toEqual(['Answer to your question: Red']);
  // The answer is written into the part that asked, in the same message, and adds no new one.
  expect((await talk())[1]!.parts).toMatchObject([{ type: 'tool-ask_user', state: 'output-available', output: 'Red' }]);
});

test('a call of a connector runs once, after the person allowed it, whatever happens meanwhile', async () => {
  // Checks from inside the running call that its card is already settled in the store.
  const sent = vi.fn(async (_: object, { toolCallId }: { toolCallId: string }) => {
    // A crash at this moment must not leave a card that could be approved again.
    expect(waitingCalls(await talk()).map((call) => call.toolCallId)).not.toContain(toolCallId);
    return 'sent';
  });
  const mail: ToolSet = { mail__send: tool({ inputSchema: z.object({ to: z.string() }), execute: sent }) };
  const connectorTools = async () => ({
    ...noConnectorTools(),
    tools: mail,
    approval: new Map([['mail__send', 'ask' as const]]),
  });
  // The program calls the tool as `mail.send`, while the tool set and the prompts name it
  // `mail__send`.
  const send: Step = { call: 'mail.send', with: { to: 'Bo' } };
  // The first turn makes two calls, the second only speaks, and the third calls once more.
  await open('codex', turns([send, send], [{ say: 'Sent.' }], [send]), { connectorTools });
  const connectors = { grants: [{ connector: { id: 'cnx_mail', name: 'Mail' }, mode: 'change' }] } as never;
  await place.say('Write to Bo', { connectors });
  // With the approval set to `ask`, both calls wait as cards and nothing has been sent yet.
  expect(sent).not.toHaveBeenCalled();
  const [first, second] = waitingCalls(await talk());
  // One card is allowed for the whole chat and the other declined, so the two ways are tested in
  // one turn.
  const approvalDecisions = [
    { id: first!.id, approved: true, allowForChat: true },
    { id: second!.id, approved: false },
  ];
  await place.say('', { connectors, approvalDecisions });
  // Of the two cards only the approved one ran.
  expect(sent).toHaveBeenCalledOnce();
  // Both outcomes reach the program in the order of the calls, with no text to go on, because
  // outcomes are reason enough for a prompt.
  expect(prompts()[1]).toEqual([
    'Result of the approved call to mail__send:\nsent',
    'The person declined the call to mail__send.',
  ]);
  await place.say('Once more', { connectors });
  // The third turn's call runs without a new card, thanks to `allowForChat`: one run before and
  // one now make two.
  expect(sent).toHaveBeenCalledTimes(2);
});

test.each<[string, Step[], object]>([
  ['dies', [{ spawn: true }, { say: 'Half' }, { exit: 1 }], { status: 'failed', errorKind: 'transport' }],
  [
    'is signed out',
    [{ fail: { code: -32000, message: 'Authentication required' } }],
    { status: 'failed', errorKind: 'auth_missing' },
  ],
  [
    'runs out of steps',
    [{ end: 'max_turn_requests' }],
    { status: 'stopped', errorMessage: 'The run reached its 80-step limit and stopped before finishing.' },
  ],
  ['refuses', [{ say: ' No. ' }, { end: 'refusal' }], { status: 'failed', errorMessage: 'No.' }],
  [
    'costs more than the run may',
    [
      { update: { sessionUpdate: 'usage_update', used: 9, size: 100, cost: { amount: 1.2, currency: 'USD' } } },
      { wait: 'cancel' },
    ],
    { status: 'stopped', errorKind: 'budget_exceeded', budgetStop: { scope: 'run', limitUsd: 1 }, costUsd: 1.2 },
  ],
])('a program that %s', async (what, steps, expected) => {
  // Keeps the warnings off the console and records them for the check of the token below.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // Each program first complains with its token in the text, which gives the token a chance to
  // leak into the warnings.
  await open('codex', turns([{ complain: 'my header is $TOKEN' }, ...steps]));
  const { run } = await place.say('Go', { maxBudgetUsd: 1 });
  expect(run).toMatchObject({ costStatus: 'plan', ...expected });
  const [{ mcpServers }] = place.program.toldOf('session');
  // The header reads 'Bearer ' followed by the token, so cutting off those seven characters leaves
  // the bare token.
  const token = mcpServers[0].headers[0].value.slice('Bearer '.length);
  // Warnings, run and messages are searched as one string, so the token is found in whichever of
  // them it turns up.
  expect(JSON.stringify([warn.mock.calls, run, await talk()])).not.toContain(token);
  // Only the failure over authentication marks the program as signed out. The others leave the
  // sign-in as it was.
  expect((await place.host.state.entry('codex')).signedIn).toBe(what !== 'is signed out');
});

test('a stopped turn keeps what was said, and the next one goes on', async () => {
  // Brings the time sentence back, which the workplace leaves empty by default, to show that it
  // also follows the text for going on.
  await open('codex', turns([{ say: 'Let me think' }, { wait: 'cancel' }]), { timeSentence: () => 'It is noon.' });
  const stop = new AbortController();
  const running = place.say('Go', { signal: stop.signal });
  // The stop has to come after the first text, or there would be nothing said to keep.
  await vi.waitFor(() => expect(place.events.some(({ type }) => type === 'text')).toBe(true), 20_000);
  stop.abort();
  expect(await running).toMatchObject({ run: { status: 'cancelled' }, responseText: 'Let me think' });
  // An empty message that continues from the transcript makes the program get the standard text to
  // go on.
  await place.say('', { continueFromTranscript: true });
  expect(prompts()[1]).toEqual(['Go on from where you stopped.\n\nIt is noon.']);
});

test('a program that lost the conversation is told it again', async () => {
  // The program forgets its session and offers no session capabilities, so the second turn cannot
  // resume the first.
  await open('codex', { forgets: true, capabilities: { sessionCapabilities: {} } });
  await place.say('One');
  const { run } = await place.say('Two', { modelRef: 'codex:gpt-6-luna' });
  expect(run.warnings).toEqual([
    expect.stringMatching(/^Codex no longer has this conversation's session \(.+\), so a new one started/),
  ]);
  // The new session gets the first exchange as a transcript, and the question follows as a text of
  // its own.
  expect(prompts()[1]).toEqual([
    'The earlier turns of this conversation follow as a transcript; continue from them.\n\nUser: One\n\nAssistant: ok',
    'Two',
  ]);
  // The part of `modelRef` after the colon is what the program is asked to set as its model.
  expect(place.program.toldOf('set option')).toMatchObject([{ configId: 'model', value: 'gpt-6-luna' }]);
});

test('a program hears what came of an approved call, also when the turn that ran it failed', async () => {
  const sent = vi.fn(() => 'sent');
  const mail: ToolSet = { mail__send: tool({ inputSchema: z.object({}), execute: sent }) };
  const approval = new Map([['mail__send', 'ask' as const]]);
  const connectorTools = async () => ({ ...noConnectorTools(), tools: mail, approval });
  // The first turn ends with a waiting call, and in the second the program exits as soon as it is
  // prompted.
  await open('codex', turns([{ call: 'mail.send', with: {} }], [{ exit: 1 }]), { connectorTools });
  const connectors = { grants: [] } as never;
  await place.say('Write to Bo', { connectors });
  const approvalDecisions = [{ id: waitingCalls(await talk())[0]!.id, approved: true }];
  // The approved call runs before the prompt is sent, so its result is stored although the program
  // then dies.
  expect(await place.say('', { connectors, approvalDecisions })).toMatchObject({ run: { status: 'failed' } });
  await place.say('And now?', { connectors });
  // The failed turn gave no reply, so the outcome is told again, together with the new message.
  expect(prompts()[2]).toEqual(['Result of the approved call to mail__send:\nsent', 'And now?']);
  await place.say('And then?', { connectors });
  // Once a turn has succeeded, the outcome counts as heard and is not repeated.
  expect(prompts()[3]).toEqual(['And then?']);
  // Telling the outcome twice must not run the call twice.
  expect(sent).toHaveBeenCalledOnce();
});

test('a program that never got the message gets it with the next try, and what came with it', async () => {
  // The program exits on its first prompt, so the message stays unanswered.
  await open('codex', turns([{ exit: 1 }]));
  const attachments = [{ name: 'dot.png', bytes: Buffer.from('89504e470d0a1a0a', 'hex') }];
  await place.say('Look', { attachments });
  await place.say('', { continueFromTranscript: true });
  // The second prompt holds the first message and its image again, though the second `say` brought
  // neither.
  expect(place.program.toldOf('prompt')[1]).toMatchObject([{ text: 'Look' }, { type: 'image' }]);
});

test('a program is told what was said without it', async () => {
  await open('codex', {});
  // Turns with this model go past the program, which makes them the ones it has to be told of.
  const other = { modelRef: 'openai:scripted' };
  await place.say('One', other);
  await place.say('Two');
  await place.say('Three', other);
  await place.say('Four');
  await place.say('Five');
  // Five messages make three prompts. The first opens a session and gets what came before as a
  // transcript, the second gets just the exchange that the program missed, and the third follows
  // directly on its own turn and needs nothing more.
  expect(prompts()).toEqual([
    [expect.stringMatching(/^The earlier turns .+\n\nUser: One\n\nAssistant: .+$/s), 'Two'],
    [expect.stringMatching(/^This was said .+\n\nUser: Three\n\nAssistant: .+$/s), 'Four'],
    ['Five'],
  ]);
});

test('a program that may not edit files by itself is told how once', async () => {
  // An edit that the program wants to make by itself comes as a permission request, which is
  // refused.
  const edit: Step = { ask: { kind: 'edit', title: 'Edit', locations: [{ path: '/w/a.md' }] } };
  // Two turns are scripted for one message, since the refused edit leads to a second prompt within
  // the same run.
  await open('codex', turns([edit, { end: 'cancelled' }], [edit, { end: 'cancelled' }]));
  const { run } = await place.say('Change it');
  // There are two prompts and no third, even though the second attempt was refused as well.
  expect(prompts()).toEqual([['Change it'], [expect.stringMatching(/^You tried to change \/w\/a\.md directly\./)]]);
  // After the second refusal the person is told which file it was about and that the program
  // stopped.
  expect(run.errorMessage).toMatch(/^Codex tried to change \/w\/a\.md directly and stopped/);
});

test('an agent may go on with a model of its own', async () => {
  // A tool call that the program reports by itself, in contrast to one made through the turn's own
  // tools.
  const read = { sessionUpdate: 'tool_call', toolCallId: 'x', title: 'Read a.md', kind: 'read' } as const;
  await open('codex', turns([{ update: read }, { say: 'I am Codex.' }]));
  await place.say('Who are you?');
  expect(await place.say('And now?', { modelRef: 'openai:scripted' })).toMatchObject({ run: { status: 'succeeded' } });
  // The body of the first request to the scripted model, which has to carry the program's turn as
  // history.
  const sent = JSON.stringify(place.models.asked[0]!.body);
  expect(sent).toContain('I am Codex.');
  // The program's own call reaches the model under a name with an underscore, and the form with a
  // colon must not appear.
  expect(sent).toContain('external_read');
  expect(sent).not.toContain('external:');
});

test('a program gets what came with the message, and reads what the agent may', async () => {
  // Programs name files by absolute path, so the paths are joined to the root of this workplace.
  const at = (path: string): string => join(place.root, path);
  const memory = 'Team/Agents/memory/agt_other/Secret.md';
  await open('codex', {});
  // Pages are written as a user, so they do not count as the agent's work.
  const write = (path: string, markdown: string) =>
    place.client['page.write']({ path, markdown, actor: { kind: 'user', id: 'ada' } });
  await write('Plan.md', 'one\ntwo\nthree\n');
  await write('Private/Diary.md', 'Dear diary');
  // In order: a page within the spaces, one outside them, another agent's memory, a page that does
  // not exist, a folder of the workspace's own data and a path that leads out of the root.
  const paths = ['Data/Plan.md', 'Data/Private/Diary.md', memory, 'Data/Gone.md', '.corvelane/threads', '../x'];
  place.program.play(
    turns([{ read: at('Data/Plan.md'), line: 2, limit: 1 }, ...paths.map((path) => ({ read: at(path) }))]),
  );
  const { run } = await place.say('Look', {
    persona: { spaces: ['Plan.md', 'Gone.md'] },
    attachments: [
      { name: 'dot.png', bytes: Buffer.from('89504e470d0a1a0a', 'hex') },
      { name: 'list.csv', bytes: Buffer.from('a,b') },
      { name: 'song.mp3', bytes: Buffer.from('ID3') },
    ],
    contextPaths: ['Plan.md'],
  });
  // The blocks follow a fixed order: message, attachments, then pages from the context. A file
  // that has no readable text still gets a block that says so.
  expect(place.program.toldOf('prompt')[0]).toMatchObject([
    { text: 'Look' },
    { type: 'image', mimeType: 'image/png', data: 'iVBORw0KGgo=' },
    { resource: { text: expect.stringContaining('a,b') } },
    { resource: { text: expect.stringContaining('there is no text to read') } },
    { resource: { uri: 'cvl://Plan.md', text: expect.stringContaining('three') } },
  ]);
  const refused = (message: RegExp) => ({ error: { code: -32602, message: expect.stringMatching(message) } });
  expect(place.program.toldOf('read')).toMatchObject([
    { content: expect.stringMatching(/^two\n\nPartial read: lines 2-2 of 3\./) },
    { content: 'one\ntwo\nthree\n' },
    refused(/outside your spaces/),
    refused(/is memory/),
    { error: { code: -32002 } },
    refused(/^Access denied: .* is outside this workspace\.$/),
    refused(/^Access denied: .* is outside this workspace\.$/),
  ]);
  // The missing page also leaves a warning on the run, and it is the only one.
  expect(run.warnings).toEqual([expect.stringContaining('Gone.md could not be read')]);
});

test('a program that reads on the disk itself stays in the folders of the conversation, which are remembered', async () => {
  const read = { sessionUpdate: 'tool_call', toolCallId: 'x', title: 'Read', kind: 'read' } as const;
  await open('claude-agent', {});
  // The path lies in the folder that the conversation is narrowed to below.
  const path = join(place.root, 'Data/Plans/Q3/a.md');
  place.program.play(turns([{ update: { ...read, locations: [{ path }] } }]));
  // The agent may use `Plans` and `Notes`, but the conversation is limited to one folder inside
  // `Plans`.
  const { run } = await place.say('Look', { persona: { spaces: ['Plans', 'Notes'] }, scopeFolders: ['Plans/Q3'] });
  // The folder of the conversation is noted on the run as its source.
  expect(run.sources).toEqual(['Plans/Q3']);
  await place.say('And now?', { scopeFolders: [] });
  const [first, second] = place.program.toldOf('session');
  // The session starts right in the chosen folder and gets no others, although the agent's spaces
  // are wider.
  expect(first).toMatchObject({ cwd: join(place.root, 'Data/Plans/Q3'), additionalDirectories: [] });
  // With an empty list of folders the next session works in the scratch folder, outside the
  // workspace's pages.
  expect(second.cwd).toContain(scratchRoot('claude-agent', place.host.paths));
});
