import { expect, test } from 'vitest';
import { type EndedTurn, turnSentence } from './turn-sentence.ts';

const long = `${'The fair has moved to May. '.repeat(8)}And ${'so on '.repeat(30)}`;

test.each<[string, Partial<EndedTurn>]>([
  ['Scout says: Two tables cost €480.', { reply: 'Two tables\n cost €480.' }],
  [`Scout says: ${'The fair has moved to May. '.repeat(8).trim()}`, { reply: long }],
  [`Scout says: ${'so on '.repeat(39)}so on…`, { reply: 'so on '.repeat(60) }],
  ['Scout has finished.', {}],
  ['Scout asks: Shall I book it?', { reply: 'Let me ask.', questions: ['Shall I book it?'] }],
  ['Scout proposes a change: Plan', { reply: 'Done.', proposals: ['Plan'] }],
  ['Scout proposes 2 changes, and asks: Both?', { proposals: ['Plan', 'Notes'], questions: ['Both?'] }],
  ['Scout stopped: The run timed out.', { reply: 'I beg', trouble: 'The run timed out.' }],
])('%s', (sentence, turn) => {
  expect(turnSentence({ agent: 'Scout', reply: '', questions: [], proposals: [], ...turn })).toBe(sentence);
});
