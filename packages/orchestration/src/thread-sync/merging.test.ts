/*
 * Checks that two copies of a conversation merge into one and that the result is stable. Each row
 * gives the cloud's copy, the copy here and the expected whole, written in a short notation that
 * is turned into real messages. One shared body merges the row, then merges each of the two copies
 * into the result again, which must change nothing.
 */
import type { ThreadMessage } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { mergeTranscripts } from './merging.ts';

type Part = string | { call: string; state: string; output?: string };

/** "a: x y" is message a with two texts. */
const message = (id: string, ...parts: Part[]): ThreadMessage => ({
  id,
  role: 'assistant',
  parts: parts.map((part) => {
    if (part === '|') return { type: 'step-start' };
    if (typeof part === 'string') return { type: 'text', text: part };
    const { call, ...rest } = part;
    return { type: 'tool-send_mail', toolCallId: call, ...rest };
  }),
});
const asked = { call: 'c', state: 'approval-requested' };
const allowed = { call: 'c', state: 'approval-responded' };
const sent = (output: string) => ({ call: 'c', state: 'output-available', output });
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => message(id, id)) as [
  ThreadMessage,
  ThreadMessage,
  ThreadMessage,
  ThreadMessage,
];

// In the third row d stands right behind a here. The cloud's order a, b, c stays, and d goes in
// behind a, which gives a, d, b, c.
test.each<[string, ThreadMessage[], ThreadMessage[], ThreadMessage[]]>([
  ['what each lacks stands behind what its writer had seen', [a, b, d], [a, c, d], [a, c, b, d]],
  ['what began here begins the whole', [b], [a, b, c], [a, b, c]],
  ['the order there stands', [a, b, c], [c, a, d], [a, d, b, c]],
  [
    'an answer wins over the question',
    [message('m', 'May I?', asked)],
    [message('m', 'May I?', allowed)],
    [message('m', 'May I?', allowed)],
  ],
  [
    'an answer there stays, and so does what was said here',
    [message('m', asked, { call: 'other', state: 'output-available' }), b],
    [message('m', sent('here'), { call: 'other', state: 'approval-requested' }, '|', 'Sent.')],
    [message('m', sent('here'), { call: 'other', state: 'output-available' }, '|', 'Sent.'), b],
  ],
  [
    'answered twice, the cloud keeps its own and gets the words',
    [message('m', '|', sent('there'), '|', 'There.')],
    [message('m', '|', sent('here'), '|', 'Here.')],
    [message('m', '|', sent('there'), '|', 'There.', 'Here.')],
  ],
  [
    'a reply that was cut off gives way to the whole',
    [message('m', 'Hel')],
    [message('m', 'Hello')],
    [message('m', 'Hello')],
  ],
])('%s', (_what, cloud, here, merged) => {
  const all = mergeTranscripts(cloud, here);
  // Asks for the very same array, not an equal one: mergeTranscripts hands back its first argument
  // when that holds everything.
  expect(all).toEqual(merged);
  // Whoever merges again finds nothing to do, or devices would write in turns for ever.
  expect(mergeTranscripts(all, here)).toBe(all);
  expect(mergeTranscripts(all, cloud)).toBe(all);
});
