/*
 * Checks what the page-reading tool answers, mostly against a small server on this computer whose
 * paths give different kinds of response. The tests put the approval question and the execution
 * separately, which shows both when a person is asked and what is refused if a call runs without a
 * yes. Some cases bring their own fetch or name lookup, and the last one tries the HTML conversion
 * alone.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pluginFetch, PluginFetchResponse } from '@corvelane/storage';
import { afterAll, beforeAll, expect, test } from 'vitest';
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
    // The zero bytes are what marks this as no text; the content type only supplies the words of
    // the error.
    response.end(Buffer.from([137, 80, 0, 0]));
  },
  '/missing': (_, response) => void response.writeHead(404).end(),
  '/endless': (_, response) => {
    const chunk = Buffer.alloc(1024 * 1024, 'y');
    const more = (): void => {
      // Writes until the buffer is full and goes on at each drain. The response never ends by
      // itself, so reading it only finishes because the reader stops at its size limit; the loop
      // then sees the destroyed response.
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
// Together with the entries above, /hop1 reaches /plain after exactly 5 redirects, the most
// allowed, and /hop0 needs a sixth.
for (let hop = 1; hop < 5; hop += 1) pages[`/hop${hop}`] = redirect(`/hop${hop + 1}`);
pages['/hop0'] = redirect('/hop1');

const server = createServer((request, response) => pages[request.url!]!(request, response));
let origin: string;
beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the origin is known only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // Closing the server alone would wait for connections that are still open.
  server.closeAllConnections();
  server.close();
});

const toolWith = (facts: Facts) => webTools(contextWith(facts))['read_url']!;
const call = { toolCallId: 'call', messages: [], context: undefined };
const read = (url: string, approvedDomains: readonly string[] = ['127.0.0.1']): Promise<string> =>
  toolWith({ approvedDomains }).execute!({ url }, call) as Promise<string>;

// The table holds paths, not full URLs, because the origin is not yet set when it is built. The
// redirects to localhost and to a file must end in a sentence before any request goes to the new
// address.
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
  expect(await read('http://127.0.0.1:1/')).toBe('Could not fetch http://127.0.0.1:1/: nothing answers there');
});

test('only a new web host needs the person, and nothing is read without a yes', async () => {
  const { needsApproval, execute } = toolWith({ approvedDomains: ['Example.org'] });
  const asks = needsApproval as (input: { url: string }, options: object) => boolean;
  // In order: a subdomain of an approved domain, whatever its letter case; a new host; and two
  // addresses that are not web pages. The last two ask nobody, since running them only yields a
  // sentence.
  const urls = ['https://docs.example.org/x', 'https://example.com', 'file:///etc/passwd', 'nonsense'];
  expect(urls.map((url) => asks({ url }, call))).toEqual([false, true, false, false]);
  // Without onApproveDomain there is nowhere to record a yes, so even the first host is turned
  // down.
  expect(await execute!({ url: 'https://example.com' }, call)).toMatch(
    /^Reading example\.com needs approval from a person/,
  );
});

test('the yes to a first visit is for the host, and for good', async () => {
  const approved: string[] = [];
  const { execute } = toolWith({
    approvedDomains: [],
    // Takes the place of lasting storage: the host must arrive here once, although the approved
    // list began empty.
    onApproveDomain: async (domain) => void approved.push(domain),
    async readUrlFetch(url, _, authorize) {
      // A yes to a new domain does not open the local network; the request still goes out as a
      // public one.
      expect(authorize(url)).toBe('public');
      const answer = { status: 200, statusText: 'OK', headers: new Headers(), body: null, close: () => undefined };
      return new PluginFetchResponse(answer, url, Buffer.from('here'));
    },
  });
  expect(await execute!({ url: 'https://example.com/' }, call)).toBe('Fetched https://example.com/\n\nhere');
  expect(approved).toEqual(['example.com']);
});

/**
 * A function, because the origin is still unset while the module loads.
 */
const port = (): string => new URL(origin).port;
const everywhere = { approvedDomains: ['*'] };

test.each(['127.0.0.1', 'LOCALHOST', '2130706433', '0x7f.1', '127.1', '0', '[::1]', '[::]'])(
  'a page at %s is read with a yes each time, whatever is approved',
  async (host) => {
    const { needsApproval, execute } = toolWith(everywhere);
    const url = `http://${host}:${port()}/plain`;
    expect((needsApproval as (input: object) => boolean)({ url })).toBe(true);
    // IPv6 has nobody listening here.
    expect(await execute!({ url }, call)).toMatch(host.startsWith('[') ? /nothing answers there/ : /as it is<\/b>$/);
  },
);

test.each([
  'localhost.',
  'any.localhost',
  '10.0.0.1',
  '192.168.1.1',
  '169.254.169.254',
  '100.64.0.1',
  '[fe80::1]',
  '[fd00::1]',
  '[::ffff:10.0.0.1]',
])('the network around, such as %s, needs a yes each time', (host) => {
  // Only the question is put; nothing is executed, so no test depends on what the surrounding
  // network holds.
  const { needsApproval } = toolWith(everywhere);
  expect((needsApproval as (input: object) => boolean)({ url: `http://${host}/` })).toBe(true);
});

test('an approved name that leads here is not read unasked, and is when the person allows it as such', async () => {
  // The names resolve through this table instead of real DNS, which lets an ordinary-looking name
  // lead to this computer.
  const names: Record<string, string[]> = { 'wiki.example': ['127.0.0.1'], 'public.example': ['93.184.215.14'] };
  const lookups: string[] = [];
  const { needsApproval, execute } = toolWith({
    ...everywhere,
    readUrlFetch: (url, init, authorize, options) =>
      pluginFetch(url, init, authorize, {
        ...options,
        async resolve(host) {
          lookups.push(host);
          return names[host]!;
        },
      }),
  });
  const url = `http://wiki.example:${port()}/plain`;
  // The name alone gives no sign of where it leads, so nobody is asked. The refusal comes later,
  // from the fetch, once the name has been resolved.
  expect((needsApproval as (input: object) => boolean)({ url })).toBe(false);
  expect(await execute!({ url }, call)).toMatch(
    /^wiki\.example is on this computer or its local network, which a person/,
  );
  expect((needsApproval as (input: object) => boolean)({ url, local: true })).toBe(true);
  expect(await execute!({ url, local: true }, call)).toMatch(/as it is<\/b>$/);
  // The name is looked up once for each visit, and the connection goes to what was judged.
  expect(lookups).toEqual(['wiki.example', 'wiki.example']);
  // The opposite mistake: local is claimed for a public address. It is refused as well, so the
  // flag cannot serve as a general pass.
  expect(await execute!({ url: 'http://public.example/', local: true }, call)).toMatch(
    /Call read_url without local\.$/,
  );
});

test('a page made to be slow is given up, while everything else goes on', async () => {
  // Counts timer ticks on the main thread. In the 400 ms limit about 80 could fit at 5 ms each;
  // more than 10 show that the conversion did not block the event loop.
  let turns = 0;
  const counting = setInterval(() => (turns += 1), 5);
  try {
    await expect(htmlToMarkdown('<p><i><b>'.repeat(60_000), 400)).rejects.toThrow('too tangled');
    expect(turns).toBeGreaterThan(10);
  } finally {
    clearInterval(counting);
  }
});
