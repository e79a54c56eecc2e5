/*
 * Checks which offer in a conversation is still open, given the marks in message order.
 */
import { expect, test } from 'vitest';

import { offersOf, type OfferMark } from './offers.ts';

const agent: OfferMark = { id: 'm1', offerOf: 'agent' };
const skill: OfferMark = { id: 'm2', offerOf: 'skill' };

// An offer closes only through a mark that carries an answer, so a bare `offerResolved` leaves m1
// open. Once m1 is declined, m2 is next.
test.each<[string, OfferMark[], string | undefined]>([
  ['none was made', [{ id: 'm0' }], undefined],
  ['two wait', [agent, skill], 'm1'],
  ['the first was declined', [agent, skill, { id: 'm3', offerResolved: 'm1', offerAnswer: 'no' }], 'm2'],
  ['a mark lacks its answer', [agent, { id: 'm3', offerResolved: 'm1' }], 'm1'],
  ['the only one was accepted', [agent, { id: 'm3', offerResolved: 'm1', offerAnswer: 'yes' }], undefined],
])('the open offer when %s', (_name, marks, open) => {
  expect(offersOf(marks).open?.messageId).toBe(open);
});
