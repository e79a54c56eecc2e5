/*
 * Drives the model registry against a local model server, so that paths, headers, tool calls and
 * failures are checked on requests that really arrive. The registry is built once around a
 * function that returns `inputs`, and a test changes keys, account or lists by assigning a new
 * object to that variable. Replies are queued on the server before the call that uses them, and
 * `server.asked` holds the requests in order. Other tests use the same registry to resolve a chain
 * of wishes to a model, list catalogs and probe a provider.
 */
import type { CloudCredential } from '@corvelane/protocol';
import { generateText, isStepCount, jsonSchema, streamText, tool, wrapLanguageModel } from 'ai';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startModelServer, type ModelServer } from '../../../../e2e/stand-ins/model-server.ts';
import { usageFromSdk } from '../runtime/run/usage.ts';
import { modelPassedOver, resolveModelRef } from './choose-model.ts';
import { droppingCitationMarkers } from './citation-markers.ts';
import { classifyLoopError } from './failures/classify-error.ts';
import type { RegistryInputs } from './lists/offered-models.ts';
import { profilesFor } from './profiles.ts';
import { createRegistry } from './registry.ts';
import { testProfile } from './test-provider.ts';

let server: ModelServer;
let inputs: RegistryInputs;
/**
 * `inputs` is still unset here. That works because `createRegistry` calls the function only when a
 * question is asked, by which time `beforeEach` has filled it.
 */
const registry = createRegistry(() => inputs);
/**
 * Names under `.invalid` never resolve, so a model request sent to the account's own address would
 * fail. The requests arrive because the profiles take the test server as their gateway.
 */
const account: CloudCredential = { api: 'https://cloud.invalid', cookie: 'session=1', appVersion: '1.0' };
const codex = { id: 'codex', label: 'Codex', models: [{ id: 'default', label: 'Default' }] } as const;

beforeEach(async () => {
  server = await startModelServer();
  // The providers share one server, so the path and headers of a request are what tells them
  // apart.
  const baseUrls = Object.fromEntries(['anthropic', 'openai', 'custom'].map((id) => [id, server.baseUrl]));
  const keys = { anthropic: 'key-a', openai: 'key-o', custom: 'key-c' };
  inputs = { profiles: profilesFor({ gatewayUrl: server.baseUrl }), keys, baseUrls, account };
  inputs = {
    ...inputs,
    discovered: {
      corvelane: [
        { id: 'auto', label: 'Auto' },
        { id: 'claude-opus-5-5', label: 'Opus' },
      ],
    },
  };
});
afterEach(() => server.close());

const lookUp = (calls: unknown[]) => ({
  look_up: tool({
    inputSchema: jsonSchema<{ q: string }>({ type: 'object', properties: { q: { type: 'string' } } }),
    // The comma expression records the input and then gives 'found' as the tool's result.
    execute: async (input) => (calls.push(input), 'found'),
  }),
});

test.each([
  ['anthropic:claude-sonnet-5-5', '/v1/messages', { 'x-api-key': 'key-a' }],
  ['openai:gpt-6-luna', '/v1/responses', { authorization: 'Bearer key-o' }],
  ['custom:local', '/v1/chat/completions', { authorization: 'Bearer key-c' }],
  ['corvelane:auto', '/v1/responses', { cookie: 'session=1', 'x-corvelane-app-version': '1.0' }],
  ['corvelane:claude-opus-5-5', '/v1/messages', { cookie: 'session=1', 'x-api-key': 'account' }],
])('%s streams text and tool calls over %s', async (ref, path, headers) => {
  const usage = { input: 100, output: 7, cacheRead: 40 };
  server.reply({ text: 'Let me look.', calls: [{ name: 'look_up', input: { q: 'x\ue200cite\ue201y' } }], usage });
  server.reply({ to: 'found', text: 'It is there.', usage });
  const calls: unknown[] = [];
  const model = wrapLanguageModel({ model: await registry.languageModel(ref), middleware: droppingCitationMarkers });
  // The SDK stops after one step by default, which would end the run at the tool call. Two steps
  // are used here: the call, then the answer.
  const result = streamText({ model, prompt: 'Where?', tools: lookUp(calls), stopWhen: isStepCount(3) });
  // `result.text` holds the last step's text alone, so 'Let me look.' is not in it.
  expect(await result.text).toBe('It is there.');
  expect(calls).toEqual([{ q: 'xy' }]);
  // The same four numbers must come out of each of the three wire formats. `cacheWrite` is 0
  // because the reply reports none.
  expect(usageFromSdk((await result.steps)[0]!.usage)).toEqual({ input: 100, output: 7, cacheRead: 40, cacheWrite: 0 });
  expect(server.asked).toHaveLength(2);
  expect(server.asked[0]).toMatchObject({ path, headers, lastText: 'Where?', tools: ['look_up'] });
});

test('a key that changes is used from the next model on', async () => {
  // The base URLs are carried over, so the request still reaches the test server; only the keys
  // are replaced.
  inputs = { ...inputs, keys: { anthropic: 'newer' } };
  await generateText({ model: await registry.languageModel('anthropic:claude-opus-5'), prompt: 'Hi' });
  expect(server.asked[0]!.headers['x-api-key']).toBe('newer');
  inputs = { ...inputs, keys: {} };
  // `languageModel` is async, so a missing key shows as a rejected promise even before any request
  // is made.
  await expect(registry.languageModel('anthropic:claude-opus-5')).rejects.toThrow(
    'No API key is set for the "anthropic" provider.',
  );
});

// The status alone does not settle the kind: a 429 with `insufficient_quota` is a spent budget,
// and a 400 about length is a full context. The last reply starts well and is cut off midway,
// which counts as transport.
test.each([
  [{ status: 401 }, 'auth_expired'],
  [{ status: 429, code: 'insufficient_quota' }, 'budget_exceeded'],
  [{ status: 400, message: 'prompt is too long: 210000 tokens > 200000 maximum' }, 'context_exceeded'],
  [{ status: 503 }, 'transport'],
  [{ text: 'Half of this', breaks: 'cut' }, 'transport'],
] as const)('a model call that meets %j fails as %s', async (reply, kind) => {
  server.reply(reply);
  const model = await registry.languageModel('custom:local');
  let failure: unknown;
  // `streamText` hands a failed call to `onError` and does not throw it. Without `maxRetries: 0`
  // the SDK would repeat the 429 and 503 requests, and wrap the error it finally reports.
  const result = streamText({ model, prompt: 'Hi', maxRetries: 0, onError: ({ error }) => void (failure = error) });
  await result.consumeStream();
  expect(classifyLoopError(failure, 'custom')).toBe(kind);
});

// 'constructor' is a name that plain objects inherit, so a careless lookup in the keys would find
// a function there. It has to be reported as a provider without a key.
test.each([
  ['gpt-x', '"gpt-x" is not a provider:model reference; bare model ids are never resolved.'],
  ['codex:default', '"codex:default" runs through an external agent, not a language model.'],
  ['constructor:x', 'No API key is set for the "constructor" provider.'],
  ['corvelane:unlisted', /corvelane:unlisted/],
])('%s is no language model', async (ref, message) => {
  await expect(registry.languageModel(ref)).rejects.toThrow(message);
});

test("the account's credential goes only to its own gateway", async () => {
  // If this address were used, the request would go to port 1 and `asked` would stay empty.
  inputs = { ...inputs, baseUrls: { corvelane: 'http://127.0.0.1:1/elsewhere' } };
  await generateText({ model: await registry.languageModel('corvelane:auto'), prompt: 'Hi' });
  expect(server.asked).toHaveLength(1);
  expect(registry.ownEndpoint('corvelane:auto')).toBe(false);
});

// An empty wish, a bare id or a provider without a key is passed over. With only an anthropic key,
// 'openai:gpt-x' gives way to 'corvelane:auto' while there is an account, and to an anthropic
// model without one. With no key and no account a reference still comes back.
test.each([
  [{}, { runParam: 'openai:a', persona: 'anthropic:b' }, 'openai:a'],
  [{}, { runParam: '', persona: 'gpt-x', workspace: 'anthropic:c' }, 'anthropic:c'],
  [{ external: [codex] }, { runParam: 'codex:default' }, 'codex:default'],
  [{ keys: { anthropic: 'k' } }, { persona: 'openai:gpt-x' }, 'corvelane:auto'],
  [{ keys: { anthropic: 'k' }, account: null }, { persona: 'openai:gpt-x' }, 'anthropic:claude-sonnet-5-5'],
  [{ keys: { mistral: 'k' }, account: null }, {}, 'mistral:mistral-medium-latest'],
  [{ keys: {}, account: null }, { persona: 'openai:gpt-x' }, 'anthropic:claude-sonnet-5-5'],
])('with %j the chain %j leads to %s', (more, chain, expected) => {
  // The merge is shallow: a case's `keys` replaces the whole map, so `{ anthropic: 'k' }` leaves
  // openai without a key.
  inputs = { ...inputs, ...more };
  expect(resolveModelRef(registry, chain)).toBe(expected);
});

test('a model passed over is named', () => {
  expect(modelPassedOver('corvelane:auto', { runParam: '', persona: 'openai:x' })).toBe('openai:x');
  // The first wish was met here, so the workspace's lower wish does not count as passed over.
  expect(modelPassedOver('openai:x', { persona: 'openai:x', workspace: 'anthropic:y' })).toBeUndefined();
});

test('providers offer their recommended models until the person picks from all of them', () => {
  // 'gone' is in no list and drops out of the offer. Providers without an entry in `enabledModels`
  // keep their recommended models.
  inputs = { ...inputs, external: [codex], enabledModels: { openai: ['gpt-5.5', 'gone'] } };
  const offered = Object.fromEntries(
    registry.catalogs().map(({ providerId, models }) => [providerId, models.map((m) => m.id)]),
  );
  expect(offered).toEqual({
    corvelane: ['auto', 'claude-opus-5-5'],
    anthropic: ['claude-fable-5-1', 'claude-opus-5-5', 'claude-sonnet-5-5', 'claude-haiku-5-5'],
    openai: ['gpt-5.5'],
    custom: [],
    codex: ['default'],
  });
  const all = registry.allCatalogs().find(({ providerId }) => providerId === 'openai')!;
  expect(all.models.length).toBeGreaterThan(all.recommended.length);
  expect(registry.wireFamily('corvelane:claude-opus-5-5')).toBe('anthropic');
  expect(registry.wireFamily('corvelane:auto')).toBe('other');
  // The Codex list holds just 'default', yet this model's details are found, and its id keeps the
  // bracketed suffix.
  expect(registry.modelInfo('codex:gpt-6-luna[high]')).toMatchObject({
    id: 'gpt-6-luna[high]',
    pricing: { inMTok: 0.1 },
  });
});

test('a provider is tested with its cheapest model', async () => {
  expect(await testProfile(registry, 'anthropic')).toEqual({
    ok: true,
    modelRef: 'anthropic:claude-haiku-5-5',
    message: 'ok',
  });
  expect(server.asked[0]).toMatchObject({ lastText: 'Reply with the single word: ok', body: { max_tokens: 16 } });
  // With no patience the abort signal fires before an answer can arrive.
  expect(await testProfile(registry, 'anthropic', 0)).toMatchObject({
    ok: false,
    errorKind: 'timeout',
    message: 'The model could not be reached: there was no answer in time.',
  });
  // Keys under eight characters are not masked, so 'key-a' would not do here. This one has twelve
  // and is replaced by '…' in the message.
  inputs = { ...inputs, keys: { ...inputs.keys, anthropic: 'house-of-ada' } };
  server.reply({ status: 401, message: 'house-of-ada may not' });
  expect(await testProfile(registry, 'anthropic')).toMatchObject({
    ok: false,
    errorKind: 'auth_expired',
    message: '… may not',
  });
  // The custom provider has a catalog with no models, while the next one has no catalog at all;
  // each gets its own message.
  expect(await testProfile(registry, 'custom')).toMatchObject({
    message: 'This provider offers no models yet.',
  });
  expect(await testProfile(registry, 'google')).toMatchObject({
    message: 'No key is set for this provider yet.',
  });
});
