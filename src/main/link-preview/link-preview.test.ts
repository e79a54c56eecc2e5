import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { linkMeta } from './link-meta.ts';
import { PageHead } from './page-head.ts';

test.each([
  ['<meta property="og:title" content="A &amp; B">', 'A & B'],
  [`<META NAME='OG:Title' data-x content='It is "so"'>`, 'It is "so"'],
  [`<meta property="og:title" content="It's here">`, "It's here"],
  ['<meta content="X" property="og:title">', 'X'],
  ['<meta content="second" name="og:title"><meta name="og:title" content="first">', 'first'],
  ['<meta name="twitter:title" property="og:title" content="both > one">', 'both > one'],
  ['<meta property="og:title" content=" "><title lang="en">\nHome &amp; Away</title>', 'Home & Away'],
  ['<title>a<b></title><title>c</title>', 'c'],
  ['<meta property="og:title" content="a"', 'a'],
  ['<metadata property="og:title" content="a">', null],
  ['</head ><title>late</title>', null],
  ['<title', null],
])('%j has the title %j', (html, title) => {
  const head = new PageHead(html);
  expect(head.meta('og:title') ?? head.title()).toBe(title);
});

test('a page without an end of its head is not read to its own end', () => {
  const titleAfter = (characters: number) => new PageHead(`${' '.repeat(characters)}<title>a</title>`).title();
  expect([titleAfter(59_000), titleAfter(60_000)]).toEqual(['a', null]);
});

test.each(['<meta name="og:title" ', '<meta name="', "<meta content='", '<title ', '<title>', '</head ', '<meta a= '])(
  'a page full of %j is read as fast as any',
  (part) => {
    const html = `${part.repeat(300_000 / part.length)}</head>`;
    // The thread's own time, which does not grow while others have the processor.
    const start = process.threadCpuUsage();
    const head = new PageHead(html);
    head.meta('og:title', 'description');
    head.title();
    expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(500);
  },
);

let server: Server;
const asked: string[] = [];
const answers: Record<string, [status: number, type: string, body: string]> = {
  '/card': [200, 'text/html; charset=utf-8', '<meta property="og:image" content="/img/card.png"><title>Card</title>'],
  '/none': [404, 'text/html', '<title>None</title>'],
  '/busy': [503, 'text/html', ''],
  '/file': [200, 'application/pdf', '%PDF'],
};
beforeAll(async () => {
  server = createServer((request, response) => {
    asked.push(request.url ?? '');
    const [status, type, body] = answers[request.url ?? ''] ?? [500, '', ''];
    response.writeHead(status, { 'content-type': type }).end(body);
  }).listen(0, '127.0.0.1');
  await new Promise((done) => server.once('listening', done));
});
afterAll(() => void server.close());

test('an address is asked once, unless it wants to be asked again', async () => {
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const get = (path: string) => linkMeta(base + path, {}, () => 'local');
  const card = { title: 'Card', description: null, image: `${base}/img/card.png`, siteName: null };
  expect([await get('/card'), await get('/card')]).toEqual([card, card]);
  for (const path of ['/none', '/none', '/file', '/busy', '/busy']) expect(await get(path)).toBeNull();
  expect(asked).toEqual(['/card', '/none', '/file', '/busy', '/busy']);
});

test('nothing but the open web is asked', async () => {
  asked.length = 0;
  const { port } = server.address() as AddressInfo;
  const local = async () => ['127.0.0.1'];
  for (const address of [`http://127.0.0.1:${port}/own`, `http://site.example:${port}/own`, 'ftp://example.org']) {
    expect(await linkMeta(address, { resolve: local })).toBeNull();
  }
  const anywhere = async () => Promise.reject(new Error('was looked up'));
  expect(await linkMeta(`http://ada:secret@site.example:${port}/own`, { resolve: anywhere })).toBeNull();
  expect(asked).toEqual([]);
});
