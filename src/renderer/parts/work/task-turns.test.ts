import type { Occurrence, Step } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { latestRunIdOf, turnKindOf } from './task-turns.ts';

const turn = (status: Occurrence['status'], ...steps: Partial<Step>[]) => {
  const all = steps.map((step) => ({ state: 'done', runIds: [], ...step }) as Step);
  return { occurrence: { status, steps: all } as unknown as Occurrence, step: all.at(-1) };
};

test.each([
  ['failed', turn('failed', { gate: true, state: 'review' })],
  ['gate', turn('waiting', { gate: true, state: 'review' })],
  ['manual', turn('waiting', { state: 'awaiting-person' })],
  ['question', turn('waiting', { state: 'question' })],
  ['review', turn('waiting', { state: 'review' })],
])('a turn of the kind "%s"', (kind, card) => expect(turnKindOf(card)).toBe(kind));

test('the conversation of a turn is that of the newest step that has one', () => {
  expect(latestRunIdOf(turn('waiting', { runIds: ['a', 'b'] }, { state: 'awaiting-person' }))).toBe('b');
  expect(latestRunIdOf(turn('waiting', { runIds: ['a'] }, { runIds: ['c'] }))).toBe('c');
  expect(latestRunIdOf(turn('waiting', {}))).toBeNull();
});
