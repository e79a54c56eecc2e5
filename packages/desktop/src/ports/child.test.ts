/*
 * Runs real child processes against a real page and checks what passes between them and what each
 * side learns when the other ends. One page serves all tests and holds the current port in its
 * global `port`, so a test must delete the old one before it connects and waits. Children belong
 * to a single test and are killed and awaited when it finishes.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startChild, type Child } from './child.ts';
import { next, openTestDesktop, type TestDesktop } from '../test/test-window.ts';

const script = join(import.meta.dirname, '../test/echo-child.ts');
// Processes and browsers take their time where many others run.
const patient = { timeout: 20_000 };

const bridgeScript = `(wire) => void wire.on('port', (_, [port]) => (globalThis.port = port))`;
let desktop: TestDesktop;

beforeAll(async () => {
  desktop = await openTestDesktop({ 'index.html': '<!doctype html><title>Ports</title>' }, { bridgeScript });
});
afterAll(() => desktop.close());

function start(): Child {
  const child = startChild(script, 'test-child');
  // Runs also after tests that have killed the child themselves, so a second kill has to be
  // harmless.
  onTestFinished(async () => {
    child.kill();
    await child.ended;
  });
  return child;
}

/** A child whose port the page has as its global "port". */
async function connected(): Promise<Child> {
  const child = start();
  // Otherwise the wait below would end at once on the port of an earlier test.
  await desktop.page.evaluate('void delete globalThis.port');
  child.connect(desktop.window, {}, 'port');
  await desktop.page.waitForFunction('Boolean(globalThis.port)');
  // One round trip proves that the child has taken its end before the test goes on.
  await desktop.page.evaluate(`new Promise((done) => {
    port.onmessage = () => done(0);
    port.postMessage('hello');
  })`);
  return child;
}

test('messages arrive in order, also before the child has loaded and while it does not read', async () => {
  const child = start();
  const got: unknown[] = [];
  child.onMessage((message) => got.push(message));
  child.post({ rest: true });
  for (let i = 0; i < 500; i++) child.post({ echo: i });
  // JSON would lose the map, its byte array key and the undefined value. With the 500 numbers this
  // makes 501 messages.
  child.post({ echo: new Map([[new Uint8Array([1]), undefined]]) });
  await expect.poll(() => got.length, patient).toBe(501);
  expect(got.slice(0, 500)).toEqual(Array.from({ length: 500 }, (_, i) => i));
  expect(got[500]).toEqual(new Map([[new Uint8Array([1]), undefined]]));
});

test('output comes line by line', async () => {
  const child = start();
  const lines: string[] = [];
  child.onLine((stream, line) => lines.push(`${stream}: ${line}`));
  child.post({ say: 'one\r\ntwo\n\nth' });
  child.post({ say: 'ree\n' });
  // Both kinds of line end count, an empty line is reported too, and `th` waits for `ree` to
  // complete it.
  await expect.poll(() => lines, patient).toEqual(['out: one', 'out: two', 'out: ', 'out: three']);
});

test('what a page posts comes back as it was', async () => {
  await connected();
  expect(
    await desktop.page.evaluate(`new Promise((done) => {
      port.onmessage = ({ data }) => done([data.at.getTime(), data.deep[0].every((b) => b === 7), Object.keys(data)]);
      port.postMessage({ at: new Date(5), missing: undefined, deep: [new Uint8Array(3 << 20).fill(7)] });
    })`),
  ).toEqual([5, true, ['at', 'missing', 'deep']]);
});

test('a page that starts its port late gets everything in order, and nothing once it has closed it', async () => {
  const child = start();
  await desktop.page.evaluate('void delete globalThis.port');
  child.connect(desktop.window, {}, 'port');
  await desktop.page.waitForFunction('Boolean(globalThis.port)');
  // Numbers 0 to 199 are posted before the start and 200 to 399 right after it; 300 coming back
  // sends 400 to 599. The port closes at 550, and the 50 ms after that would reveal any of 551 to
  // 599 still arriving. Bytes wrap at 256, so 300 travels with 44.
  const got = await desktop.page.evaluate<number[]>(`new Promise((done) => {
    const got = [];
    const post = (from) => { for (let at = from; at < from + 200; at++) port.postMessage({ at, bytes: new Uint8Array([at]) }); };
    port.addEventListener('message', ({ data }) => {
      got.push(data.bytes[0] === data.at % 256 ? data.at : -1);
      if (data.at === 300) post(400);
      if (data.at !== 550) return;
      port.close();
      setTimeout(() => done(got), 50);
    });
    post(0);
    setTimeout(() => {
      port.start();
      post(200);
    }, 20);
  })`);
  expect(got).toEqual(Array.from({ length: 551 }, (_, at) => at));
});

test('page and child go on talking while the shell is busy', async () => {
  await connected();
  // Each answer sends the next message, so the exchange keeps itself going without this process.
  await desktop.page.evaluate(`globalThis.times = []; port.onmessage = () => {
    times.push(Date.now());
    port.postMessage(0);
  }; port.postMessage(0)`);
  const from = Date.now();
  // Blocks this whole thread for 400 ms, so nothing here can pass messages on.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 400);
  const until = Date.now();
  const times = await desktop.page.evaluate<number[]>('port.onmessage = null, times');
  // One answer may have been on its way through the shell already.
  expect(times.filter((time) => time > from && time < until).length).toBeGreaterThan(2);
});

test.each([
  ['closes its port', () => desktop.page.evaluate('port.postMessage(null)')],
  ['is loaded again', () => desktop.page.reload()],
])('the child learns that the page %s', async (_, end) => {
  const child = await connected();
  // Listens before the page acts, or the message could be missed.
  const closed = next<[unknown]>((hear) => child.onMessage(hear));
  await end();
  expect(await closed).toEqual(['closed']);
});

test('a page learns that the child of its port has ended, also when it never took the port', async () => {
  // A null tells the page of the end; other messages are ignored.
  const hear = `new Promise((done) => (port.onmessage = ({ data }) => data === null && done('closed')))`;
  const served = await connected();
  const learned = desktop.page.evaluate(hear);
  served.kill();
  expect(await learned).toBe('closed');

  const busy = start();
  // A stopped process cannot take the socket, yet SIGKILL still ends it.
  process.kill(busy.pid!, 'SIGSTOP');
  await desktop.page.evaluate('void delete globalThis.port');
  busy.connect(desktop.window, {}, 'port');
  await desktop.page.waitForFunction('Boolean(globalThis.port)');
  const learnedToo = desktop.page.evaluate(hear);
  // By then the port's connection is on its way.
  await setTimeout(300);
  busy.kill();
  expect(await learnedToo).toBe('closed');
});

test('a child that is ended takes its connections along', async () => {
  const child = await connected();
  child.kill();
  expect(await child.ended).toEqual({ code: null, signal: 'SIGKILL' });
  // Neither call may throw once the child has ended.
  child.post('too late');
  child.connect(desktop.window, {}, 'port');
});

test.each([
  ['ends at once', undefined],
  ['may save first', 'saved.txt'],
])('a child whose shell was killed %s', async (_, saved) => {
  const file = saved && join(desktop.folder, saved);
  // The shell's part needs a process of its own, since the test must outlive its death.
  const parent = spawn(process.execPath, [
    join(import.meta.dirname, '../test/doomed-parent.ts'),
    ...(file ? [file] : []),
  ]);
  // The first output is the child's process id, so the child exists before its parent is killed.
  const [line] = (await once(parent.stdout, 'data')) as [Buffer];
  parent.kill('SIGKILL');
  await expect.poll(() => isRunning(Number(line)), patient).toBe(false);
  // The process is gone by now, so the file must have been written before it ended.
  if (file) expect(await readFile(file, 'utf8')).toBe('saved');
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and throws if there is no such process.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
