/*
 * Tests the merged engine contract by sending requests through the real client and server over a
 * message channel. The handlers echo their parameters, so an answer shows what the schemas let
 * through and filled in, and a rejection shows the code and sentence that a caller gets. Two tests
 * need no port: one compares the theme files with the contract, the other runs a single schema
 * directly.
 */
import { globSync } from 'node:fs';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { afterEach, expect, test } from 'vitest';
import { MAX_NATIVE_ATTACHMENT_BYTES } from '../../model/threads/attachment-limits.ts';
import { firstIssueSentence } from '../../util/problem.ts';
import { rpcClientOf } from '../client.ts';
import { serveRpc } from '../server.ts';
import { engineContract, type EngineHandlers, type EngineMethod } from './engine.ts';

test('each theme joins the contract, and no two have a method of the same name', async () => {
  const files = globSync('*.ts', { cwd: import.meta.dirname, exclude: ['*.test.ts', 'engine.ts'] });
  const themes = await Promise.all(files.map((file) => import(`./${file}`) as Promise<Record<string, object>>));
  // Tables are found by the ending of their export name, so a theme's table must be called
  // `...Methods` to be seen here.
  const tables = themes.flatMap((theme) => Object.entries(theme).filter(([name]) => name.endsWith('Methods')));
  const methods = tables.flatMap(([, table]) => Object.keys(table));
  // A spread keeps one entry when two tables share a name, but the flat list keeps both, so a
  // duplicate makes the lists differ. So does a table that was never spread into the contract.
  expect(methods.toSorted()).toEqual(Object.keys(engineContract).toSorted());
});

const ports: MessagePort[] = [];
// `splice(0)` empties the list while closing, so no port is closed twice. Closing one end of a
// channel closes the other, which is why `ask` keeps just `port1`.
afterEach(() => ports.splice(0).forEach((port) => port.close()));

/** Asks an engine that answers every request with the parameters that reached it. */
function ask(method: string, params: unknown): Promise<unknown> {
  // One handler per contract entry, returning its argument: whatever comes back is the value after
  // the server has read it.
  const echo = Object.fromEntries(Object.keys(engineContract).map((name) => [name, (seen: unknown) => seen]));
  const { port1, port2 } = new MessageChannel();
  ports.push(port1);
  serveRpc(engineContract, echo as unknown as EngineHandlers, port1);
  // A client takes only names from its contract, so any entry will do.
  return rpcClientOf({ [method]: engineContract['workspace.tree'] }, port2)[method]!(params as object);
}

const actor = { kind: 'user', id: 'local' };
const selection = { excludedFolders: [], images: true, audio: true, videos: true, pdfs: true };
const task = { name: 'Water the plants', prompt: '' };
/**
 * What a task looks like once its defaults are in. Subtasks get these too, while `on`, `fireNow`
 * and `template` are filled in on the outer task alone.
 */
const readTask = { ...task, requireReview: false, attachments: [], attachmentSources: [], uploads: [] };

// Each row gives the method, what is sent and what the handler sees. Unknown keys are dropped, as
// `extra` is in the first row, and `propose` becomes false for a write but true for a proposed
// deletion. A null in a patch must survive, since it means removal, and fields left out of a patch
// must stay out.
test.each<[EngineMethod, object, object]>([
  [
    'page.write',
    { path: 'a.md', markdown: '', actor, extra: 1 },
    { path: 'a.md', markdown: '', actor, propose: false },
  ],
  ['file.proposeDelete', { path: 'a.png', actor }, { path: 'a.png', actor, propose: true }],
  ['search.query', { query: 'x', folders: [] }, { query: 'x', folders: [], limit: 20 }],
  ['files.import', { paths: ['/a', 'C:\\b'], into: '', actor }, { paths: ['/a', 'C:\\b'], into: '', actor }],
  ['cloud.select', selection, selection],
  [
    'task.verdict',
    { occurrenceId: 'occ_1', verdict: 'approve' },
    { occurrenceId: 'occ_1', verdict: 'approve', note: '' },
  ],
  [
    'task.create',
    { ...task, subtasks: [task] },
    { ...readTask, subtasks: [readTask], on: [], fireNow: false, template: false },
  ],
  ['agent.update', { agentId: 'agt_1', patch: { icon: null } }, { agentId: 'agt_1', patch: { icon: null } }],
  ['plugins.invokeExport', { pluginId: 'a', exportName: 'b' }, { pluginId: 'a', exportName: 'b' }],
  ['connector.update', { id: 'cnx_1', patch: { notes: '' } }, { id: 'cnx_1', patch: { notes: '' } }],
])('%s takes its parameters and fills in the rest', async (method, params, seen) => {
  expect(await ask(method, params)).toEqual(seen);
});

// The sentence starts with the path of the first issue, such as `paths.0` for the first list
// entry; an unknown key in `cloud.select` belongs to the whole object and so has no path.
// `task.update` insists on `on`, which `task.create` fills in with an empty list.
test.each<[string, object, string]>([
  ['page.read', { path: '../a.md' }, 'path path must be workspace-relative POSIX without traversal'],
  ['artifact.read', { path: 'a.md' }, 'path artifact path must end in .html'],
  ['files.import', { paths: ['a'], into: '', actor }, 'paths.0 path must be absolute'],
  [
    'files.import',
    { paths: [], into: 'a/../..', actor },
    'into path must be workspace-relative POSIX without traversal',
  ],
  ['cloud.select', { ...selection, canvases: false }, 'Unrecognized key: "canvases"'],
  ['task.verdict', { occurrenceId: 'o', verdict: 'changes', note: ' ' }, 'note requesting changes needs a note'],
  ['task.cancel', { occurrenceId: '../o' }, 'occurrenceId must not look like a path'],
  ['task.update', { ...task, id: 'tsk_1' }, 'on is required'],
  ['themes.remove', { name: 'a/b' }, 'name must be the name of a single folder'],
])('%s refuses wrong parameters in one sentence', async (method, params, message) => {
  await expect(ask(method, params)).rejects.toMatchObject({ message, code: 'invalid_params' });
});

// A backslash gets a code and a sentence of its own in place of `invalid_params`, and no field
// path in front of the sentence.
test.each<[string, object]>([
  ['page.read', { path: 'a\\b.md' }],
  ['page.rename', { from: 'a\\b.md', to: 'b.md', actor }],
  ['artifact.read', { path: 'a\\b.html' }],
])('%s says what is wrong with a name that another program gave', async (method, params) => {
  const message = expect.stringMatching(/^Names with a backslash, such as “a\\b\.\w+”, cannot be used here\./);
  await expect(ask(method, params)).rejects.toMatchObject({ message, code: 'unsafe_file_name' });
});

test('lists and texts are bounded', async () => {
  // `String` receives the empty slot and not the index, so this yields `count` copies of the text
  // "undefined"; just the length matters.
  const ids = (count: number) => Array.from({ length: count }, String);
  const stored = { path: 'a.html', state: 'x'.repeat(262_144) };
  // 262,144 characters is the last length accepted; the first row below adds one more and is
  // refused.
  expect(await ask('artifact.state.write', stored)).toEqual(stored);
  for (const [method, params] of [
    ['artifact.state.write', { ...stored, state: `${stored.state}x` }],
    ['checkpoint.list', { runIds: ids(201) }],
    ['page.frontmatterUnder', { prefix: '', limit: 2001 }],
    ['skill.import', { source: 'a', keys: [] }],
  ] as const) {
    // The second argument of `expect` names the method in a failure, as the rows share one test.
    await expect(ask(method, params), method).rejects.toMatchObject({ code: 'invalid_params' });
  }
});

test('what a chat may attach depends on the kind of file', () => {
  // One byte over the limit for native attachments: 33,554,433. The same bytes pass as `a.txt` and
  // fail as `a.pdf`, so the name decides which limit holds.
  const bytes = new Uint8Array(MAX_NATIVE_ATTACHMENT_BYTES + 1);
  const turn = (...names: string[]) => ({
    agentId: 'a',
    prompt: '',
    attachments: names.map((name) => ({ name, bytes })),
  });
  const { params } = engineContract['agent.run'];
  expect(firstIssueSentence(params, turn('a.txt'))).toBeUndefined();
  expect(firstIssueSentence(params, turn('a.txt', 'a.pdf'))).toBe(
    'attachments.1 over the 33554432-byte limit for one attachment',
  );
});

// Objects inherit `constructor` and `toString`, so a plain property lookup would find something
// under those names. `page` is merely the first part of real names.
test('nothing but the table names methods', async () => {
  for (const name of ['constructor', 'toString', 'page']) {
    await expect(ask(name, {})).rejects.toMatchObject({ message: `unknown method: ${name}`, code: 'unknown_method' });
  }
});
