/*
 * Feeds lists of protocol updates to a real mirror and checks the message parts, the events and
 * the figures that come out. A helper builds the mirror with one vendor's own recognisers and a
 * single known server name, applies the updates in order and hands back the results. Small
 * builders make the updates, and frames of calls share one id, so that a list of them tells the
 * story of a single call.
 */
import type { SessionNotification } from '@agentclientprotocol/sdk';
import { expect, test } from 'vitest';
import type { AgentRunEvent } from '../../runtime/run/run-events.ts';
import { vendorFor } from '../vendors/index.ts';
import { SessionMirror } from './session-mirror.ts';

type Update = SessionNotification['update'];

function mirrorOf(updates: readonly Update[], costIsSessionTotal = false) {
  const events: AgentRunEvent[] = [];
  const { ownServerOf, loadedToolsOf } = vendorFor('codex');
  const servers = new Set(['corvelane']);
  const mirror = new SessionMirror({
    runId: 'run',
    threadId: 'thread',
    costIsSessionTotal,
    ownServerOf: (frame) => ownServerOf(frame, servers),
    loadedToolsOf: (frame) => loadedToolsOf(frame, servers),
    onEvent: (event) => void events.push(event),
  });
  for (const update of updates) mirror.apply({ update });
  // The parts come from the finished message and not from the mirror's live list, so a call that
  // is still open already shows as cut off here.
  return { mirror, parts: mirror.message({}).parts, events };
}

const says = (text: string, messageId?: string, kind: 'message' | 'thought' = 'message'): Update => ({
  sessionUpdate: `agent_${kind}_chunk`,
  content: { type: 'text', text },
  ...(messageId && { messageId }),
});
const calls = (fields: object): Update => ({ sessionUpdate: 'tool_call_update', toolCallId: 'c', ...fields }) as Update;

// "c" starts a part because reasoning stands before it, and "d" because its message id differs
// from the missing one before. The link shares the picture's id, but cannot be joined to a file
// part.
test('pieces of a reply are one part, until something else comes or another message begins', () => {
  const picture = { type: 'image' as const, mimeType: 'image/png', data: 'AA==' };
  const link = { type: 'resource_link' as const, name: 'a.md', uri: 'file:///a.md' };
  const { parts, mirror, events } = mirrorOf([
    says('a'),
    says('b'),
    says('hm', undefined, 'thought'),
    says('c'),
    says('d', 'next'),
    { sessionUpdate: 'agent_message_chunk', content: picture, messageId: 'next' },
    { sessionUpdate: 'agent_message_chunk', content: link, messageId: 'next' },
  ]);
  expect(parts).toEqual([
    { type: 'text', text: 'ab' },
    { type: 'reasoning', text: 'hm' },
    { type: 'text', text: 'c' },
    { type: 'text', text: 'd' },
    { type: 'file', mediaType: 'image/png', url: 'data:image/png;base64,AA==' },
    { type: 'text', text: 'a.md (file:///a.md)' },
  ]);
  // Reasoning and files are left out: "ab", "c", "d" and the link's text are joined with nothing
  // between them.
  expect(mirror.text).toBe('abcda.md (file:///a.md)');
  // The picture and the link become parts but send no event, so seven updates give five events.
  expect(events.map((event) => (event.type === 'text' || event.type === 'reasoning' ? event.text : ''))).toEqual([
    'a',
    'b',
    'hm',
    'c',
    'd',
  ]);
});

// The text is one character over what is kept, hence the "1 more". The raw output is dropped
// whole, and its count is two above the 20,000 letters, as quotes around a JSON string would make
// it.
test("a program's own call is told as it becomes known, and stays as it ended", () => {
  const said = { type: 'content', content: { type: 'text', text: 'x'.repeat(20_001) } };
  const { parts, events } = mirrorOf([
    calls({ title: 'Search' }),
    calls({ title: 'Search for oaks', kind: 'search' }),
    calls({ rawInput: { query: 'oaks' }, status: 'in_progress' }),
    calls({ status: 'completed', content: [said], rawOutput: 'y'.repeat(20_000) }),
    calls({ status: 'in_progress', content: [] }),
  ]);
  expect(parts).toMatchObject([
    {
      toolName: 'external:search',
      state: 'output-available',
      input: { title: 'Search for oaks', rawInput: { query: 'oaks' } },
      output: {
        content: [{ content: { text: expect.stringMatching(/x… \[1 more characters not kept\]$/) } }],
        rawOutput: { notKept: '20002 characters' },
      },
    },
  ]);
  // Five frames, four events: the late "in_progress" neither sends one nor reopens the completed
  // call.
  expect(events.map(({ type }) => type)).toEqual(['tool', 'tool-progress', 'tool', 'tool-result']);
});

test('calls that did not go well say why, also when the turn ended first', () => {
  const why = { type: 'content', content: { type: 'text', text: 'No such file' } };
  expect(mirrorOf([calls({ title: 'Read', status: 'failed', content: [why] })]).parts).toMatchObject([
    { state: 'output-error', errorText: 'No such file' },
  ]);
  expect(mirrorOf([calls({ title: 'Read' })]).parts).toMatchObject([
    { state: 'output-error', errorText: 'The turn ended before this call did.' },
  ]);
});

// The second frame has no title or metadata, so only the id remembered from the first keeps it
// from becoming a part of its own.
test("a call of the turn's own tools is left to the tool server, by its id too", () => {
  const { parts, mirror } = mirrorOf([
    calls({ title: 'mcp.corvelane.read_file', _meta: { is_mcp_tool_call: true } }),
    calls({ status: 'completed' }),
  ]);
  expect(parts).toEqual([]);
  expect(mirror.ownServerOfCall('c')).toBe('corvelane');
});

// As a session total the last dollar amount stands, 0.5; otherwise they add up, 0.3 + 0.5 = 0.8.
// The euro amount is passed over in both. The size of 0 leaves the window at 100, and without
// reported usage the input is the context used, 10.
test.each([
  [true, 0.5],
  [false, 0.8],
])('costs that are the total of the session: %s', (costIsSessionTotal, costUsd) => {
  const costs = (amount: number, currency = 'USD', size = 100): Update => ({
    sessionUpdate: 'usage_update',
    used: 10,
    size,
    cost: { amount, currency },
  });
  const { mirror } = mirrorOf([costs(0.3), costs(9, 'EUR'), costs(0.5, 'USD', 0)], costIsSessionTotal);
  expect(mirror).toMatchObject({ costUsd, contextUsed: 10, contextWindow: 100, usage: { input: 10, output: 0 } });
});
