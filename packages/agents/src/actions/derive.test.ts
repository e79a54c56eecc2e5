/*
 * Checks what is read out of a thread's messages and what follows from it, with plain objects and
 * no store or running agent. `actionsIn` turns tool calls into questions and hand-offs,
 * `answerDecision` turns an answer into a decision, `computeWarnings` judges a hand-off and
 * `taskOf` makes it a task or throws. The small builders at the top produce the messages and
 * personas, and each test states only what differs from their defaults.
 */
import type { AgentAction, MessageMetadata, ThreadMessage } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { expect, test } from 'vitest';
import { answerDecision } from './decisions.ts';
import { actionsIn } from './derive.ts';
import { taskOf } from './dispatch.ts';
import { computeWarnings, lineageForReview } from './warnings.ts';

const at = '2026-05-04T09:00:00.000Z';
const you = { kind: 'user' as const, id: 'local', displayName: 'You' };

/**
 * The id has a prefix and the name has not, so tests can address one agent as "agt_idle" or
 * "idle". `facts` come last and replace the defaults.
 */
const agent = (id: string, facts: Partial<Persona> = {}): Persona =>
  Persona.parse({ id: `agt_${id}`, name: id, instructions: '', path: `team:Agents/${id}.md`, ...facts });
/**
 * "stranger" is left out of this list though it is among the personas, which separates an agent
 * that may not be asked from one that does not exist.
 */
const lead = agent('lead', { collaborators: ['agt_editor', 'agt_idle', 'agt_poor'] });
const personas = [
  lead,
  agent('editor'),
  agent('idle', { active: false }),
  agent('poor', { monthlyBudgetUsd: 10 }),
  agent('stranger'),
];

let messages = 0;
/**
 * Passing `{}` as metadata gives a message without a time, which one test below relies on.
 */
const message = (parts: unknown[], metadata: MessageMetadata = { at }): ThreadMessage => ({
  id: `m${messages++}`,
  role: 'assistant',
  parts,
  metadata,
});
/**
 * Waits for approval unless `rest` says otherwise. Without an `approval` id, the question takes
 * the call's own id, as c2 does below, while c1 is known as a1.
 */
const call = (tool: string, toolCallId: string, input: unknown, rest: object = { state: 'approval-requested' }) => ({
  type: `tool-${tool}`,
  toolCallId,
  input,
  ...rest,
});
/**
 * A hand-off is a call that has finished; whether it still waits is told by the status in its
 * output, here "proposed".
 */
const handOff = (toolCallId: string, input: object, output: object = { status: 'proposed' }) =>
  call(
    'create_task',
    toolCallId,
    { agent: 'editor', prompt: 'Edit it', ...input },
    { state: 'output-available', output },
  );

test('waiting calls are questions, each in the words of its tool', () => {
  const waiting = [
    call(
      'ask_user',
      'c1',
      { question: 'Which one?', options: ['A', 7, 'B'] },
      { state: 'approval-requested', approval: { id: 'a1' } },
    ),
    call('read_url', 'c2', { url: 'https://Example.ORG/a' }),
    call('read_url', 'c3', { url: 'file:///etc/passwd' }),
    call('read_url', 'c6', { url: 'http://wiki.example', local: true }),
    {
      ...call('', 'c4', { title: 'It fails\nfor: Bo', labels: ['bug'] }),
      type: 'dynamic-tool',
      toolName: 'github__create_issue',
    },
    call('write_file', 'c5', {}),
    call('ask_user', '', { question: 'Lost?' }),
  ];
  // Seven calls give four questions: the `file:` address, `write_file` and the call with an empty
  // id are left out. The option 7 is dropped because it is not a string, and the host is shown in
  // lower case.
  expect(actionsIn([message(waiting)]).questions).toEqual([
    { id: 'a1', toolCallId: 'c1', question: 'Which one?', options: ['A', 'B'] },
    {
      id: 'c2',
      toolCallId: 'c2',
      question:
        'Allow reading example.org? First visit. A URL can carry workspace data out. Approved domains stay approved.',
      options: ['Yes'],
    },
    {
      id: 'c6',
      toolCallId: 'c6',
      question: 'Allow reading wiki.example on your computer or local network? This counts for one visit.',
      options: ['Yes'],
    },
    {
      id: 'c4',
      toolCallId: 'c4',
      question: 'github wants to run create_issue.',
      options: [],
      kind: 'connector',
      toolName: 'github__create_issue',
      connectorName: 'github',
      input: 'title: It fails\n  for: Bo\nlabels: ["bug"]',
    },
  ]);
});

test('a proposed hand-off waits until a message settles it; others were settled by the agent', () => {
  const done = { status: 'dispatched' as const, taskPath: 'team:Tasks/Edit.md', at, by: you };
  const turnedDown = { status: 'rejected' as const, at, by: you };
  // "Task" is the title of a hand-off that has none, while the empty title that p2 gives is kept.
  const action = { type: 'CREATE_TASK', agent: 'editor', prompt: 'Edit it', title: 'Task' };
  // p1 is proposed here and turned down by the third message, p3 carries its outcome in its own
  // output, and p4 has an empty prompt and yields nothing. The last message settles a proposal
  // that does not exist and changes nothing.
  const transcript = [
    message([handOff('p1', {}), handOff('p2', { title: '', at: ' ', schedule: ' 0 9 * * * ', readOnly: true })], {}),
    message([handOff('p3', {}, { status: 'dispatched', outcome: done }), handOff('p4', { prompt: '' })]),
    message([], { resolvedProposal: 'p1', resolution: turnedDown }),
    message([], { resolvedProposal: 'nobody', resolution: turnedDown }),
  ];
  // p2 is dated 1970 because its message has no time. Its blank `at` is dropped and its schedule
  // trimmed. p1 comes after p3, although it was proposed first.
  expect(actionsIn(transcript)).toEqual({
    pending: [
      {
        id: 'p2',
        action: { ...action, title: '', schedule: '0 9 * * *' },
        warnings: [],
        createdAt: '1970-01-01T00:00:00.000Z',
      },
    ],
    dispatched: [
      { id: 'p3', action, status: 'dispatched', taskPath: done.taskPath, dispatchedAt: at, by: you },
      { id: 'p1', action, status: 'rejected', dispatchedAt: at, by: you },
    ],
    questions: [],
  });
});

test('only a yes lets an agent read from a new host; to other questions every answer is one', () => {
  const transcript = [
    message([call('read_url', 'page', { url: 'https://example.org' }), call('ask_user', 'ask', { question: 'Sure?' })]),
  ];
  const decide = (id: string, answer: string) => answerDecision(transcript, { id, answer });
  // Spaces and capitals do not matter, but the word must be yes.
  expect(decide('page', ' yes ')).toMatchObject({ approved: true });
  expect(decide('page', 'No')).toMatchObject({ approved: false, reason: 'No' });
  // Approved although the answer is "No": for `ask_user` the approval lets the turn go on, and the
  // answer travels with it.
  expect(decide('ask', 'No')).toEqual({ id: 'ask', toolCallId: 'ask', approved: true, answer: 'No' });
  expect(decide('gone', 'Yes')).toBeNull();
});

const to = (target: string, rest: Partial<AgentAction> = {}): AgentAction => ({
  type: 'CREATE_TASK',
  agent: target,
  title: 'Edit',
  prompt: 'Edit it',
  ...rest,
});

test.each<[string, AgentAction, object, codes: string[], said: string]>([
  ['nobody', to('Nobody'), {}, ['unknown_agent'], 'No agent named "Nobody" was found'],
  ['a stranger', to('stranger'), {}, ['not_a_collaborator'], 'stranger is not one of'],
  ['somebody switched off', to('agt_idle'), {}, ['agent_inactive'], 'idle is inactive'],
  ['a poor agent', to('poor'), { spent: 9 }, ['budget_low'], '($9.00 of $10)'],
  ['one with money left', to('poor'), { spent: 8.99 }, [], ''],
  ['itself', to('lead'), {}, ['self_dispatch', 'cycle_risk'], 'same agent'],
  ['one up the chain', to('editor'), { ancestorIds: ['agt_editor', 'gone'] }, ['cycle_risk'], '(editor → gone → lead)'],
  ['the second level', to('editor'), { spawnDepth: 1 }, [], ''],
  ['the third level', to('editor'), { spawnDepth: 2 }, ['depth_warning'], '3 levels deep'],
  ['two times', to('editor', { at, schedule: '0 9 * * *' }), {}, ['invalid_schedule'], 'never both'],
  ['four fields', to('editor', { schedule: '0 9 * *' }), {}, ['invalid_schedule'], '"0 9 * *" is not a valid'],
  ['no date', to('editor', { at: 'tomorrow' }), {}, ['invalid_when'], '"tomorrow" is not a valid ISO datetime.'],
])('a hand-off to %s', (_, action, facts, codes, said) => {
  // `spent` is taken out because it becomes the month's spending of agt_poor; the other facts
  // describe the chain that led here.
  const { spent, ...meta } = facts as { spent?: number; ancestorIds?: string[]; spawnDepth?: number };
  const lineage = lineageForReview({ agentId: lead.id, ...meta });
  const monthSpendUsd = spent === undefined ? undefined : new Map([['agt_poor', spent]]);
  const warnings = computeWarnings(action, { ...lineage, dispatcher: lead, personas, monthSpendUsd });
  expect(warnings.map(({ code }) => code)).toEqual(codes);
  // For cases without warnings both sides are empty strings, so the check holds for them as well.
  expect(warnings[0]?.message ?? '').toContain(said);
  // A hand-off to itself gives two warnings, and the last one speaks of the chain. With a single
  // warning, first and last are the same message.
  expect(warnings.at(-1)?.message ?? '').toContain(codes.includes('self_dispatch') ? 'dispatch chain' : said);
});

test('a hand-off becomes a task of the agent that it names, unless it may not', () => {
  const made = (target: string, rest?: Partial<AgentAction>) => taskOf(to(target, rest), personas, lead.id);
  // The title is cut from 200 to 120 characters, and the agent's name is replaced by its id.
  expect(made('editor', { title: 'x'.repeat(200) })).toEqual({
    title: 'x'.repeat(120),
    agent: 'agt_editor',
    prompt: 'Edit it',
  });
  // Handing work to oneself gets warnings in the table above, but it is not refused here.
  expect(made('lead', { at, readOnly: true })).toMatchObject({ agent: lead.id, readOnly: true, at });
  expect(() => made('Nobody')).toThrow('No agent named "Nobody"');
  expect(() => made('stranger')).toThrow('stranger is not one of');
  expect(() => made('idle')).toThrow('idle is inactive');
  expect(() => made('editor', { at: 'tomorrow' })).toThrow('not a valid ISO datetime');
});
