/*
 * Runs the real worker file behind workerEmbedder, so texts cross into a thread and come back as
 * vectors of 384 numbers. Without a model name no model files are needed; with one, the model
 * comes from a folder or, where that is allowed, from a source that here is a server on this
 * computer. The embedders are disposed in finally blocks, so their threads are ended even when an
 * expectation fails.
 */
import { createServer } from 'node:http';
import { mkdtempSync, readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { testModelValue, writeTestModel } from '@corvelane/core/search/embedding/test/write-model';
import { workerEmbedder } from '@corvelane/core/search/embedding/worker-embedder';
import { expect, test, vi } from 'vitest';

const worker = fileURLToPath(new URL('./embedder.worker.ts', import.meta.url));
/**
 * For two vectors of length 1 this is their cosine: 1 for the same direction, and less the further
 * they part.
 */
const dot = (a?: Float32Array, b?: Float32Array): number => a!.reduce((sum, value, at) => sum + value * b![at]!, 0);

test('texts become vectors without any model file, and near texts near vectors', async () => {
  const embedder = workerEmbedder(worker, {});
  try {
    expect(embedder.space).toBe('corvelane/hashed-ngrams-v1@384');
    const [garden, gardens, invoice] = await embedder.embed([
      'the garden shed',
      'sheds in gardens',
      'an unpaid invoice',
    ]);
    expect(garden).toHaveLength(384);
    expect(dot(garden, garden)).toBeCloseTo(1);
    // The margin of 0.2 keeps a tiny chance difference from passing as nearness.
    expect(dot(garden, gardens)).toBeGreaterThan(dot(garden, invoice) + 0.2);
  } finally {
    expect(await embedder.dispose()).toBe(true);
  }
});

test('a chosen network gives the mean over the tokens of a text', async () => {
  const models = mkdtempSync(join(tmpdir(), 'models-'));
  writeTestModel(join(models, 'test/bert'));
  const embedder = workerEmbedder(worker, { modelPath: models }, {}, 'test/bert');
  try {
    const [, hello] = await embedder.embed(['hello hello world', 'hello']);
    // A sum over three tokens, not divided by 3: the check below divides by its length, so only
    // the direction counts.
    const mean = Float32Array.from({ length: 384 }, (_, at) =>
      ['[CLS]', 'hello', '[SEP]'].reduce((sum, token) => sum + testModelValue(token, at), 0),
    );
    expect(dot(hello, mean) / Math.sqrt(dot(mean, mean))).toBeCloseTo(1);
  } finally {
    expect(await embedder.dispose()).toBe(true);
  }
});

test('a missing model is fetched whole or not at all, and only when that is allowed', async () => {
  const published = mkdtempSync(join(tmpdir(), 'published-'));
  writeTestModel(join(published, 'test/bert'));
  let broken = true;
  const server = createServer((request, response) => {
    const file = readFileSync(published + request.url);
    response.setHeader('content-length', file.length);
    // The header has promised the whole file, so a stop after 99 bytes is a broken transfer and
    // not a short file.
    if (broken && request.url?.endsWith('.onnx')) response.write(file.subarray(0, 99), () => response.destroy());
    else response.end(file);
  }).listen(0, '127.0.0.1');
  await vi.waitFor(() => expect(server.listening).toBe(true), 20_000);
  const cacheDir = mkdtempSync(join(tmpdir(), 'fetched-'));
  const source = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Differs from the next one only in allowDownload, and is asked first, while the folder they
  // share is still empty.
  const refused = workerEmbedder(worker, { cacheDir, source }, {}, 'test/bert');
  const embedder = workerEmbedder(worker, { cacheDir, source, allowDownload: true }, {}, 'test/bert');
  try {
    await expect(refused.embed(['hello'])).rejects.toMatchObject({
      code: 'EMBED_MODEL_FAILED',
      message: 'the embedding model test/bert is not on this computer',
    });
    await expect(embedder.embed(['hello'])).rejects.toMatchObject({ code: 'EMBED_MODEL_FAILED' });
    broken = false;
    // Same embedder, same folder: this passes only if the failed try left no cut file that is
    // taken for a whole one.
    expect(await embedder.embed(['hello'])).toHaveLength(1);
  } finally {
    await Promise.all([refused.dispose(), embedder.dispose()]);
    server.close();
  }
});
