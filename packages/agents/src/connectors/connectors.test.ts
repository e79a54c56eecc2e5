/*
 * Runs whole agent turns against connectors, with scripted model replies in place of a real model,
 * and checks what the model was offered and told. Some connectors are programs started on this
 * computer, others are reached over HTTP or server-sent events. Each test gets its own workplace
 * and session pool, while the counter for connector ids runs on across tests. A turn goes through
 * the steps helper, which queues the replies, sends one message and picks out the requests that
 * this turn caused. Follow-up turns reuse the same connector objects and pool, because they check
 * what is remembered between turns.
 */
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Connector, ConnectorToolRow } from '@corvelane/protocol';
import { Persona } from '@corvelane/protocol/model/agents/personas';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  everythingServer,
  filesystemServer,
  serveEverything,
  type RemoteServer,
} from '../../../../e2e/stand-ins/reference-servers.ts';
import { standardParts } from '../runtime/standard-parts.ts';
import { openWorkplace, type Workplace } from '../runtime/test/workplace.ts';
import { runConnectorsFor } from './for-run.ts';
import type { ConnectorSecrets } from './sessions/secrets.ts';
import { SessionPool } from './sessions/session-pool.ts';

const program = join(import.meta.dirname, '../../../../e2e/stand-ins/connector-program.ts');
const KEY = 'sesame-open-1';
/**
 * Only KEY has a value, and consent is always given, so no connector here is held back for lack of
 * it.
 */
const secrets: ConnectorSecrets = {
  get: (_, name) => (name === 'KEY' ? KEY : undefined),
  accessToken: () => undefined,
  origin: () => undefined,
  signedIn: () => false,
  consented: () => true,
};

let place: Workplace;
let pool: SessionPool;
const remote: RemoteServer[] = [];

beforeEach(async () => {
  place = await openWorkplace({ parts: standardParts });
  // The patience of 10 seconds shows up in the sentence expected for the silent server below, so
  // the two must change together.
  pool = new SessionPool({
    secrets,
    places: { connectorsDir: '', builtInServersDir: '', nodeExecPath: process.execPath },
    appVersion: '1',
    patienceMs: 10_000,
    callTimeoutMs: 15_000,
  });
});
afterEach(async () => {
  // The splice empties the shared list as it goes, so a later test does not stop the same servers
  // again.
  remote.splice(0).forEach((server) => server.stop());
  await pool.closeAll();
  await place.close();
});

const rows = (...names: string[]): ConnectorToolRow[] => names.map((name) => ({ name, permission: 'allow' }));
let ids = 0;
/**
 * The defaults describe a local program. The overrides are spread last, so they can replace any of
 * these fields, the transport included.
 */
const connector = (name: string, more: Partial<Connector>): Connector => ({
  id: `cnx_${++ids}`,
  name,
  transport: 'stdio',
  command: 'node',
  auth: 'none',
  notes: '',
  path: `team:Integrations/${name}.md`,
  tools: [],
  ...more,
});

/** An agent that may use all of them. */
function setupOf(...connectors: Connector[]) {
  // Every connector is granted in the mode "change", as the tests also call tools that write.
  const granted = Object.fromEntries(connectors.map(({ id }) => [id, 'change']));
  const persona = Persona.parse({ id: 'agt_scout', name: 'Scout', instructions: '', path: '', connectors: granted });
  return runConnectorsFor(persona, connectors, {
    secrets,
    pool,
    workspaceRoot: place.root,
    runtimeMissing: ({ command }) => (command === 'uvx' ? 'Needs uv on this computer' : null),
  });
}

/** Lets the model make one call in each step, and answers what it was told each time. */
async function steps(connectors: Connector[], calls: [name: string, input: object][], threadId?: string) {
  // Requests pile up over the turns of one test. The count taken here cuts off the earlier ones
  // and also keeps call ids distinct when a thread is continued.
  const before = place.models.asked.length;
  // Each call takes one model reply and the closing text takes another, so three calls make four
  // requests. A turn without calls makes one.
  place.models.reply(
    ...calls.map(([name, input], index) => ({ calls: [{ name, input, id: `call_${before}_${index}` }] })),
    { text: 'Done.' },
  );
  const { run } = await place.say('Go', { connectors: setupOf(...connectors), ...(threadId && { threadId }) });
  const asked = place.models.asked.slice(before);
  // The first request comes before any call, so it is dropped here. That makes told[i] the answer
  // to calls[i], which the model reads in asked[i + 1].
  return { run, asked, told: asked.slice(1).map(({ lastText }) => lastText) };
}

test('an agent uses the reference servers over every transport', async () => {
  const [http, sse] = await Promise.all([serveEverything('http'), serveEverything('sse')]);
  remote.push(http, sse);
  // The path is resolved first, so that the folder given to the file server and the paths in the
  // calls contain no symbolic links.
  const files = join(realpathSync(place.root), 'Files');
  mkdirSync(files);
  writeFileSync(join(files, 'plan.txt'), 'Paint the shed.');
  const tools = rows('get-sum', 'echo', 'get-tiny-image', 'get-env');
  const connectors = [
    connector('Local', { tools, args: [everythingServer, 'stdio'], env: { TOKEN: '${KEY}' } }),
    connector('Over HTTP', { tools, transport: 'http', url: http.url }),
    connector('Over events', { tools, transport: 'sse', url: sse.url }),
    connector('Disk', { tools: rows('read_text_file', 'write_file'), args: [filesystemServer, files] }),
  ];
  const { run, asked, told } = await steps(connectors, [
    ['load_tools', { names: ['local__get-sum', 'disk__read_text_file', 'nothing'] }],
    ['local__get-sum', { a: 1, b: 2 }],
    ['over_http__get-sum', { a: 3, b: 4 }],
    ['over_events__echo', { message: 'hello' }],
    ['disk__read_text_file', { path: join(files, 'plan.txt') }],
    ['disk__write_file', { path: join(files, 'done.txt'), content: 'Painted.' }],
    ['local__get-env', {}],
    ['local__get-tiny-image', {}],
    ['local__get-sum', { a: 1, b: 2, c: 3 }],
  ]);
  expect(run.status).toBe('succeeded');
  expect(asked[0]!.tools).toContain('load_tools');
  // Tools are not all offered at once. The first request merely describes them in its text, and
  // the two that were named to load_tools appear in the second. The unknown name "nothing" in that
  // list does not end the turn.
  expect(asked[0]!.tools).not.toContain('local__get-sum');
  expect(asked[1]!.tools).toEqual(expect.arrayContaining(['local__get-sum', 'disk__read_text_file']));
  expect(JSON.stringify(asked[0]!.body)).toContain('- over_http__get-sum: Returns the sum of two numbers');
  // Index 0 holds the answer to load_tools, so this slice covers the five calls from the first sum
  // to the written file.
  expect(told.slice(1, 6)).toEqual([
    'The sum of 1 and 2 is 3.',
    'The sum of 3 and 4 is 7.',
    'Echo: hello',
    'Paint the shed.',
    expect.stringContaining('Successfully wrote'),
  ]);
  expect(await readFile(join(files, 'done.txt'), 'utf8')).toBe('Painted.');
  // The server reports its environment, yet the model must read the placeholder and not the value.
  // The stored thread is checked for the value as well.
  expect(told[6]).toContain('"TOKEN": "${KEY}"');
  // The image is the answer to calls[7], so it is in request 8.
  expect(JSON.stringify(asked[8]!.body)).toContain('data:image/png;base64,');
  expect(told[8]).toContain('input must NOT have additional properties (c)');
  const transcript = JSON.stringify(await place.store.readMessages(run.threadId));
  expect(transcript).not.toContain(KEY);

  // The next turn asks no server before it calls a tool, and has what the one before loaded.
  const listing = vi.spyOn(pool, 'listAll');
  // The spy was set after the first turn, so it counts only what this one does. With no calls
  // scripted, the turn makes a single request.
  const next = await steps(connectors, [], run.threadId);
  expect(next.asked[0]!.tools).toContain('local__get-sum');
  expect(listing).not.toHaveBeenCalled();
  expect(JSON.stringify(next.asked[0]!.body)).toContain('data:image/png;base64,');

  // Without its connectors the conversation still makes sense, and its pictures are no text.
  const without = JSON.stringify((await steps([], [], run.threadId)).asked[0]!.body);
  // This turn has no connectors at all, so the old answers have to be readable from the thread
  // alone. The image is then replaced by a note of its length.
  expect(without).toContain('The sum of 1 and 2 is 3.');
  expect(without).toMatch(/\(\d+ characters of base64\)/);
});

test('connectors that fail cost one sentence each, and not the turn', async () => {
  const tools = rows('look', 'work', 'dotted.name');
  const bad = (name: string, manner: string) =>
    connector(name, { args: [program, manner], tools, env: { KEY: '${KEY}' } });
  const connectors = [
    bad('Silent', 'silent'),
    bad('Endless', 'endless'),
    bad('Dies', 'dies'),
    bad('Floods', 'floods'),
    connector('Tool', { command: 'uvx', tools }),
    bad('Good', 'good'),
    bad('Good!', 'good'),
  ];
  // The last two connectors differ only in punctuation, and good__work must still reach a tool.
  // The calls to the broken ones come first, to show that the turn goes on after them.
  const { run, asked, told } = await steps(connectors, [
    ['dies__work', {}],
    ['floods__work', {}],
    ['good__work', { what: 'first' }],
  ]);
  expect(run.status).toBe('succeeded');
  const said = JSON.stringify(asked[0]!.body);
  for (const sentence of [
    'Silent could not be reached: it did not answer within 10 seconds.',
    'Endless could not be reached on this computer.',
    'Tool is set up for this agent but needs uv on this computer.',
  ]) {
    expect(said).toContain(sentence);
  }
  expect(told).toEqual([
    expect.stringContaining('Dies: its program ended: cannot go on with ${KEY}'),
    expect.stringContaining('Floods: it sent more than 10 MB at once'),
    expect.stringContaining('"what":"first"'),
  ]);
  // Only the silent connector is passed on. The same sentence must appear again without a new
  // session being opened, so a second turn does not spend another 10 seconds waiting.
  const opening = vi.spyOn(pool, 'acquire');
  const next = await steps(connectors.slice(0, 1), []);
  expect(JSON.stringify(next.asked[0]!.body)).toContain('Silent could not be reached: it did not answer');
  expect(opening).not.toHaveBeenCalled();
});
