/*
 * Starts the engine as a process of its own and talks to it as the shell and the windows do, with
 * messages to the child and calls over a window's port. What it did is judged from outside: by the
 * files in the workspace folder, the exit code, the notices and the printed lines. These arrive in
 * no fixed order, so they are polled for unless something awaited before proves them there. Once
 * the exit is awaited, pages can be read at once, because the engine writes them before it exits.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { Engine } from '@corvelane/core/engine/engine';
import type { Child } from '@corvelane/desktop/ports/child';
import { PROTOCOL_VERSION } from '@corvelane/protocol';
import { expect, onTestFinished, test } from 'vitest';
import { initMessage, newFolder, noSecrets, startEngine, type RunningEngine } from './test/running-engine.ts';

/**
 * For expect.poll, which by default gives up after a second, too soon for a process that is still
 * starting.
 */
const patient = { timeout: 30_000 };
const failing = join(import.meta.dirname, 'test/failing-engine.ts');

/**
 * The end is awaited after the kill, so no engine outlives its test, even one that failed halfway.
 */
function run(options: Parameters<typeof startEngine>[0] = {}): RunningEngine {
  const engine = startEngine(options);
  onTestFinished(async () => {
    engine.child.kill();
    await engine.child.ended;
  });
  return engine;
}

const hello = { path: '', protocolVersion: PROTOCOL_VERSION };
/**
 * Reads from the disk and not through the engine, so it shows what was really saved. The engine's
 * Plan.md is Data/Plan.md under the root.
 */
const pageOf = (root: string): string => readFileSync(join(root, 'Data/Plan.md'), 'utf8');

test('windows that come while the folder opens are served, and what one writes the other hears of', async () => {
  const { child, root, window, lines } = run();
  // Both are asked for without waiting for the folder to open; their ports wait on the same start.
  const [first, second] = await Promise.all([window(), window()]);
  const heard: unknown[] = [];
  // Listens before the first window writes, or the event could pass unheard.
  second.port.on('message', (message) => heard.push(message));
  expect(await second.ask['workspace.open'](hello)).toMatchObject({ name: root.split('/').at(-1) });
  await first.ask['page.write']({ path: 'Plan.md', markdown: 'Plant trees', actor: { kind: 'user', id: 'ada' } });
  expect(pageOf(root)).toBe('Plant trees');
  await expect.poll(() => heard, patient).toContainEqual(expect.objectContaining({ channel: 'event' }));

  first.close();
  await first.closed;
  // One window's end must not end the engine or what the others are served.
  expect(await second.ask['page.read']({ path: 'Plan.md' })).toMatchObject({ markdown: 'Plant trees' });
  expect(await second.ask['search.reindex']({})).toEqual({ indexed: 1 });
  child.post({ type: 'shutdown' });
  // A signal of null means that the process left by its own exit and was not killed.
  expect(await child.ended).toEqual({ code: 0, signal: null });
  expect(lines).toEqual([]);
});

test('what other programs write as soon as a window has its tree is told to it', async () => {
  const { root, window } = run();
  const { ask, events } = await window();
  await ask['workspace.tree']({});
  // Written by the test itself, with no pause after the tree has come. A watch that began only
  // later would miss this file, and the window would keep an old tree.
  writeFileSync(join(root, 'Data/Lamps.csv'), 'name');
  const told = expect.objectContaining({ type: 'tree.changed', paths: ['Lamps.csv'] });
  await expect.poll(() => events, patient).toContainEqual(told);
});

// The first two ends are orderly and exit with 0. An uncaught failure goes through the same saving
// but exits with 1, so the shell can tell them apart.
test.each<[string, code: number, end: (child: Child) => void]>([
  ['the word of the shell', 0, (child) => child.post({ type: 'shutdown' })],
  ['a signal', 0, (child) => process.kill(child.pid!, 'SIGTERM')],
  ['a failure that nobody caught', 1, (child) => child.post({ type: 'pluginWatchSyncFailed', pluginId: 'x' })],
])('at %s open pages and their history are written, whatever fails on the way', async (_, code, end) => {
  const { child, root, window, lines } = run({ script: failing });
  // The engine is given a key so that the failing script can print it: sk-12345 has to come out as
  // <secret>.
  child.post({ ...noSecrets, type: 'secrets', providerKeys: { openai: 'sk-12345' } });
  const { ask } = await window();
  await ask['plugins.list']({}); // answered once all services have started
  await ask['doc.open']({ path: 'Plan.md', seed: { text: 'typed just now' } });
  end(child);
  expect(await child.ended).toEqual({ code, signal: null });
  expect(pageOf(root)).toBe('typed just now');
  // Its last words may arrive after its end.
  const said = () => lines.join('\n');
  await expect.poll(said, patient).toContain('plugins failed with {"openai":"<secret>"}');
  await expect.poll(said, patient).toContain('sync failed');
  expect(said()).not.toContain('12345');

  // Opened in the test's own process, and only after the child has ended, so the one checkpoint is
  // found on disk and not in the memory of the engine that made it.
  const again = await Engine.open(root, { userActor: { kind: 'user', id: 'ada' } });
  onTestFinished(() => again.shutdown());
  expect(again.checkpoints.list({ pagePath: 'Plan.md' })).toHaveLength(1);
});

test('an engine whose shell was killed saves and ends', async () => {
  const root = newFolder();
  const shell = join(import.meta.dirname, 'test/doomed-shell.ts');
  let said = '';
  try {
    // The shell dies by a kill, so this call throws, and the engine's process id is in the output
    // that the error carries.
    execFileSync(process.execPath, [shell, root, failing, 'nobody saw it'], { stdio: ['ignore', 'pipe', 'ignore'] });
  } catch (error) {
    said = String((error as { stdout: Buffer }).stdout);
  }
  const pid = Number(said);
  // Had the shell ended normally, said would still be empty and Number would give 0. Signalling
  // process 0 means the test's own group, which is running, so the poll below would wait in vain.
  expect(pid).toBeGreaterThan(1);
  await expect.poll(() => isRunning(pid), patient).toBe(false);
  expect(pageOf(root)).toBe('nobody saw it');
});

test('a start that fails is reported once, with its reason', async () => {
  const root = newFolder();
  mkdirSync(join(root, '.corvelane'));
  writeFileSync(join(root, '.corvelane/opened.json'), '{"v":99}');
  const { child, notices, window, lines } = run({ root });
  // The first window comes while the start is under way, the second after it has failed. Both must
  // find their port closed instead of waiting for ever.
  await (
    await window()
  ).closed;
  await (
    await window()
  ).closed;
  // Ports, messages and lines come on ways of their own.
  await expect.poll(() => lines[0], patient).toContain('the workspace could not be opened');
  await expect.poll(() => notices, patient).toEqual([{ code: 'engine-failed', reason: 'written-by-newer-app' }]);
  child.post({ type: 'shutdown' });
  expect(await child.ended).toMatchObject({ code: 0 });
  // Counted again after the exit, when a second notice, had there been one, would have been sent.
  expect(notices).toHaveLength(1);
});

test('what was typed while the services started is written before the shell hears that one failed', async () => {
  const { root, notices, window } = run({ script: join(import.meta.dirname, 'test/engine-failing-late.ts') });
  const { ask } = await window();
  await ask['doc.open']({ path: 'Plan.md', seed: { text: 'typed before' } });
  // The engine tells the shell only after its ending has run, so the page is read next without
  // polling.
  await expect.poll(() => notices, patient).toContainEqual({ code: 'engine-failed', reason: 'unknown' });
  expect(pageOf(root)).toBe('typed just now');
});

test('what nobody can read is dropped, with no word of what it held', async () => {
  const { child, root, notices, lines, window } = run({ init: false });
  const post = (message: unknown): void => child.post(message);
  post({ type: 'dance', key: 'sk-12345' });
  post({ ...noSecrets, type: 'secrets', connectorSecrets: 'sk-12345' });
  // Each line names the place and the kind of the mistake but not the value, since a misshapen
  // message may still hold a key.
  await expect
    .poll(() => lines, patient)
    .toEqual([
      'the engine was sent a message it does not read type: invalid_union',
      'the engine was sent a message it does not read connectorSecrets: invalid_type',
    ]);
  // Neither message was an attempt to start, so the shell is not told that the engine failed.
  expect(notices).toEqual([]);
  // This one is recognisably a start, though its path is missing, and the shell is waiting for an
  // answer to it.
  post({ ...initMessage(root), workspacePath: undefined, approvalSecret: 'sk-12345' });
  await expect.poll(() => notices, patient).toEqual([{ code: 'engine-failed', reason: 'unknown' }]);

  // The broken start must not count as the start, or this right one would be ignored.
  post(initMessage(root));
  const { ask, port } = await window();
  const { docId } = await ask['doc.open']({ path: 'Plan.md', seed: { text: 'still here' } });
  for (const payload of [new Uint8Array([255, 1, 2]), 'no bytes', null]) {
    port.postMessage({ channel: 'doc', docId, kind: 'update', payload });
  }
  port.postMessage({ rpc: 'req', id: 'x', method: null });
  // Sent on the same port after the unreadable messages, so an answer shows that none of them
  // stopped it.
  await ask['doc.close']({ docId });
  expect(await ask['page.read']({ path: 'Plan.md' })).toMatchObject({ markdown: 'still here' });
  expect(lines.join('\n')).not.toContain('12345');
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered; the call returns true if the process exists and throws if it does
    // not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test.each([
  ['a folder that is gone', 'folder', (root: string) => rmSync(root, { recursive: true })],
  ['a folder that has no workspace any more', 'workspace', () => {}],
] as const)('nothing is made in place of %s', async (_, expected, spoil) => {
  // A new folder has no .corvelane yet, so the second case has nothing to spoil.
  const root = newFolder();
  spoil(root);
  const { child, notices } = run({ init: false });
  child.post({ ...initMessage(root), expected });
  const sentence = `The folder “${basename(root)}” is not where it was.`;
  await expect.poll(() => notices, patient).toEqual([{ code: 'engine-failed', reason: 'workspace_missing', sentence }]);
  expect(existsSync(join(root, '.corvelane'))).toBe(false);
});
