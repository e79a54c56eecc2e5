/*
 * Drives the embedding client against a fake thread, an event emitter that records what is posted
 * and lets a test send answers, errors and exits by hand. No worker or model runs, so each test
 * decides the order of events itself. The last test checks the path helpers for a packaged
 * application and needs no thread.
 */
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { packagedResourcesPath, unpackedPath } from './packaged-paths.ts';
import { WorkerEmbedder, type EmbedderThread } from './worker-embedder.ts';

class FakeThread extends EventEmitter {
  readonly sent: { type: string; id?: number; texts?: string[] }[] = [];
  readonly unref = vi.fn<() => void>();
  postMessage(message: { type: string }): void {
    this.sent.push(message);
  }
  answer(message: object): void {
    this.emit('message', { v: 1, ...message });
  }
}

/**
 * The list gains one entry for each spawn, so its length tells how often the client started a
 * thread.
 */
function setUp() {
  const threads: FakeThread[] = [];
  const spawn = (): EmbedderThread => {
    threads.push(new FakeThread());
    return threads.at(-1) as unknown as EmbedderThread;
  };
  return { threads, embedder: new WorkerEmbedder({ space: 'm@2', dimensions: 2, spawn }) };
}

test('answers find their requests in any order, and a remainder is dropped', async () => {
  const { threads, embedder } = setUp();
  expect(await embedder.embed([])).toEqual([]);
  expect(threads).toHaveLength(0);
  // Both calls post their message before they return a promise, so the thread and what it was sent
  // can be read without waiting.
  const [first, second] = [embedder.embed(['a', 'b']), embedder.embed(['c'])];
  const thread = threads[0]!;
  expect(thread.sent[0]).toEqual({ v: 1, type: 'embed', id: 0, texts: ['a', 'b'] });
  thread.answer({ type: 'error', id: 1, code: 'EMBED_MODEL_FAILED', message: 'no' });
  // No request has the id 7, so this answer must be ignored.
  thread.answer({ type: 'vectors', id: 7, dimensions: 2, data: new Float32Array(2) });
  // Five numbers at two dimensions give two vectors, and the fifth number is dropped.
  thread.answer({ type: 'vectors', id: 0, dimensions: 2, data: Float32Array.of(1, 2, 3, 4, 5) });
  await expect(second).rejects.toMatchObject({ name: 'EmbedError', code: 'EMBED_MODEL_FAILED', message: 'no' });
  expect(await first).toEqual([Float32Array.of(1, 2), Float32Array.of(3, 4)]);
});

test('what waits fails with the thread or with a channel out of step; the next text starts anew', async () => {
  const quiet = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const { threads, embedder } = setUp();
  const failures = async (cause: (thread: FakeThread) => void): Promise<unknown[]> => {
    const waiting = [embedder.embed(['a']), embedder.embed(['b'])];
    cause(threads.at(-1)!);
    return (await Promise.allSettled(waiting)).map((result) => result.status === 'rejected' && result.reason.message);
  };
  expect(await failures((thread) => thread.answer({ type: 'other' }))).toEqual([
    expect.stringContaining('type'),
    expect.stringContaining('type'),
  ]);
  const outOfStep = { type: 'error', id: null, code: 'EMBED_BAD_MESSAGE', message: 'what?' };
  expect(await failures((thread) => thread.answer(outOfStep))).toEqual(['what?', 'what?']);
  // Neither an unreadable answer nor an error without an id ends the thread: the client rejects
  // what waits and goes on with the same one.
  expect(threads).toHaveLength(1);
  expect(await failures((thread) => thread.emit('exit', 3))).toEqual(
    Array(2).fill('the embedding worker exited with 3'),
  );
  // A worker that throws emits "error" and then "exit". The client takes its message from the
  // first and rejects on the second.
  const crash = (thread: FakeThread): void => {
    thread.emit('error', new Error('out of memory'));
    thread.emit('exit', 1);
  };
  expect(await failures(crash)).toEqual(Array(2).fill('the embedding worker failed: out of memory'));
  // The exit with 3 made the next text start a second thread, which then crashed. A third would
  // start only with another text.
  expect(threads).toHaveLength(2);
  quiet.mockRestore();
});

test('a disposed client cancels what waits and tells whether its thread ended in time', async () => {
  vi.useFakeTimers();
  try {
    // Nothing was embedded, so there is no thread to wait for and the answer comes at once.
    expect(await setUp().embedder.dispose()).toBe(true);
    const { threads, embedder } = setUp();
    const waiting = embedder.embed(['a']);
    const disposing = embedder.dispose();
    await expect(waiting).rejects.toMatchObject({ code: 'EMBED_CANCELLED' });
    await expect(embedder.embed(['b'])).rejects.toMatchObject({ code: 'EMBED_CANCELLED' });
    expect(threads[0]!.sent.at(-1)).toEqual({ v: 1, type: 'close' });
    expect(threads[0]!.unref).toHaveBeenCalled();
    // The fake never emits "exit", so the whole grace period of 20,000 ms passes and the answer is
    // false.
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await disposing).toBe(false);
  } finally {
    vi.useRealTimers();
  }
});

test('paths in a packaged application', () => {
  const packed = '/opt/cvl/resources/app.archive/workers/embedder.worker.js';
  const unpacked = '/opt/cvl/resources/app.archive.unpacked/workers/embedder.worker.js';
  expect([packed, unpacked, '/src/a.ts'].map(unpackedPath)).toEqual([unpacked, unpacked, '/src/a.ts']);
  expect([packed, unpacked, '/src/a.ts'].map(packagedResourcesPath)).toEqual([
    '/opt/cvl/resources',
    '/opt/cvl/resources',
    null,
  ]);
});
