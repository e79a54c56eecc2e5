/*
 * Checks where model lists come from: discovery against local HTTP servers, then the built-in
 * catalog, the choice of the cheapest model and the vendors behind the gateway. The discovery
 * cache is shared by the whole module, so it is emptied before each test, which also gets its own
 * model server. The caching test passes the time in as a number and so never has to wait.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startModelServer, type ModelServer } from '../../../../../e2e/stand-ins/model-server.ts';
import { BUILTIN_PROFILES, profileById } from '../profiles.ts';
import { catalogFor, cheapestOf, modelInfo, RECOMMENDED_MODELS, recommendedFor } from './catalog.ts';
import { clearDiscoveryCache, discoverModels, listModels, type NoModelList } from './discovery.ts';
import { runsOnGateway } from './gateway-models.ts';

const custom = profileById(BUILTIN_PROFILES, 'custom')!;
let server: ModelServer;

beforeEach(async () => {
  clearDiscoveryCache();
  // One row per case: numbers written as text, a price without its second half, the negative price
  // and zero length of a router, and a row without an id, which must vanish.
  const models = [
    { id: 'own', pricing: { prompt: '0.000003', completion: '0.000015' }, context_length: '8000', owned_by: 'me' },
    { id: 'gpt-6-luna', pricing: { prompt: '0.1' } },
    { id: 'router', name: 'A router', pricing: { prompt: '-1', completion: '-1' }, context_length: 0 },
    { name: 'nameless' },
  ];
  server = await startModelServer({ models: models as never });
});
afterEach(() => server.close());

test('what an endpoint leaves out of a known model is filled in', async () => {
  // The extra slashes must be cut before "/models" is appended.
  const models = await discoverModels(custom, { baseUrl: `${server.baseUrl}//` });
  // Sorted by label, not in the order served. 0.000003 dollars per token becomes 3 per million,
  // and the half price of gpt-6-luna gives way to the catalog's.
  expect(models).toEqual([
    { id: 'router', label: 'A router' },
    { ...modelInfo('openai', 'gpt-6-luna') },
    { id: 'own', label: 'own', contextWindow: 8000, pricing: { inMTok: 3, outMTok: 15 }, vendor: 'me' },
  ]);
});

test('the last good list is kept for a minute, and as long as the endpoint fails', async () => {
  const options = { baseUrl: server.baseUrl, now: 0 };
  const models = await discoverModels(custom, options);
  await server.close();
  // At 59 seconds the list is younger than a minute, so the closed server is not even asked. At 61
  // it is asked and fails, and toBe proves that the very same array comes back.
  expect(await discoverModels(custom, { ...options, now: 59_000 })).toBe(models);
  expect(await discoverModels(custom, { ...options, now: 61_000 })).toBe(models);
  clearDiscoveryCache();
  expect(await discoverModels(custom, options)).toEqual([]);
  // The custom profile has no address of its own, so this ends before any request.
  expect(await discoverModels(custom)).toEqual([]);
});

test('an endpoint without a list of models says why', async () => {
  // Turns the rejection into a value, so that its message can be compared.
  const reasonAt = (baseUrl: string, apiKey?: string) =>
    listModels(custom, { baseUrl, apiKey }).catch((error: unknown) => error as NoModelList);
  const [statuses, base] = await serveStatuses();
  // The status is the first part of the path. With 200 the page is HTML, which fails as JSON.
  for (const [status, apiKey, reason] of [
    [401, undefined, 'it wants a key'],
    [401, 'wrong', 'it refuses this key'],
    [404, undefined, 'something answers there, but lists no models (404)'],
    [200, undefined, 'something answers there, but not as a model server does'],
  ] as const) {
    const told = `${base}/${status} cannot be used: ${reason}.`;
    expect(await reasonAt(`${base}/${status}`, apiKey)).toMatchObject({ message: told });
  }
  await new Promise((closed) => statuses.close(closed));
  expect(await reasonAt(base)).toMatchObject({ message: `${base} cannot be used: nothing answers there.` });
});

/** Answers with the status that the path names, and a page. */
async function serveStatuses(): Promise<[Server, string]> {
  // Closing the connection after each answer leaves none open for statuses.close to wait on.
  const statuses = createServer(({ url = '' }, response) =>
    response.writeHead(Number(url.split('/')[1]), { connection: 'close' }).end('<p>Hello</p>'),
  );
  // Port 0 lets the system choose a free one, so the address can be read only once the server
  // listens.
  await new Promise<void>((ready) => statuses.listen(0, '127.0.0.1', ready));
  return [statuses, `http://127.0.0.1:${(statuses.address() as AddressInfo).port}`];
}

test('the catalog knows every model that is recommended or stands for a provider', () => {
  for (const [provider, ids] of Object.entries(RECOMMENDED_MODELS)) {
    // recommendedFor silently drops ids that the catalog lacks; comparing the full lists brings
    // such a gap to light.
    expect(recommendedFor(provider).map(({ id }) => id)).toEqual(ids);
    expect(modelInfo(provider, profileById(BUILTIN_PROFILES, provider)!.defaultModel!)?.pricing).toBeDefined();
  }
  const [first, ...rest] = catalogFor('google');
  expect(first).toMatchObject({ id: 'gemini-4-carbon', inputs: ['text', 'image', 'video', 'audio', 'pdf'] });
  expect(rest.at(-1)?.id).toBe('gemini-2.5-pro');
  // Plain objects inherit a member of this name, which must not pass for a provider.
  expect(catalogFor('constructor')).toEqual([]);
});

// Prices 1 + 2 and 0.5 + 2.5 tie at 3, and the first wins. Models without a price are passed over.
test.each([
  [[], undefined],
  [[[1, 2], [0.5, 2.5], undefined], '0'],
  [[undefined, [3, 1], [1, 1]], '2'],
])('the cheapest of %j is %s', (prices, expected) => {
  const models = prices.map((price, index) => ({
    id: String(index),
    label: '',
    ...(price && { pricing: { inMTok: price[0]!, outMTok: price[1]! } }),
  }));
  expect(cheapestOf(models)).toBe(expected);
});

test('the gateway reaches models of the vendors it speaks for', () => {
  expect([{ id: 'x', vendor: 'mistral' }, { id: 'x' }, { id: 'auto', vendor: 'corvelane' }].map(runsOnGateway)).toEqual(
    [false, false, true],
  );
});
