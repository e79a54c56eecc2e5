import { expect, test } from 'vitest';
import { modelHint, offeredIds, withModel } from './offered-models.ts';

const provider = (recommended: string[]) => ({
  providerId: 'p',
  label: 'P',
  models: ['a', 'b', 'c'].map((id) => ({ id, label: id })),
  recommended,
});

test.each([
  // What is recommended, what was chosen, the switched model, and the choice after that.
  [['a'], undefined, 'b', true, ['a', 'b']],
  [['a'], ['a', 'b'], 'b', false, null],
  [['a'], ['a'], 'a', false, []],
  // An endpoint that recommends nothing offers all its models.
  [[], undefined, 'b', false, ['a', 'c']],
  [[], ['a', 'c'], 'b', true, null],
  [[], ['a'], 'a', false, []],
])('of %j with %j, switching %s to %s leaves %j', (recommended, chosen, model, on, left) => {
  expect(withModel(provider(recommended), chosen, model, on)).toEqual(left);
});

test('an endpoint of one’s own offers all its models until some are chosen', () => {
  expect(offeredIds(provider([]), undefined)).toEqual(['a', 'b', 'c']);
  expect(offeredIds(provider([]), [])).toEqual([]);
});

test('a model tells its context and its price', () => {
  const pricing = { inMTok: 0.25, outMTok: 1.25 };
  expect(modelHint({ contextWindow: 1_048_576, pricing })).toBe(
    '1.05M context · $0.25 in · $1.25 out per million tokens',
  );
  expect(modelHint({})).toBe('no published price');
});
