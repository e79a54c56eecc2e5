/*
 * Starts a real tool server for each test and talks to it over HTTP, with bare POSTs for the
 * checks at the door and with an MCP client for the tools behind it. The tests share one `server`
 * variable: serve fills it, and connect and knock read its address and bearer, so serve has to
 * come first. Besides the answers that a client gets, the tests look at the news that reaches
 * onToolCall and at what a running tool sees when the server closes.
 */
import { request } from 'node:http';
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { jsonSchema, tool, type ToolSet } from 'ai';
import { afterEach, expect, test, vi } from 'vitest';
import { LOAD_TOOLS_NAME } from '../../tools/index.ts';
import { offeredTools, toolsPromptBlock } from './offered-tools.ts';
import { startToolServer, type OwnToolCall, type ToolServer } from './tool-server.ts';

let server: ToolServer;
// The last test has closed its server by now; close then hands back the promise it already has.
afterEach(() => server.close());

const inputSchema = jsonSchema<{ n: number }>({
  type: 'object',
  properties: { n: { type: 'number' } },
  required: ['n'],
});

async function serve(tools: ToolSet, onToolCall: (call: OwnToolCall) => void = () => undefined): Promise<void> {
  const options = { runId: 'run', asking: new Set<string>(), onToolCall, onError: () => undefined };
  server = await startToolServer(await offeredTools(tools), options);
}

/**
 * `at` picks from server.servers: 0 is the turn's own server, 1 the first connector's.
 */
async function connect(at = 0): Promise<Client> {
  const client = new Client({ name: 'test', version: '1' });
  const requestInit = { headers: { authorization: `Bearer ${server.bearer}` } };
  await client.connect(new StreamableHTTPClientTransport(new URL(server.servers[at]!.url), { requestInit }));
  return client;
}

/** The status of a plain request, which may name another host. */
const knock = (path: string, authorization: string, host = '127.0.0.1'): Promise<number | undefined> =>
  new Promise((resolve, reject) => {
    const { port } = new URL(server.servers[0]!.url);
    const headers = { authorization, host, 'content-type': 'application/json' };
    request({ port, path, method: 'POST', headers }, ({ statusCode }) => resolve(statusCode))
      .on('error', reject)
      .end('{}');
  });

test('only who has the token gets in, from this computer, at an address that there is', async () => {
  await serve({});
  const { bearer } = server;
  expect(server.servers.map(({ name }) => name)).toEqual(['corvelane']);
  // 400 is the mark of a request that got through: token, path and host passed, and the MCP
  // handler then found `{}` to be no message. The scheme's case and a query make no difference.
  expect(await knock('/mcp', `BEARER ${bearer}`)).toBe(400);
  expect(await knock('/mcp?x', `Bearer ${bearer}`)).toBe(400);
  // One character too many: the lengths differ, so the tokens are never compared byte by byte.
  expect(await knock('/mcp', `Bearer ${bearer}0`)).toBe(401);
  expect(await knock('/mcp', '')).toBe(401);
  expect(await knock('/mcp/', `Bearer ${bearer}`)).toBe(404);
  // Token and path are right here, so it is the foreign Host header alone that is refused.
  expect(await knock('/mcp', `Bearer ${bearer}`, 'evil.example')).toBe(403);
});

test('calls are checked, answered with pictures too, and told of', async () => {
  const picture = { type: 'image', data: 'AA==', mediaType: 'image/png' };
  // The last part is neither text nor picture and has to come out as its JSON.
  const draw = vi.fn(() => [{ type: 'text', text: 'Here' }, picture, { odd: true }]);
  const failing = async (): Promise<string> => {
    throw new Error('It broke.');
  };
  const calls: OwnToolCall[] = [];
  const noImplementation = { inputSchema } as ToolSet[string];
  const tools = {
    draw: tool({ description: 'Draws it. Slowly.', inputSchema, execute: draw }),
    broken: tool({ inputSchema, execute: failing }),
    searched_elsewhere: noImplementation,
    [LOAD_TOOLS_NAME]: noImplementation,
    linear__make: tool({ inputSchema, execute: () => 'made' }),
  };
  await serve(tools, (call) => void calls.push(call));
  const own = await connect();
  expect((await own.listTools()).tools.map(({ name }) => name)).toEqual(['draw', 'broken', 'searched_elsewhere']);
  // The schema turns the call down before the tool or onToolCall hears of it. The count of news
  // further down relies on that.
  expect(await own.callTool({ name: 'draw', arguments: { n: 'one' } })).toMatchObject({ isError: true });
  expect(draw).not.toHaveBeenCalled();
  expect((await own.callTool({ name: 'draw', arguments: { n: 1 } })).content).toEqual([
    { type: 'text', text: 'Here' },
    { type: 'image', data: 'AA==', mimeType: 'image/png' },
    { type: 'text', text: '{"odd":true}' },
  ]);
  const failed = await Promise.all(
    ['broken', 'searched_elsewhere'].map((name) => own.callTool({ name, arguments: { n: 1 } })),
  );
  expect(failed).toMatchObject([
    { isError: true, content: [{ text: 'It broke.' }] },
    { isError: true, content: [{ text: 'searched_elsewhere has no implementation.' }] },
  ]);
  const ofConnector = await connect(1);
  expect(await ofConnector.callTool({ name: 'make', arguments: { n: 1 } })).toMatchObject({
    content: [{ text: 'made' }],
  });
  // Two entries, the start and the outcome of the call with 1; the call with 'one' left none.
  expect(calls.filter(({ name }) => name === 'draw')).toMatchObject([{ args: { n: 1 } }, { outcome: {} }]);
  expect(
    toolsPromptBlock(await offeredTools(tools))
      .split('\n')
      .slice(2),
  ).toEqual(['- draw — Draws it.', '- broken', '- searched_elsewhere']);
});

test('the end of the turn reaches a call that still runs', async () => {
  const ended = Promise.withResolvers<void>();
  const started = Promise.withResolvers<void>();
  await serve({
    wait: tool({
      inputSchema,
      execute(_, { abortSignal }) {
        // Nothing else resolves `ended`, so without the abort this call would hang and the test
        // with it.
        abortSignal!.addEventListener('abort', () => ended.resolve());
        started.resolve();
        return ended.promise;
      },
    }),
  });
  const client = await connect();
  // The expectation is attached before the server closes, so that the rejection finds a handler.
  const cut = expect(client.callTool({ name: 'wait', arguments: { n: 1 } })).rejects.toThrow();
  // Closing any earlier could cut the request before execute listens for the abort.
  await started.promise;
  // Both calls share one shutdown, and both must resolve.
  await Promise.all([server.close(), server.close()]);
  await Promise.all([ended.promise, cut]);
});
