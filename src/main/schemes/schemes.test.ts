/*
 * Checks how addresses of the asset, attachment and sandbox schemes become answers, against real
 * files in a temporary folder made anew for each test. Requests are built by hand and passed
 * straight to the answering functions, so neither a window nor a registered scheme takes part.
 * Answers are mostly compared as one string of status and body. The template images come from a
 * local HTTP server, and the sandbox documents run on fake timers.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Answer, Ask } from '@corvelane/desktop';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SandboxDocuments } from './sandbox-documents.ts';
import { assetAnswer, attachmentAnswer } from './workspace-assets.ts';

let root: string;
/**
 * Passing null means that no workspace is open: a default parameter replaces undefined but leaves
 * null alone. The personal folder and the application's own data lie under the same temporary
 * root, so one removal clears them too.
 */
const place = (path: string | null = root, api = 'http://127.0.0.1:1') => ({
  workspace: { path, pinned: false },
  personalRoot: join(root, 'me'),
  userData: join(root, 'own'),
  endpoints: { api, site: '', scheme: '' },
});
const askFor = (address: string, range?: string): Ask => {
  const [, host = '', path = ''] = /^[a-z-]+:\/\/([^/]*)(.*)$/.exec(address) ?? [];
  return { method: 'GET', host, path, signal: new AbortController().signal, ...(range && { range }) };
};
const textOf = async ({ status, body }: Answer) => `${status} ${await new Response(body as ReadableStream).text()}`;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'schemes-'));
  for (const path of [
    'Data/Notes/a b.png',
    'Team/Agents/x.png',
    'me/Skills/s.md',
    '.corvelane/plugins/my-plugin/assets/icon.svg',
    '.corvelane/themes/Night Sky/a.png',
    '.corvelane/recovery/1/Data/r.png',
    '.corvelane/threads/t1/files/f.png',
    '.corvelane/settings.json',
  ]) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    // A file's content is its own relative path, so the body of an answer proves which file was
    // read.
    writeFileSync(join(root, path), path);
  }
});
afterEach(() => {
  // The sandbox test switches to fake timers and does not switch back itself; doing it here also
  // covers a test that fails halfway.
  vi.useRealTimers();
  rmSync(root, { recursive: true, force: true });
});

// An escaped slash passes through the address as part of one segment and becomes a real one on
// decoding, so "..%2FTeam" tests whether the path is checked after that step. The rows also keep
// two refusals apart: 403 where no path may be formed from the address, and 404 where the path
// leads to no file that can be served, such as the folder Notes.
test.each([
  ['cvl-asset://workspace/Notes/a%20b.png', '200 Data/Notes/a b.png'],
  ['cvl-asset://workspace/Notes/a%20b.png?v=2', '200 Data/Notes/a b.png'],
  ['cvl-asset://workspace/team%3AAgents/x.png', '200 Team/Agents/x.png'],
  ['cvl-asset://workspace/user%3ASkills/s.md', '200 me/Skills/s.md'],
  ['cvl-asset://workspace/.corvelane/recovery/1/Data/r.png', '200 .corvelane/recovery/1/Data/r.png'],
  ['cvl-asset://workspace/.corvelane/settings.json', '404 not found'],
  ['cvl-asset://workspace/..%2FTeam/Agents/x.png', '403 forbidden'],
  ['cvl-asset://workspace/.corvelane/recovery/..%2Fsettings.json', '403 forbidden'],
  ['cvl-asset://workspace/%E0%A4%A', '403 forbidden'],
  ['cvl-asset://workspace/Notes', '404 not found'],
  ['cvl-asset://plugin/my-plugin/assets/icon.svg', '200 .corvelane/plugins/my-plugin/assets/icon.svg'],
  ['cvl-asset://plugin/my-plugin', '403 forbidden'],
  ['cvl-asset://plugin/my-plugin/..%2F..%2Fsettings.json', '403 forbidden'],
  ['cvl-asset://plugin/..%2Fthemes/Night%20Sky/a.png', '403 forbidden'],
  ['cvl-asset://theme/Night%20Sky/a.png', '200 .corvelane/themes/Night Sky/a.png'],
  ['cvl-asset://theme/..%2Fx/a.png', '403 forbidden'],
  ['cvl-attachment://t1/f.png', '200 .corvelane/threads/t1/files/f.png'],
  ['cvl-attachment://t1/none.png', '404 not found'],
  ['cvl-attachment://t1/..%2Ff.png', '403 forbidden'],
  ['cvl-attachment://t1/f.png/more', '403 forbidden'],
])('%s answers %s', async (address, expected) => {
  const answer = address.startsWith('cvl-asset') ? assetAnswer : attachmentAnswer;
  expect(await textOf(await answer(place(), askFor(address)))).toBe(expected);
  // Without a workspace the same addresses stop before their paths are looked up. The broken
  // escape is the exception, since the asset answer decodes the name before it looks for a
  // workspace.
  expect(await textOf(await answer(place(null), askFor(address)))).toBe(
    address.includes('%E0') ? '403 forbidden' : '404 no workspace',
  );
});

test('players get the part they ask for, and pages of other origins may read it', async () => {
  // Both ends of the range count: in "Data/Notes/a b.png" the bytes 0 to 4 are "Data/", so 5 to 9
  // are "Notes".
  const answer = await assetAnswer(place(), askFor('cvl-asset://workspace/Notes/a%20b.png', 'bytes=5-9'));
  expect(answer.headers).toMatchObject({ 'access-control-allow-origin': '*', 'content-type': 'image/png' });
  expect(await textOf(answer)).toBe('206 Notes');
});

test('an image of a template is fetched once, with no workspace open', async () => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.writeHead(request.url?.includes('gone') ? 404 : 200).end('pixels');
  }).listen(0, '127.0.0.1');
  try {
    // The port is chosen by the system, and address() returns null until the server is listening.
    await new Promise((done) => server.once('listening', done));
    const here = place(null, `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
    const get = async (name: string) => textOf(await assetAnswer(here, askFor(`cvl-asset://template-image/${name}`)));
    expect(await get('weekly-review-1.2.0.png')).toBe('200 pixels');
    // The second answer comes from the file that the first one saved, so the server sees one
    // request for this name.
    expect(await get('weekly-review-1.2.0.png')).toBe('200 pixels');
    expect(await get('gone-1.2.0-3.png')).toBe('404 not found');
    // The capital letter fails the name pattern, so this 404 is given without a request, while the
    // one for "gone" comes after the server has refused. That is why two addresses are expected
    // below.
    expect(await get('Weekly-1.2.0.png')).toBe('404 not found');
    expect(asked).toEqual(['/api/templates/images/weekly-review-1.2.0.png', '/api/templates/images/gone-1.2.0-3.png']);
  } finally {
    server.close();
  }
});

test('a sandbox document is served once, within a minute, and at most 32 wait', () => {
  vi.useFakeTimers();
  const documents = new SandboxDocuments();
  const register = (html: string): string => (documents.register(html) as { token: string }).token;
  const get = (host: string, path = '', method = 'GET') => documents.answer({ method, host, path });

  const token = register('<p>hello');
  expect(token).toMatch(/^[0-9a-f]{32}$/);
  // Method and path are checked before the document is taken, so these two refusals do not use it
  // up and the GET that follows still finds it.
  expect(get(token, '', 'POST').status).toBe(405);
  expect(get(token, '/?a').status).toBe(404);
  expect(get(token, '/')).toMatchObject({ status: 200, body: '<p>hello' });
  expect(get(token)).toEqual({ status: 410, body: 'gone' });

  const late = register('late');
  vi.advanceTimersByTime(60_000);
  expect(get(late).status).toBe(410);

  // The store is empty again here, as the earlier documents were taken or ran out. With 32
  // waiting, the 33rd registration pushes out the oldest, number 0, and number 1 remains.
  const [first = '', second = ''] = Array.from({ length: 33 }, (_, index) => register(String(index)));
  expect([get(first).status, get(second).status]).toEqual([410, 200]);

  // The limit counts bytes, not characters: "é" takes two bytes in UTF-8, so 2,097,152 of them
  // make 4,194,304 bytes, which still fit. The added full stop is one byte too many.
  const most = 'é'.repeat(2 * 1024 * 1024);
  expect(documents.register(most)).toMatchObject({ ok: true });
  expect(documents.register(`${most}.`)).toEqual({ ok: false, code: 'marshal-size' });
});
