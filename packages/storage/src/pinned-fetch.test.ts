/*
 * Exercises the plugin fetch against a real HTTP server on the loopback address, while a fake
 * resolver decides what host names point to. A test sets `answer`, fetches through `get`, then
 * inspects the result and the requests collected in `seen`. The groups cover which addresses may
 * be reached, how redirects are followed, how large a body may grow, and how failures are
 * reported. The server starts anew on a free port for each test, so addresses are built inside the
 * tests.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import type { FetchReach } from '@corvelane/protocol';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { MAX_RESPONSE_BODY_BYTES, pluginFetch, type PluginFetchInit, type PluginFetchOptions } from './pinned-fetch.ts';

let answer: RequestListener;
/**
 * Requests in order of arrival. One is recorded once its body is complete and before it is
 * answered, so it is here by the time a fetch returns.
 */
let seen: { line: string; headers: IncomingMessage['headers']; body: string }[];
let port: number;
const server = createServer((request, response) => {
  const chunks: Buffer[] = [];
  request.on('data', (chunk: Buffer) => chunks.push(chunk));
  request.on('end', () => {
    const line = `${request.method} ${request.url}`;
    seen.push({ line, headers: request.headers, body: Buffer.concat(chunks).toString() });
    answer(request, response);
  });
});

beforeEach(async () => {
  seen = [];
  // Port 0 lets the system pick a free port, which is known only after "listening".
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  ({ port } = server.address() as AddressInfo);
});
afterEach(() => {
  // Some tests leave requests unanswered or bodies unfinished; those connections would otherwise
  // stay open and keep the server from closing.
  server.closeAllConnections();
  server.close();
});

/** Names as the fake resolver knows them. */
const NAMES: Record<string, string[]> = {
  'nas.test': ['127.0.0.1'],
  'other.test': ['127.0.0.1'],
  'mixed.test': ['93.184.215.14', '127.0.0.1'],
  'router.test': ['169.254.1.1'],
  'nowhere.test': [],
};
/**
 * A name not in the table resolves to nothing, so a test cannot reach a real host by mistake.
 */
const resolve = async (host: string): Promise<string[]> => NAMES[host] ?? [];
/**
 * Null is a real reach, meaning not permitted, and does not trigger the default. The options are
 * spread last so that a test can bring its own resolver.
 */
const get = (
  url: string,
  reach: FetchReach | null = 'local',
  init: PluginFetchInit = {},
  options: PluginFetchOptions = {},
) => pluginFetch(url, init, () => reach, { resolve, ...options });
/**
 * Redirects every path but "/end", so a redirect to "/end" stops after one hop and one to another
 * path goes on for ever.
 */
const redirectTo =
  (status: number, location: string): RequestListener =>
  ({ url }, response) =>
    url === '/end' ? response.end('arrived') : response.writeHead(status, { location }).end();

describe('reach', () => {
  it('fetches what it was allowed to', async () => {
    answer = (_, response) =>
      response.writeHead(201, { 'content-type': 'text/x', 'set-cookie': ['a=1'] }).end('{"a":1}');
    const found = await get(`http://nas.test:${port}/x?y`);
    expect(found).toMatchObject({ status: 201, ok: true, statusText: 'Created', url: `http://nas.test:${port}/x?y` });
    expect(found.headers['content-type']).toBe('text/x');
    expect(await found.json()).toEqual({ a: 1 });
    expect(seen[0]?.headers.host).toBe(`nas.test:${port}`);
  });

  // "mixed.test" has one public and one loopback address and is refused under both reaches: a
  // single address out of bounds is enough. "0x7f.1" checks that the judgement falls on the parsed
  // host, since URL parsing turns it into 127.0.0.1.
  it.each([
    ['http://nas.test', null, 'network access to "nas.test" is not permitted'],
    ['http://nas.test', 'public', 'network access to "nas.test" resolves to a private address and is refused'],
    ['http://mixed.test', 'public', 'resolves to a private address and is refused'],
    ['http://mixed.test', 'local', 'resolves to an address outside this computer and its network and is refused'],
    ['http://router.test', 'local', 'outside this computer'],
    ['http://nowhere.test', 'public', 'is refused'],
    ['http://[::1]', 'public', 'network access to "[::1]" resolves to a private address and is refused'],
    ['http://0x7f.1', 'public', 'network access to "127.0.0.1" resolves to a private'],
    ['http://[::ffff:127.0.0.1]', 'public', 'private address'],
    ['not an address', null, 'network access to "not an address" is not permitted'],
  ] as const)('refuses %s with reach %s', async (url, reach, message) => {
    // Both expectations look at one promise, so message and code come from the same refusal.
    const refused = get(url, reach);
    await expect(refused).rejects.toThrow(message);
    await expect(refused).rejects.toMatchObject({ name: 'PluginFetchDeniedError', code: 'network-denied' });
  });

  it('looks at every redirect anew', async () => {
    answer = redirectTo(302, `http://other.test:${port}/end`);
    const asked: string[] = [];
    const fetching = pluginFetch(
      `http://nas.test:${port}/start`,
      {},
      (url) => {
        asked.push(url);
        // The second host is granted "public" only, but resolves to loopback, so the redirect has
        // to be refused.
        return url.includes('nas') ? 'local' : 'public';
      },
      { resolve },
    );
    await expect(fetching).rejects.toMatchObject({ domain: 'other.test' });
    expect(asked).toEqual([`http://nas.test:${port}/start`, `http://other.test:${port}/end`]);
    // The second hop was judged but never sent: the server saw just the first request.
    expect(seen.map(({ line }) => line)).toEqual(['GET /start']);
  });

  it('connects to the address it judged, though the name changes', async () => {
    answer = (_, response) => response.end('here');
    let lookups = 0;
    // The first lookup gives loopback and later ones another address. A second lookup at
    // connection time would miss the server and raise the count above 1.
    const changing = async (): Promise<string[]> => (lookups++ === 0 ? ['127.0.0.1'] : ['203.0.113.1']);
    expect(await (await get(`http://nas.test:${port}/`, 'local', {}, { resolve: changing })).text()).toBe('here');
    expect(lookups).toBe(1);
  });

  it('lets no caller name another host', async () => {
    answer = (_, response) => response.end();
    // The caller's Host is replaced by that of the address, while its other header arrives, in
    // lower case as Node reports names.
    await get(`http://nas.test:${port}/`, 'local', { headers: { Host: 'admin.test', 'X-Mine': 'yes' } });
    expect(seen[0]?.headers).toMatchObject({ host: `nas.test:${port}`, 'x-mine': 'yes' });
  });
});

describe('redirects', () => {
  const sent = { method: 'POST', body: 'text', headers: { 'Content-Type': 'a/b', Authorization: 'key', Cookie: 'c' } };

  // 307 repeats method and body, and 303 turns the POST into a GET. 302 does so for a POST but
  // leaves a PUT as it is, which is why it has two rows.
  it.each([
    [307, 'POST', 'POST', 'text'],
    [303, 'POST', 'GET', ''],
    [302, 'POST', 'GET', ''],
    [302, 'PUT', 'PUT', 'text'],
  ])('answers %i to a %s with a %s', async (status, method, next, body) => {
    answer = redirectTo(status, '/end');
    const found = await get(`http://nas.test:${port}/`, 'local', { ...sent, method });
    expect([found.bodyText, found.url]).toEqual(['arrived', `http://nas.test:${port}/end`]);
    // The redirect stays on the same host and port, so the sign-in headers go along even when the
    // method changes.
    expect(seen[1]).toMatchObject({ line: `${next} /end`, body, headers: { authorization: 'key', cookie: 'c' } });
    // The content type describes the body and has to vanish with it.
    expect(seen[1]?.headers['content-type']).toBe(body ? 'a/b' : undefined);
  });

  it('takes no sign-in to another site', async () => {
    // Both names lead to the same server, so what differs is only the host name, and that alone
    // must drop the credentials. The body still travels with a 307.
    answer = redirectTo(307, `http://other.test:${port}/end`);
    await get(`http://nas.test:${port}/`, 'local', sent);
    expect(seen[1]?.body).toBe('text');
    expect(seen[1]?.headers).not.toHaveProperty('authorization');
    expect(seen[1]?.headers).not.toHaveProperty('cookie');
  });

  it('ends somewhere', async () => {
    answer = redirectTo(301, '/again');
    const start = `http://nas.test:${port}/`;
    await expect(get(start)).rejects.toThrow(`too many redirects fetching "${start}"`);
    // The limit counts requests, the first included. It is checked here because the fetches below
    // add to the same list.
    expect(seen).toHaveLength(20);
    answer = redirectTo(301, 'http://[');
    await expect(get(start)).rejects.toThrow('"nas.test" redirected to a location that is not a URL: "http://["');
    // A redirect status without a location cannot be followed, so it comes back as an ordinary
    // response.
    answer = (_, response) => response.writeHead(302).end('no location');
    expect(await get(start)).toMatchObject({ status: 302, bodyText: 'no location' });
  });
});

describe('bodies', () => {
  const TOO_BIG = 'response body exceeds the 1048576-byte boundary ceiling';
  const start = () => `http://127.0.0.1:${port}/`;

  it('takes a body up to the limit', async () => {
    const body = Buffer.alloc(MAX_RESPONSE_BODY_BYTES, 'x');
    answer = (_, response) => response.end(body);
    expect((await get(start())).bodyBytes).toHaveLength(MAX_RESPONSE_BODY_BYTES);
    // The declared length is one byte too many and no body ever follows, so the refusal has to
    // come from the header alone.
    answer = (_, response) => response.writeHead(200, { 'content-length': body.length + 1 }).flushHeaders();
    await expect(get(start())).rejects.toMatchObject({ message: TOO_BIG, code: 'marshal-size' });
    // The answer to HEAD declares the same length but carries no body, so that length must not
    // count against the limit.
    expect(await get(start(), 'local', { method: 'HEAD' })).toMatchObject({ status: 200, bodyText: '' });
  });

  it.each(['identity', 'gzip'])('stops an endless %s body', async (encoding) => {
    // Four MiB of zeros pack into a few kilobytes, so one small chunk already unpacks past the
    // limit: what counts is the decoded size.
    const chunk = encoding === 'gzip' ? gzipSync(Buffer.alloc(1 << 22)) : Buffer.alloc(1 << 16, 'x');
    answer = (_, response) => {
      response.writeHead(200, { 'content-encoding': encoding });
      const more = (): void => {
        // The next write waits for the last one to be handed over and for a turn of the event
        // loop, so the client in the same process gets to run. The loop ends once the client drops
        // the connection.
        if (!response.destroyed) response.write(chunk, () => setImmediate(more));
      };
      more();
    };
    await expect(get(start())).rejects.toThrow(TOO_BIG);
    // A limit set by the caller cuts the body at exactly that many bytes, whereas the built-in
    // ceiling above rejects.
    expect((await get(start(), 'local', {}, { maxBodyBytes: 300_000 })).bodyBytes).toHaveLength(300_000);
  });
});

describe('failures', () => {
  // The time limit covers the whole fetch: waiting for headers, reading a body that stalls midway,
  // and resolving the name.
  it('ends a server that never answers, or never ends', async () => {
    const late = () => get(`http://nas.test:${port}/`, 'local', {}, { timeoutMs: 100 });
    const message = 'network request to "nas.test" timed out after 100 ms';
    answer = () => undefined;
    await expect(late()).rejects.toThrow(message);
    // Headers and a complete gzip block arrive, but the response is never ended, so the reader
    // keeps waiting for more.
    answer = (_, response) => void response.writeHead(200, { 'content-encoding': 'gzip' }).write(gzipSync('some'));
    await expect(late()).rejects.toThrow(message);
    const unresolved = get('http://slow.test', 'local', {}, { timeoutMs: 50, resolve: () => new Promise(() => {}) });
    await expect(unresolved).rejects.toThrow('network request to "slow.test" timed out after 50 ms');
  });

  it('says what happened to the connection', async () => {
    answer = ({ socket }) => socket.destroy();
    await expect(get(`http://nas.test:${port}/`)).rejects.toMatchObject({
      code: 'network-error',
      message: 'network request to "nas.test" failed: the connection was reset',
    });
    // Closing stops the listening while the port number stays known, so the next connection is
    // refused.
    server.close();
    await expect(get(`http://nas.test:${port}/`)).rejects.toThrow('network request to "nas.test" failed: ECONNREFUSED');
    // No resolver is passed, so the system's own is used. Names under ".invalid" are reserved and
    // never resolve; the code depends on whether a name server can be reached.
    const unknown = pluginFetch('http://no-such-host.invalid', {}, () => 'public');
    await expect(unknown).rejects.toThrow(/"no-such-host.invalid" failed: (ENOTFOUND|EAI_AGAIN)/);
  });

  it('stops when its caller does', async () => {
    const caller = new AbortController();
    // Aborting from inside the server's handler ensures that the request is already under way.
    answer = () => caller.abort();
    const fetching = get(`http://nas.test:${port}/`, 'local', {}, { signal: caller.signal });
    await expect(fetching).rejects.toThrow('network request to "nas.test" failed: This operation was aborted');
  });
});
