/*
 * Checks how a chosen reference is looked up in a small catalog, and what each provider falls back
 * to. The three providers have a default that exists, one that is gone and none at all with no
 * models; 'd' is in no entry.
 */
import { effectiveModel, providerDefaultModelRef } from './models.ts';

const model = (id: string) => ({ id, label: id });
const catalog = [
  { providerId: 'a', label: 'A', models: [model('one'), model('two:free')], defaultModel: 'two:free' },
  { providerId: 'b', label: 'B', models: [model('three')], defaultModel: 'gone' },
  { providerId: 'c', label: 'C', models: [] },
];

test('the first reference given names the model, also when it is gone', () => {
  expect(effectiveModel('', 'a:two:free', 'b:three', catalog)?.id).toBe('two:free');
  expect(effectiveModel(undefined, undefined, 'b:three', catalog)?.id).toBe('three');
  // The agent's 'b:three' would resolve, but a stale first reference does not fall through to it.
  expect(effectiveModel('a:gone', 'b:three', undefined, catalog)).toBeUndefined();
});

test("a provider's default is its named model, else its first", () => {
  expect(['a', 'b', 'c', 'd'].map((id) => providerDefaultModelRef(id, catalog))).toEqual([
    'a:two:free',
    'b:three',
    undefined,
    undefined,
  ]);
});
