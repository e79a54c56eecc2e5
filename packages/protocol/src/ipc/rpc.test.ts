/*
 * Runs a client and a server against each other over a real message channel and checks what each
 * side sees of parameters, answers, failures and cancelled calls. The last tests leave the port
 * out and call the handlers directly, or read codes from bare values. The handlers share state
 * across tests: a waiting call stays open until a test opens its gate, and cancelled waits are
 * noted in a list. A gate exists only once its request has arrived, so a test must wait for it
 * before opening it.
 */
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { afterEach, expect, expectTypeOf, test, vi } from 'vitest';
import { record, z } from '../util/schema.ts';
import { failPendingRequests, rpcClientOf, unavailableClient } from './client.ts';
import { engineFailedNotice } from './engine-notices.ts';
import { method, type Client, type Handlers } from './rpc.ts';
import { errorCode, RpcError } from './rpc-error.ts';
import { clientOf, serveRpc } from './server.ts';

const contract = {
  'page.write': method(
    record({ path: z.string(), text: z.string(), propose: z.boolean().default(false) }),
    record({ seen: z.unknown() }),
  ),
  'page.wait': method(record({ until: z.string() }), z.string()),
  'page.fail': method(record({ how: z.string() }), record({})),
  'page.hash': method(record({ bytes: z.instanceof(Uint8Array) }), z.int()),
  'page.missing': method(record({}), record({})),
};

/**
 * Keyed by the "until" of a waiting call. Entries stay after use, so a name used in two tests
 * would let the second find a stale gate.
 */
const gates = new Map<string, () => void>();
const givenUp: string[] = [];
/**
 * The function inside the last one's data cannot be cloned, so the first post throws and the
 * server sends the refusal again without data.
 */
const failures: Record<string, unknown> = {
  refusal: new RpcError('folder not found: Trips', 'file_not_found', { path: 'Trips' }),
  system: Object.assign(new Error('no such file'), { code: 'ENOENT' }),
  plain: new Error('broken'),
  text: 'just a text',
  uncopyable: Object.assign(new Error('refused'), { code: 'refused', data: { retry: () => {} } }),
};
/**
 * "page.missing" is in the contract but has no handler, which yields "not_available" and not
 * "unknown_method".
 */
const handlers: Omit<Handlers<typeof contract>, 'page.missing'> = {
  'page.write': (params) => ({ seen: params }),
  'page.wait': async ({ until }, signal) => {
    // Being aborted is only noted here: the handler still hangs until its gate opens.
    signal?.addEventListener('abort', () => givenUp.push(until));
    await new Promise<void>((resolve) => gates.set(until, resolve));
    return until;
  },
  'page.fail': ({ how }) => {
    throw failures[how];
  },
  'page.hash': ({ bytes }) => bytes.reduce((sum, byte) => sum + byte, 0),
};

const ports: MessagePort[] = [];
function connect() {
  const { port1, port2 } = new MessageChannel();
  ports.push(port1);
  serveRpc(contract, handlers, port1);
  return { client: rpcClientOf(contract, port2), port: port2, far: port1 };
}
// Closing one end closes its partner too, and splice empties the list so that no port is closed
// twice.
afterEach(() => ports.splice(0).forEach((port) => port.close()));

test('a request arrives as its schema reads it, and bytes as bytes', async () => {
  const { client } = connect();
  // Held in a variable because TypeScript would refuse the extra key in a literal passed directly.
  const params = { path: 'a.md', text: 'x', extra: 1 };
  expect(await client['page.write'](params)).toEqual({ seen: { path: 'a.md', text: 'x', propose: false } });
  expect(await client['page.hash']({ bytes: new Uint8Array([1, 2, 3]) })).toBe(6);
});

test('types follow from the schemas', () => {
  // The default makes "propose" optional for the caller, while the handler always gets a boolean.
  expectTypeOf<Parameters<Client<typeof contract>['page.write']>[0]>().toEqualTypeOf<{
    path: string;
    text: string;
    propose?: boolean | undefined;
  }>();
  expectTypeOf<Parameters<Handlers<typeof contract>['page.write']>[0]['propose']>().toEqualTypeOf<boolean>();
  expectTypeOf<ReturnType<Client<typeof contract>['page.hash']>>().toEqualTypeOf<Promise<number>>();
});

test('answers find their calls in whatever order the handlers finish', async () => {
  const { client } = connect();
  const calls = [client['page.wait']({ until: 'first' }), client['page.wait']({ until: 'second' })];
  // The port keeps order, so once the second gate exists the first does as well.
  await vi.waitFor(() => expect(gates.has('second')).toBe(true), 20_000);
  gates.get('second')!();
  expect(await calls[1]).toBe('second');
  gates.get('first')!();
  expect(await calls[0]).toBe('first');
});

// The server sends no method name and an error's class does not survive the port, so the caller's
// side must supply both.
test.each([
  ['refusal', { message: 'folder not found: Trips', code: 'file_not_found', data: { path: 'Trips' } }],
  ['system', { message: 'no such file', code: 'ENOENT', data: undefined }],
  ['plain', { message: 'broken', code: 'internal', data: undefined }],
  ['text', { message: 'internal error', code: 'internal', data: undefined }],
  ['uncopyable', { message: 'refused', code: 'refused', data: undefined }],
])('a failure of the kind "%s" reaches the caller', async (how, expected) => {
  const { client } = connect();
  const failure = await client['page.fail']({ how }).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(RpcError);
  expect(failure).toMatchObject({ ...expected, method: 'page.fail' });
});

test('refuses bad parameters and unknown methods, and keeps serving', async () => {
  const { client, port } = connect();
  await expect(client['page.write']({ path: 'a.md' } as never)).rejects.toMatchObject({
    message: 'text is required',
    code: 'invalid_params',
  });
  await expect(client['page.missing']({})).rejects.toMatchObject({ code: 'not_available' });
  // The request is posted by hand, as the typed client has no such method. Plain objects inherit
  // "constructor", so this fails if the lookup accepts more than a contract's own keys. The
  // listener is set before posting so that the answer cannot be missed.
  const answer = new Promise((resolve) => port.once('message', resolve));
  port.postMessage({ rpc: 'req', id: 77, method: 'constructor', params: {} });
  expect(await answer).toEqual({
    rpc: 'res',
    id: 77,
    ok: false,
    error: { message: 'unknown method: constructor', code: 'unknown_method' },
  });
  expect(await client['page.hash']({ bytes: new Uint8Array(1) })).toBe(0);
});

test('a caller that wants no answer any more does not wait, and the handler knows', async () => {
  const { client } = connect();
  const typing = new AbortController();
  const [unwanted, wanted] = ['old', 'new'].map((until) =>
    client['page.wait']({ until }, until === 'old' ? typing.signal : undefined),
  );
  // Both requests were posted before this, so the cancel arrives after them and finds the old one
  // open.
  typing.abort(new Error('typed on'));
  await expect(unwanted).rejects.toThrow('typed on');
  await vi.waitFor(() => expect(givenUp).toEqual(['old']), 20_000);
  // The server still posts this result although the call was cancelled; the client has to ignore
  // it.
  gates.get('old')!();
  gates.get('new')!();
  expect(await wanted).toBe('new');
  // With a signal that is aborted beforehand the call fails at once, and no handler has opened a
  // gate for it.
  await expect(client['page.wait']({ until: 'late' }, typing.signal)).rejects.toThrow('typed on');
  expect(gates.has('late')).toBe(false);
});

test('a lost engine fails every open call and every later one', async () => {
  const { client, port, far } = connect();
  const calls = ['a', 'b'].map((until) => client['page.wait']({ until }));
  const error = new RpcError('The workspace engine stopped.', 'engine-exited');
  failPendingRequests(client, error);
  for (const call of calls) await expect(call).rejects.toBe(error);
  // A late answer finds nobody, and a bare refusal still becomes an error.
  const later = client['page.wait']({ until: 'c' });
  // These hand-written answers rely on the client counting its calls from 1: "a" is 1 and has
  // already failed, "c" is 3 and still open.
  far.postMessage({ rpc: 'res', id: 1, ok: true, result: 'late' });
  far.postMessage({ rpc: 'res', id: 3, ok: false, error: {} });
  await expect(later).rejects.toMatchObject({ message: 'unknown', code: 'internal' });
  port.close();
  const gone = unavailableClient(contract, error);
  await expect(gone['page.hash']({ bytes: new Uint8Array() })).rejects.toBe(error);
  // With no open calls to fail, this must simply not throw.
  failPendingRequests(gone, error);
});

test('code inside the engine calls the same handlers with the same checks', async () => {
  const client = clientOf(contract, handlers);
  expect(await client['page.write']({ path: 'a.md', text: 'x' })).toMatchObject({ seen: { propose: false } });
  await expect(client['page.write']({ path: 'a.md' } as never)).rejects.toMatchObject({ code: 'invalid_params' });
  // Without a port nothing is copied, so the caller gets the very object that was thrown, with no
  // code added.
  await expect(client['page.fail']({ how: 'plain' })).rejects.toBe(failures.plain);
});

test('a method that nobody answers is not available, until somebody does', async () => {
  // A copy, so that the handler added below does not leak into the shared handlers.
  const growing: Partial<typeof handlers> = { ...handlers };
  const client = clientOf(contract, growing);
  const missing = { message: 'This is not available in this workspace.', code: 'not_available' };
  await expect(client['page.missing']({})).rejects.toMatchObject(missing);
  // Added after the client was made, which works because handlers are looked up at each call. The
  // text does not fit the declared result, but answers are not checked.
  Object.assign(growing, { 'page.missing': () => 'here' });
  expect(await client['page.missing']({})).toBe('here');
});

test('codes are read from any failure', () => {
  // Only a code that is text counts: the number 7 gives undefined, as do values that are not
  // objects.
  expect([{ code: 'ENOENT' }, { code: 7 }, 'ENOENT', null].map(errorCode)).toEqual([
    'ENOENT',
    undefined,
    undefined,
    undefined,
  ]);
  expect(engineFailedNotice({ code: 'written-by-newer-app' }).reason).toBe('written-by-newer-app');
  expect(engineFailedNotice(new Error('x')).reason).toBe('unknown');
});
