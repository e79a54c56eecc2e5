import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { contextWith, type Facts } from '../test/context-with.ts';
import { htmlToMarkdown } from './html-to-markdown.ts';
import { webTools } from './read-url.ts';

const text = (body: string) => (_: IncomingMessage, response: ServerResponse) => void response.end(body);
const redirect = (location: string) => (_: IncomingMessage, response: ServerResponse) =>
  void response.writeHead(302, { location }).end();

const pages: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {
  '/plain': text('<b>as it is</b>'),
  '/long': text('x'.repeat(200_000)),
  '/latin': (_, response) => {
    response.setHeader('content-type', 'text/plain; charset=iso-8859-1');
    response.end(Buffer.from('café', 'latin1'));
  },
  '/picture': (_, response) => {
    response.setHeader('content-type', 'image/png');
    response.end(Buffer.from([137, 80, 0, 0]));
  },
  '/missing': (_, response) => void response.writeHead(404).end(),
  '/endless': (_, response) => {
    const chunk = Buffer.alloc(1024 * 1024, 'y');
    const more = (): void => {
      while (!response.destroyed && response.write(chunk));
    };
    response.on('drain', more);
    more();
  },
  '/away': redirect('http://localhost/secret'),
  '/file': redirect('file:///etc/hostname'),
  '/hop5': redirect('/plain'),
  '/hop6': redirect('/hop5'),
};
for (let hop = 1; hop < 5; hop += 1) pages[`/hop${hop}`] = redirect(`/hop${hop + 1}`);
pages['/hop0'] = redirect('/hop1');

const server = createServer((request, response) => pages[request.url!]!(request, response));
let origin: string;
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

const toolWith = (facts: Facts) => webTools(contextWith(facts))['read_url']!;
const call = { toolCallId: 'call', messages: [], context: undefined };
const read = (url: string, approvedDomains: readonly string[] = ['127.0.0.1']): Promise<string> =>
  toolWith({ approvedDomains }).execute!({ url }, call) as Promise<string>;

test.each([
  ['/plain', /^Fetched \S+\n\n<b>as it is<\/b>$/],
  ['/latin', /\n\ncafé$/],
  ['/long', /\n\nx{120000}\n\n…\[truncated\]$/],
  ['/endless', /\n\ny{120000}\n\n…\[truncated\]$/],
  ['/picture', /^Could not fetch \S+: it holds no text but image\/png$/],
  ['/missing', /^\S+ answered 404 Not Found\.$/],
  ['/hop1', /<b>as it is<\/b>$/],
  ['/hop0', /\/hop0 redirected more than 5 times\.$/],
  ['/away', /^\S+\/away redirects to localhost, which needs approval from a person, because/],
  ['/file', /^Only http and https URLs can be read — got: file:/],
])('reading %s', async (path, expected) => {
  expect(await read(origin + path)).toMatch(expected);
});

test('a host that cannot be reached is told in a sentence', async () => {
  expect(await read('http://127.0.0.1:1/')).toBe('Could not fetch http://127.0.0.1:1/: bad port');
});

test('only a new web host needs the person, and nothing is read without a yes', async () => {
  const { needsApproval, execute } = toolWith({ approvedDomains: ['Example.org'] });
  const asks = needsApproval as (input: { url: string }, options: object) => boolean;
  const urls = ['https://docs.example.org/x', 'https://example.com', 'file:///etc/passwd', 'nonsense'];
  expect(urls.map((url) => asks({ url }, call))).toEqual([false, true, false, false]);
  const fetched = vi.spyOn(globalThis, 'fetch');
  expect(await execute!({ url: 'https://example.com' }, call)).toMatch(
    /^Reading example\.com needs approval from a person/,
  );
  expect(fetched).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});

test('a page made to be slow is given up, while everything else goes on', async () => {
  let turns = 0;
  const counting = setInterval(() => (turns += 1), 5);
  try {
    await expect(htmlToMarkdown('<p><i><b>'.repeat(60_000), 400)).rejects.toThrow('too tangled');
    expect(turns).toBeGreaterThan(10);
  } finally {
    clearInterval(counting);
  }
});
