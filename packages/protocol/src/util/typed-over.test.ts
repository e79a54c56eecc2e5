import { expect, test } from 'vitest';
import { typedOver } from './typed-over.ts';

const step = (key: string, fields: object = {}) => ({ key, name: key, ...fields });
const [plan, map] = [new File([], 'plan.txt'), new File([], 'map.txt')];

test.each<[string, began: unknown, typed: unknown, now: unknown, merged: unknown]>([
  ['what nobody changed here follows the others', 'a', 'a', 'b', 'b'],
  ['where both changed the same, what was typed counts', 'a', 'mine', 'theirs', 'mine'],
  ['items of both sides are there', ['a'], ['a', 'mine'], ['a', 'theirs'], ['a', 'mine', 'theirs']],
  ['what one side removed is gone', ['a', 'b', 'c'], ['b', 'c'], ['a', 'b', 'new'], ['b', 'new']],
  ['items moved here keep their new order', ['a', 'b'], ['b', 'a'], ['a', 'new', 'b'], ['b', 'a', 'new']],
  ['items moved there do as well', ['a', 'b'], ['a', 'b', 'mine'], ['b', 'a'], ['b', 'mine', 'a']],
  ['maps', { a: 1, b: 1 }, { a: 2 }, { a: 1, b: 1, c: 1 }, { a: 2, c: 1 }],
  ['files are the same only when they are one', [plan], [plan, map], [], [map]],
  [
    'two sides change one step in different fields',
    [step('a'), step('b')],
    [step('a', { prompt: 'Dig' }), step('b')],
    [step('b'), step('a', { agent: 'agt_scout' })],
    [step('b'), step('a', { prompt: 'Dig', agent: 'agt_scout' })],
  ],
  [
    'a step that somebody is writing outlives its removal',
    [step('a'), step('b')],
    [step('a', { prompt: 'Dig' }), step('b')],
    [],
    [step('a', { prompt: 'Dig' })],
  ],
  [
    'a saved step that was removed stays so when the form opens again',
    [step('new-1', { id: 'a' }), step('b', { id: 'b' })],
    [step('b', { id: 'b' })],
    [step('a', { id: 'a' }), step('b', { id: 'b' })],
    [step('b', { id: 'b' })],
  ],
])('%s', (_, began, typed, now, merged) => expect(typedOver(began, typed, now)).toEqual(merged));
