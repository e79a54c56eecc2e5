/*
 * Checks how handed-off work reports to the conversation that started it, how proposals are
 * settled, and how a turn that cannot start is recorded. Tests that need records write runs and
 * messages to a real ThreadStore in a temporary directory, then apply a sweep, a decision or a
 * failure and read the result back. No model is called: runTurn only notes which parent was woken
 * and with which report, and dispatch is a function that notes the action or throws.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentAction, MessageMetadata, ThreadMessage } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { AgentRun } from '@corvelane/protocol/model/threads/runs';
import { beforeEach, expect, test } from 'vitest';
import { textOf } from '../threads/messages/messages.ts';
import type { ThreadLineage } from '../threads/metas/meta-changes.ts';
import { ThreadStore } from '../threads/store.ts';
import { failReportTurn } from './failed-turns.ts';
import { canvasRenderFailureMessage, canvasRepairAttempts } from './relayed-messages.ts';
import { finalTextOf, sweepReports, type SweepDependencies } from './reports.ts';
import { resolveProposals } from './settle.ts';

const at = '2026-05-04T09:00:00.000Z';
const later = '2026-05-05T09:00:00.000Z';
const you = { kind: 'user' as const, id: 'local', displayName: 'You' };
const scout = Persona.parse({ id: 'agt_scout', name: 'Scout', instructions: '', path: 'team:Agents/Scout.md' });

let store: ThreadStore;
/**
 * One entry for each turn given, with the report id only when there was a report. A parent that
 * got nothing but notices shows up as a single id.
 */
let turns: [parentId: string, reportId?: string][];
beforeEach(() => {
  // A new directory for each test keeps one test's threads out of the next one's sweep, which
  // looks at every thread in the store when no children are passed.
  store = new ThreadStore(mkdtempSync(join(tmpdir(), 'reports-')));
  turns = [];
});

/**
 * more is spread last, so a test can add a dependency or replace one of the two defaults.
 */
const sweep = (more: Partial<SweepDependencies> = {}): Promise<void> =>
  sweepReports(store, {
    personas: [scout],
    runTurn: async (parentId, reportId) => void turns.push(reportId ? [parentId, reportId] : [parentId]),
    ...more,
  });

/**
 * Stores a run for a thread, finished unless facts say otherwise. The lineage is what ties a child
 * to its parent.
 */
async function run(threadId: string, facts: Partial<AgentRun> = {}, lineage: ThreadLineage = {}): Promise<void> {
  const made = { id: `r-${threadId}`, agentId: 'agt_scout', trigger: 'task', status: 'succeeded', startedAt: at };
  const record = AgentRun.parse({ ...made, threadId, title: 'Look around', ...facts });
  await store.startRun(record, lineage);
  // A running record gets no end, which is how a test makes a conversation busy.
  if (record.status !== 'running') await store.recordRunEnd(record);
}

const say = (threadId: string, role: ThreadMessage['role'], part: unknown, metadata: MessageMetadata = {}) =>
  store.appendMessage(threadId, { id: crypto.randomUUID(), role, parts: [part], metadata });
const words = (text: string) => ({ type: 'text', text });
/**
 * It has no approval object, so the question takes its id from toolCallId, and the notice is
 * tracked under q1.
 */
const question = { type: 'tool-ask_user', toolCallId: 'q1', state: 'approval-requested', input: { question: 'Left?' } };
/**
 * The status in the output, not the state, is what makes this call a pending proposal. Fields in
 * input replace the defaults, such as the title or an added schedule.
 */
const proposal = (toolCallId: string, input: object = {}) => ({
  type: 'tool-create_task',
  toolCallId,
  state: 'output-available',
  input: { agent: 'agt_scout', title: 'Look around', prompt: 'Look', ...input },
  output: { status: 'proposed' },
});
const textsIn = async (threadId: string): Promise<string[]> => (await store.readMessages(threadId)).map(textOf);

test('a finished child reports once, and its parent gets a turn', async () => {
  await run('parent');
  await run('child', { touchedPages: ['Notes/a.md', 'Notes/b.md'] }, { parentThreadId: 'parent' });
  await say('child', 'assistant', words(' Done. '));
  // The digest is newer than "Done." and also in the assistant's role. It must be passed over when
  // the final text is chosen, or the report would carry the summary.
  await say('child', 'assistant', words('What happened so far.'), { digest: true });
  await sweep();
  // The second sweep finds reportOf and reportRunId in the parent, appends nothing and so wakes
  // nobody.
  await sweep();
  expect(await store.readMessages('parent')).toMatchObject([
    {
      id: 'report-child-r-child',
      role: 'user',
      parts: [words('Scout finished "Look around".\n\nDone.\n\nPages it touched: Notes/a.md, Notes/b.md')],
      metadata: { reportOf: 'child', reportStatus: 'succeeded', reportRunId: 'r-child' },
    },
  ]);
  expect(turns).toEqual([['parent', 'report-child-r-child']]);
});

test('a long report is kept whole beside the conversation', async () => {
  await run('parent');
  await run('child', {}, { parentThreadId: 'parent' });
  await say('child', 'assistant', words('x'.repeat(25_000)));
  await sweep();
  // The cap is 20,000 characters, so the message gets the beginning and a pointer, while the full
  // 25,000 are stored with the parent under the run's id.
  expect((await textsIn('parent'))[0]).toContain(
    'x\n\nShowing 20,000 of 25,000 characters. Read it whole with read_file at result://r-child.',
  );
  expect(await store.readResult('parent', 'r-child')).toHaveLength(25_000);
});

test('a child that asks sends a notice, and its report once it is answered', async () => {
  await run('parent');
  await run('child', {}, { parentThreadId: 'parent' });
  await say('child', 'assistant', question);
  // Question and proposal both keep the child from being settled, so two notices go out and no
  // report, although its run has succeeded.
  await say('child', 'assistant', proposal('p1'));
  await sweep();
  await sweep();
  expect(await textsIn('parent')).toEqual([
    'Scout has stopped to ask a question about "Look around":\n\nLeft?\n\nOnly the person can answer it, in that conversation.',
    'Scout has stopped to propose starting Scout on "Look around":\n\nOnly the person can approve it, in that conversation.',
  ]);
  // Both notices come from one sweep and lead to one turn, without a report id. The second sweep
  // adds no turn.
  expect(turns).toEqual([['parent']]);

  // Emptying the transcript takes away the question and the proposal, so nothing is waiting any
  // longer.
  await store.rewriteMessages('child', []);
  // Only the newest run is reported, so r-child never gets a report of its own. With no messages
  // left there is no final text, and the error follows the opening line directly.
  await run('child', { id: 'r2', startedAt: later, status: 'stopped', errorMessage: 'too dear' });
  await sweep();
  expect((await textsIn('parent')).at(-1)).toBe(
    'Scout was stopped part-way through "Look around".\n\nIt ended with: too dear',
  );
});

// In every case the child has finished and would otherwise be reported. The first two stop before
// the parent's transcript is looked at; the other three stop while the report is being considered.
test.each<[string, SweepDependencies | object, parent: AgentRun['status'], reportHome?: 'failures']>([
  ['the parent is busy', {}, 'running'],
  ['another device delivers', { delivers: () => false }, 'succeeded'],
  ['the child is worked on elsewhere', { stillWorking: () => true }, 'succeeded'],
  ['its review is not over', { reviewOf: async () => ({ pending: true }) }, 'succeeded'],
  ['only failures are of interest', {}, 'succeeded', 'failures'],
])('nothing is reported while %s', async (_, dependencies, status, reportHome) => {
  await run('parent', { status });
  await run('child', {}, { parentThreadId: 'parent', ...(reportHome && { reportHome }) });
  await sweep(dependencies);
  // Neither a message nor a turn may result: a sweep that holds back must leave the parent as it
  // was.
  expect([await textsIn('parent'), turns]).toEqual([[], []]);
});

test('agents that wake each other stop after ten turns without the person', async () => {
  await run('parent');
  await run('child', {}, { parentThreadId: 'parent' });
  await say('parent', 'user', words('Go'));
  // reportOf marks these as the application's messages, so they count towards the limit, while
  // "Go" before them counts as the person's.
  for (let index = 0; index < 10; index++) await say('parent', 'user', words('Report'), { reportOf: `c${index}` });
  await sweep();
  // "Go", ten reports and the new one make 12. The new report is still delivered, but it is the
  // eleventh since the person wrote, and 11 is over the limit of 10, so no turn follows.
  expect(await textsIn('parent')).toHaveLength(12);
  expect(turns).toEqual([]);
  await say('parent', 'user', words('Go on'));
  await run('child', { id: 'r2', startedAt: later });
  await sweep();
  // "Go on" restarts the count, so the report on r2 is the first since then and the parent is
  // woken again.
  expect(turns).toHaveLength(1);
});

test('canvas repairs are counted since the person last wrote', () => {
  const failure = (checkpointId: string) => canvasRenderFailureMessage({ checkpointId, path: 'a', error: 'b' }, at);
  const person: ThreadMessage = { id: 'p', role: 'user', parts: [] };
  const report: ThreadMessage = { id: 'r', role: 'user', parts: [], metadata: { reportOf: 'c' } };
  // Failure 0 lies before the person's message and is not counted. The report between 1 and 2 adds
  // nothing and does not break the count, which leaves 2.
  expect(canvasRepairAttempts([failure('0'), person, failure('1'), report, failure('2')])).toBe(2);
  // The last message has no text, so the final text falls back to the one before it and is not
  // empty.
  expect(
    finalTextOf([
      { id: 'a', role: 'assistant', parts: [words('Yes.')] },
      { id: 'b', role: 'assistant', parts: [] },
    ]),
  ).toBe('Yes.');
});

test('decisions on hand-offs are messages, each proposal is decided once, and no counts more than yes', async () => {
  const dispatched: AgentAction[] = [];
  await say('t', 'assistant', proposal('p1'));
  await say('t', 'assistant', proposal('p2', { schedule: '0 9 * * *' }));
  await say('t', 'assistant', proposal('p3', { title: 'fails' }));
  await say('t', 'assistant', proposal('p4'));
  // Both lists go in together, as one decision on several proposals.
  const decide = (approve: string[], reject: string[]) =>
    resolveProposals(store, 't', {
      approve,
      reject,
      by: you,
      nameOf: () => 'Scout',
      dispatch: async (action) => {
        // Throws before the action is noted, so a hand-off that fails is missing from dispatched.
        if (action.title === 'fails') throw new Error('Tasks are away.');
        dispatched.push(action);
        return { taskPath: 'team:Tasks/Look around.md' };
      },
    });
  // p1 is in both lists and ends up turned down. p2 goes through, p3 fails in dispatch, and gone
  // matches no proposal and leaves no message.
  expect((await decide(['p1', 'p2', 'p3', 'gone'], ['p1'])).started).toBe(true);
  // Both were decided in the first call, so the opposite answers change nothing, not even for p3,
  // whose hand-off failed.
  expect(await decide(['p2'], ['p3'])).toEqual({ settled: [], started: false });
  expect((await decide(['p4'], [])).settled).toMatchObject([
    { status: 'dispatched', taskPath: 'team:Tasks/Look around.md' },
  ]);
  // The first four messages are the proposals. p2 reads as scheduled because its input has a
  // schedule, and p3 as turned down, with the error as its reason.
  expect((await textsIn('t')).slice(4)).toEqual([
    'You turned down handing "Look around" to Scout.',
    'You approved handing "Look around" to Scout, and it is scheduled.',
    'You turned down handing "fails" to Scout: Tasks are away.',
    'You approved handing "Look around" to Scout, and it has started.',
  ]);
  // p2 and p4 alone: p1 was turned down and p3 threw.
  expect(dispatched).toHaveLength(2);
});

test('a turn that could not be taken up is noted once, also when it had begun', async () => {
  const first = await failReportTurn(store, 't', new Error('no key'));
  // Equal to the first, end time included, so the earlier record was returned and no new one made.
  expect(await failReportTurn(store, 't', new Error('no key'))).toEqual(first);
  expect(await store.readRuns('t')).toMatchObject([{ status: 'failed', trigger: 'report', errorMessage: 'no key' }]);
  await run('u', { status: 'running' });
  // The reason may be a plain string as well as an Error.
  await failReportTurn(store, 'u', 'gone');
  // The id r-u shows that the open run was closed and not joined by a second one; runCount stays
  // at 1 for the same reason.
  expect(await store.readRuns('u')).toMatchObject([{ id: 'r-u', status: 'failed', errorMessage: 'gone' }]);
  expect(await store.readMeta('u')).toMatchObject({ lastStatus: 'failed', runCount: 1 });
});
