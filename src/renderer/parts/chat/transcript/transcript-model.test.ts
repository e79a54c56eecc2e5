import type {
  Checkpoint,
  DispatchedAction,
  PendingAction,
  PendingQuestion,
  Persona,
  ThreadMessage,
} from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { offerQuestion, openOffer } from '../cards/open-offer.ts';
import { blocksOf, liveBlocksOf, toolCallsIn } from '../steps/step-blocks.ts';
import { cardsByCall } from '../cards/transcript-card.ts';
import { messagePartItem, transcriptEntries } from './transcript-model.ts';

const message = (
  role: ThreadMessage['role'],
  parts: unknown[],
  metadata?: ThreadMessage['metadata'],
  id = 'm',
): ThreadMessage => ({ id, role, parts, metadata });
const text = (words: string) => ({ type: 'text', text: words });
const file = (url: string, filename?: string) => ({ type: 'file', url, filename, mediaType: 'text/plain' });

test.each([
  [{ type: 'text', text: '' }, null],
  [{ type: 'step-start' }, null],
  [{ type: 'tool-read_file', state: 'input-available', input: { path: 'a' } }, { state: 'running' }],
  [
    { type: 'tool-read_file', state: 'output-available', errorText: 'gone' },
    { state: 'error', errorText: 'gone' },
  ],
  [
    { type: 'tool-edit_file', state: 'output-available', output: 'No match in a.md.' },
    { state: 'error', errorText: 'No match in a.md.' },
  ],
  [{ type: 'tool-ask_user', state: 'output-denied' }, { state: 'denied' }],
  [{ type: 'dynamic-tool', toolName: 'notes__find', state: 'approval-responded' }, { name: 'notes__find' }],
  [
    { type: 'tool-x', input: { a: 1 }, output: 'plain' },
    { input: '{\n  "a": 1\n}', output: 'plain' },
  ],
  [file('https://x/y/report.pdf'), { kind: 'file', name: 'report.pdf' }],
])('the part %j', (part, expected) => {
  const item = messagePartItem(part);
  if (expected === null) expect(item).toBeNull();
  else expect(item).toMatchObject(expected);
});

test('a message is shown by what it holds and where it came from', () => {
  const entries = transcriptEntries([
    message('system', [text('rules')]),
    message('assistant', [{ type: 'step-start' }]),
    message('user', [file('cvl-asset://workspace/Launch/Press%20kit.md'), file('blob:1', 'a.txt'), text('Hi')]),
    message('user', [text('Found it.\nAll of it.')], { reportOf: 'thr_2', followUpOf: 'f' }),
    message('user', [text('Which one?')], { noticeOf: 'q', noticeThreadId: 't', noticeAgentId: 'agt_1' }),
    message('user', [text('could not be drawn')], { canvasRenderFailureOf: 'chk' }),
    message('user', [text('Yes')], { offerResolved: 'm1', offerAnswer: 'yes' }),
    message('user', [text('Go')], { projectNote: 'event' }),
  ]);
  expect(entries).toMatchObject([
    {
      role: 'user',
      parts: [{ text: 'Hi' }],
      attachments: [
        { kind: 'mention', name: 'Press kit', path: 'Launch/Press kit.md' },
        { kind: 'upload', name: 'a.txt' },
      ],
    },
    { relayed: 'report', relayedOf: 'thr_2' },
    { relayed: 'notice', relayedNoticeKind: 'question', relayedThreadId: 't', relayedAgentId: 'agt_1' },
    { relayed: 'notice', relayedNoticeKind: 'proposal' },
    { relayed: 'decision', relayedOf: 'm1', offerAnswer: 'yes' },
    { relayed: 'project', relayedOf: 'event' },
  ]);
});

test('steps that follow each other share a ledger, live or stored', () => {
  const tool = { kind: 'tool', name: 'read_file', state: 'done', input: '', output: '', errorText: '' } as const;
  const blocks = blocksOf([
    { kind: 'text', text: 'a' },
    tool,
    { kind: 'reasoning', text: 'hm' },
    tool,
    { kind: 'text', text: 'b' },
    tool,
  ]);
  expect(blocks.map((block) => (block.kind === 'ledger' ? block.steps.length : block.part.kind))).toEqual([
    'text',
    3,
    'text',
    1,
  ]);
  const call = { callId: 'c', args: '{}', receivedAt: 1, inputChars: 0, progress: '' };
  const live = liveBlocksOf([
    { ...tool, ...call },
    { kind: 'text', text: 'x' },
  ]);
  expect(toolCallsIn(live)).toEqual(['c']);
  const refused = liveBlocksOf([{ ...tool, ...call, name: 'move', output: '"There is nothing at a.md."' }]);
  expect(refused).toMatchObject([{ steps: [{ tool: { state: 'error', errorText: 'There is nothing at a.md.' } }] }]);
  expect(live).toMatchObject([
    { steps: [{ tool: { toolCallId: 'c', input: '{}' }, live: call }] },
    { part: { text: 'x' } },
  ]);
});

test('what waits stands under the step that raised it', () => {
  const pending = { id: 'chk', status: 'pending', toolCallId: 'c1' } as Checkpoint;
  const cards = cardsByCall({
    checkpoints: [
      pending,
      { ...pending, id: 'chk2' },
      { ...pending, status: 'applied' },
      { ...pending, toolCallId: '' },
    ],
    actions: { pending: [{ id: 'c2' } as PendingAction], dispatched: [{ id: 'c2' } as DispatchedAction] },
    questions: [{ id: 'q', toolCallId: 'c1' } as PendingQuestion],
    offer: null,
  });
  expect(Array.from(cards, ([call, placed]) => [call, ...placed.map(({ id, kind }) => `${kind} ${id}`)])).toEqual([
    ['c1', 'change chk', 'change chk2', 'question q'],
    ['c2', 'hand-off c2', 'handed-off c2'],
  ]);
});

const offer = (id: string, input: object) =>
  message('assistant', [{ type: 'tool-offer_agent', toolCallId: `call-${id}`, input }], { offerOf: 'agent' }, id);
const draft = { name: 'Quill', role: 'Writer', instructions: 'Write.' };
const answered = message('user', [text('No')], { offerResolved: 'o1', offerAnswer: 'no' }, 'a');

test('one offer waits at a time', () => {
  const open = (...messages: ThreadMessage[]) => openOffer(transcriptEntries(messages));
  expect(open(offer('o1', draft), offer('o2', draft))).toMatchObject({ messageId: 'o1', toolCallId: 'call-o1' });
  expect(open(offer('o1', draft), answered, offer('o2', draft))).toMatchObject({ messageId: 'o2' });
  expect(open(offer('o1', draft), answered)).toBeNull();
  expect(open(offer('o1', { name: '' }), offer('o2', draft))).toBeNull();
  const scout = { id: 'agt_1', name: 'Scout' } as Persona;
  const question = (existing?: string) => offerQuestion(open(offer('o1', { ...draft, existing }))!, [scout]);
  expect([question(), question('agt_1'), question('agt_gone')]).toEqual([
    'Set this up as an agent?',
    'Add this to Scout?',
    'Add this to Quill?',
  ]);
});
