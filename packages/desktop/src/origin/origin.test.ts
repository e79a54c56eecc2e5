import { request } from 'node:http';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { fileAnswer } from './file-answer.ts';
import { accessOf, type OriginAccess } from './origin-access.ts';
import { openOrigin, type Ask, type Origin } from './origin.ts';
import { openTestDesktop } from '../test/test-window.ts';

/**
 * Names the custom schemes only. The server is expected to put the matching loopback hosts beside
 * them, since those are the addresses that the browser really loads.
 */
const policy = `default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline';
  img-src 'self' cvl-asset: cvl-attachment: blob: data:; media-src cvl-asset:; font-src 'self' cvl-asset: data:;
  connect-src 'self' cvl-asset:; frame-src 'self' cvl-asset: cvl-sandbox:; object-src 'none'; base-uri 'none'`;
/**
 * The empty `data:` icon keeps the browser from asking for a favicon, which would be a further
 * request.
 */
const ui = `<!doctype html><link rel="icon" href="data:,"><meta http-equiv="Content-Security-Policy" content="${policy}">`;
const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/**
 * Read from the system, so the font checks of the last test need this file on the machine that
 * runs them.
 */
const font = '/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf';

let folder: string;
let origin: Origin;
let access: OriginAccess;
const asks: Ask[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cvl-origin-'));
  await writeFile(join(folder, 'index.html'), ui);
  await writeFile(join(folder, 'a.png'), Buffer.from(pixel, 'base64'));
  await writeFile(join(folder, 'frame.html'), '<script>parent.postMessage("ran", "*")</script>');
  await writeFile(join(folder, 'ten.txt'), '0123456789');
  origin = await openOrigin({ uiFolder: folder });
  access = accessOf(origin);
  serveSchemes(origin);
});
// The server closes first, so that it no longer answers from the folder while that is removed.
afterAll(async () => {
  await origin.close();
  await rm(folder, { recursive: true });
});

/**
 * Takes the origin as a parameter because the browser test serves the same schemes on a second
 * one.
 */
function serveSchemes(to: Origin): void {
  const serve = async (ask: Ask) => {
    asks.push(ask);
    // Keeps only the file name: `/x/a.png?x=1` loses `/x/` and `?x=1` and becomes `a.png`. Escapes
    // stay undecoded, so `a%20b.png` finds no file and gives a 404.
    const file = ask.path.endsWith('.ttf') ? font : join(folder, ask.path.replace(/^.*\/|\?.*/g, ''));
    const answer = await fileAnswer(file, ask.range);
    // The schemes live on other hosts than the interface, so fetches, fonts and `crossOrigin`
    // images fail without this header.
    return { ...answer, headers: { ...answer.headers, 'access-control-allow-origin': '*' } };
  };
  to.serve('cvl-asset', serve);
  to.serve('cvl-attachment', serve);
  // Sends the host back in the message, so the page can tell that its own sandbox address arrived.
  // These requests are not added to `asks`.
  to.serve('cvl-sandbox', async ({ host }) => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: `<script>parent.postMessage('sandbox ${host}', '*')</script>`,
  }));
}

interface Reply {
  status: number;
  body: string;
  headers: Record<string, unknown>;
}

function ask(path: string, headers: Record<string, string>, method = 'GET'): Promise<Reply> {
  return new Promise((resolve, reject) => {
    // `request` sends Host, Cookie and the path as given; `fetch` would resolve `/../` before
    // sending and so hide what the tests want to try.
    const sent = request({ host: '127.0.0.1', port: access.port, path, method, headers }, async (answer) => {
      const body = Buffer.concat(await answer.toArray()).toString();
      resolve({ status: answer.statusCode ?? 0, body, headers: answer.headers });
    });
    sent.on('error', reject).end();
  });
}

/** What the browser sends for a page of ours. */
function own(): Record<string, string> {
  // The cookie in front makes the server search for its own among several instead of taking the
  // first.
  return {
    host: new URL(access.uiOrigin).host,
    cookie: `other=1; ${access.cookie.name}=${access.cookie.value}`,
    origin: access.uiOrigin,
    'sec-fetch-site': 'same-origin',
  };
}

// Each row spoils one header of an otherwise good request. The rows are functions because the
// table is built before `beforeAll` has set `access`. The wrong cookie keeps the right length,
// since `sameSecret` turns down another length before it compares any bytes.
test.each<[string, () => Record<string, string>]>([
  ['no cookie', () => ({ ...own(), cookie: '' })],
  ['a wrong cookie', () => ({ ...own(), cookie: `${access.cookie.name}=${'0'.repeat(access.cookie.value.length)}` })],
  ['the address as host', () => ({ ...own(), host: `127.0.0.1:${access.port}` })],
  ['a foreign host', () => ({ ...own(), host: `evil.example:${access.port}` })],
  ['a foreign origin', () => ({ ...own(), origin: 'http://evil.example' })],
  ['a sandboxed origin', () => ({ ...own(), origin: 'null' })],
  ['another page', () => ({ ...own(), 'sec-fetch-site': 'cross-site' })],
  ['another host of ours', () => ({ ...own(), 'sec-fetch-site': 'same-site' })],
  ['a wrong key', () => ({ ...own(), host: `workspace-${'0'.repeat(32)}.cvl-asset.localhost:${access.port}` })],
  ['no key', () => ({ ...own(), host: `workspace.cvl-asset.localhost:${access.port}` })],
])('a request with %s is refused without a word', async (_, headers) => {
  expect(await ask('/index.html', headers())).toMatchObject({ status: 403, body: '' });
  // The ticket itself is fresh and valid, so a refusal can only come from the headers.
  const socket = new WebSocket(`ws://127.0.0.1:${access.port}${new URL(access.ticket(() => {})).pathname}`, {
    headers: headers(),
  });
  const refused = await new Promise((resolve) => {
    socket.on('unexpected-response', (__, answer) => resolve(answer.statusCode));
    // Without a listener, an error event of the socket would be thrown and fail the run.
    socket.on('error', () => {});
  });
  expect(refused).toBe(403);
});

test('a ticket works once, and only with an origin', async () => {
  let taken = 0;
  // Destroying the socket before the handshake is finished makes the client fail, just as a
  // refusal does. `connect` can therefore wait for the error in both cases, and only `taken` tells
  // them apart.
  const address = access.ticket((_request, _head, socket) => {
    taken++;
    socket.destroy();
  });
  const connect = (headers: Record<string, string>): Promise<unknown> =>
    new Promise((resolve) => {
      const socket = new WebSocket(address.replace('corvelane.localhost', '127.0.0.1'), { headers });
      socket.on('error', resolve);
    });
  // The first attempt lacks an origin and must not use the ticket up. The second takes it, and the
  // third finds it spent, which leaves the count at 1.
  const { origin: _, ...silent } = own();
  await connect(silent);
  expect(taken).toBe(0);
  await connect(own());
  await connect(own());
  expect(taken).toBe(1);
});

test('only the empty start page needs no secret', async () => {
  const { host } = own();
  const start = await ask('/start?background=%23181818', { host: host! });
  expect(start).toMatchObject({ status: 200, body: expect.stringContaining('background:#181818') });
  // A value that is no colour gives way to the default, so markup in the query does not reach the
  // style element.
  expect((await ask('/start?background=</style>', { host: host! })).body).toContain('background:#f7f7f6');
  expect((await ask('/start', { host: 'evil.example' })).status).toBe(403);
  // The path goes out unresolved. It begins like the start page but must still ask for the secret.
  expect((await ask('/start/../index.html', { host: host! })).status).toBe(403);
});

test('serves the interface, and nothing beside its folder', async () => {
  const page = await ask('/', own());
  expect(page.body).toContain(
    `frame-src 'self' cvl-asset: http://*.cvl-asset.localhost:${access.port} cvl-sandbox: http`,
  );
  const again = await ask('/', { ...own(), 'if-none-match': String(page.headers['etag']) });
  expect(again).toMatchObject({ status: 304, body: '' });
  // Besides plain and encoded ways out of the folder, `/%` is a malformed escape and `%00` a zero
  // byte. Decoding and file calls throw on these, and the answer must still be a 404.
  for (const path of ['/missing.js', '/../package.json', '/..%2f..%2fetc%2fpasswd', '/%', '/a%00.png']) {
    expect(await ask(path, own())).toMatchObject({ status: 404, body: '' });
  }
  expect((await ask('/', own(), 'POST')).status).toBe(405);
});

// The file has ten bytes, at 0 to 9. `bytes=-2` means the last two, so it starts at 10 - 2 = 8;
// `8-99` is cut to end at 9; `10-` starts behind the end and gives 416. A reversed range and a
// list of ranges are ignored, and the whole file is sent.
test.each<[string | undefined, number, string, string?]>([
  [undefined, 200, '0123456789'],
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['bytes=4-2', 200, '0123456789'],
  ['bytes=0-1,3-4', 200, '0123456789'],
])('answers the range %s with %i', async (range, status, body, contentRange) => {
  const { host, pathname } = new URL(access.toWire('cvl-asset://workspace/ten.txt'));
  const reply = await ask(pathname, { host, ...(range && { range }) });
  expect(reply).toMatchObject({ status, body });
  expect(reply.headers['content-range']).toBe(contentRange);
});

// Escaped slashes, queries and capitals in the host must survive the way there and back, although
// a URL parser lowers the case of an http host.
test.each([
  'cvl-asset://workspace/..%2FTeam/a%20b.png?x=1',
  'cvl-attachment://Thread_A-1/File.png',
  'cvl-sandbox://0123456789abcdef0123456789abcdef',
])('%s reaches its server as written', async (address) => {
  const wire = access.toWire(address);
  expect(access.toScheme(wire)).toBe(address);
  expect(access.owns(wire)).toBe(true);
  const { host, pathname, search } = new URL(wire);
  // Emptied so that `asks[0]` is the request of this row. It stays empty for the sandbox row,
  // whose server records nothing.
  asks.length = 0;
  await ask(pathname + search, { host });
  if (asks[0]) expect(`${address.split(':')[0]}://${asks[0].host}${asks[0].path}`).toBe(address);
});

// An address with a foreign scheme, without `//`, with a user part or with a backslash is left
// alone rather than half translated.
test.each(['https://example.com/', 'cvl-asset:nothing', 'cvl-asset://evil.example@x/a', 'cvl-asset://a\\b/c'])(
  '%s stays what it is',
  (address) => {
    expect(access.toWire(address)).toBe(address);
    expect(access.owns(address)).toBe(false);
  },
);

test('keeps the port of the last launch, unless somebody listens there on either address', async () => {
  const first = await openOrigin({ uiFolder: folder });
  const { port } = first;
  await first.close();
  const second = await openOrigin({ uiFolder: folder, preferredPort: port });
  expect(second.port).toBe(port);
  await second.close();
  const stranger = createServer().listen(port, '::1');
  onTestFinished(() => void stranger.close());
  await new Promise((listening) => stranger.on('listening', listening));
  const third = await openOrigin({ uiFolder: folder, preferredPort: port });
  expect(third.port).not.toBe(port);
  await third.close();
});

test('scheme addresses work unchanged in a page under its own policy', async () => {
  const desktop = await openTestDesktop({ 'index.html': ui });
  onTestFinished(() => desktop.close());
  serveSchemes(desktop.origin);
  const refusals: string[] = [];
  // Listens before the script runs, so that refusals by the policy during loading are caught as
  // well.
  desktop.page.on('console', (line) => refusals.push(line.text()));
  // The source runs inside the page, where no variable of this module exists. Loads are awaited
  // one after another, and `said` listens for the message before it adds the frame, which could
  // otherwise speak too early.
  const outcome = await desktop.page.evaluate(`(async () => {
    const base = 'cvl-asset://workspace/';
    const shown = (tag, change) => new Promise((done) => {
      const element = document.createElement(tag);
      element.onload = () => done('loaded');
      element.onerror = () => done('failed');
      change(element);
      document.documentElement.append(element);
    });
    const said = (change) => new Promise((done) => {
      addEventListener('message', ({ data }) => done(data), { once: true });
      void shown('iframe', change);
    });
    const style = document.createElement('style');
    style.textContent = '@font-face { font-family: Styled; src: url("cvl-asset://theme/x/a.ttf") }';
    document.head.append(style);
    const request = new XMLHttpRequest();
    request.open('GET', base + 'ten.txt');
    return {
      image: await shown('img', (image) => (image.src = base + 'a.png')),
      attachment: await shown('img', (image) => (image.src = 'cvl-attachment://T_1/a.png')),
      forCanvas: await shown('img', (image) => { image.crossOrigin = 'anonymous'; image.src = base + 'a.png'; }),
      inText: await shown('div', (div) => {
        div.innerHTML = '<img src="' + base + 'a.png">';
        div.firstChild.onload = () => div.onload();
      }),
      fetched: await (await fetch(base + 'ten.txt')).text(),
      fetchedAsRequest: await (await fetch(new Request(base + 'ten.txt'))).text(),
      requested: await new Promise((done) => { request.onload = () => done(request.responseText); request.send(); }),
      font: await new FontFace('Made', 'url(cvl-asset://theme/x/a.ttf)').load().then(() => 'loaded'),
      styledFont: (await document.fonts.load('20px Styled')).length,
      sandbox: await said((frame) => { frame.setAttribute('sandbox', 'allow-scripts'); frame.src = 'cvl-sandbox://ab12'; }),
      frame: await shown('iframe', (frame) => frame.setAttribute('src', base + 'frame.html')),
    };
  })()`);
  // Compared together, so a failed load is shown beside the refusal that explains it. The one
  // expected refusal is the inline script of `frame.html`: that frame loads but may not run
  // scripts, while the sandbox frame may.
  expect({ outcome, refusals }).toEqual({
    outcome: {
      image: 'loaded',
      attachment: 'loaded',
      forCanvas: 'loaded',
      inText: 'loaded',
      fetched: '0123456789',
      fetchedAsRequest: '0123456789',
      requested: '0123456789',
      font: 'loaded',
      styledFont: 1,
      sandbox: 'sandbox ab12',
      frame: 'loaded',
    },
    refusals: [expect.stringContaining("directive 'script-src 'none''")],
  });
});
